#include "host/specan.h"

#include <utility>

#include "host/mervon.h"
#include "host/messages.h"
#include "mervon/error.h"
#include "records/host.h"

namespace mervon {

namespace {

constexpr int32_t kMarkers = 4;

/// The personality's trace of the same name.
HRESULT FindTrace(Call& call, ComPtr<IUnknown>& found) {
    ComPtr<IMervonSATraces> traces;
    if (const HRESULT hr = FindSA(call, traces); FAILED(hr)) return hr;
    const Bstr name(call.Item().GetRepCapInstanceName());
    ComPtr<IMervonSATrace> trace;
    const HRESULT hr = traces->get_Item(name.Get(), trace.Out());
    found = trace.Get();
    return SUCCEEDED(hr) && !trace ? E_POINTER : hr;
}

int32_t NumberOf(Call& call, size_t argument) {
    const std::string_view* number = call.FindKeyword(argument, call.In<int32_t>(argument));
    if (!number) throw Refused{call.InvalidValue(argument)};
    return static_cast<int32_t>(ParseInteger(*number).value_or(0));
}

/// Numbers that the class has no value for leave the client's variable alone, unless the member is checked.
HRESULT AnswerEnum(Call& call, int32_t number, HRESULT result) {
    const size_t i = call.ValueIndex();
    if (const int32_t* value = call.FindEnumValue(i, std::to_string(number)))
        call.Out<int32_t>(i) = *value;
    else if (call.member.refusesUnknownEnum)
        return call.Errors().ReportError(Message::UnexpectedResponse);
    return result;
}

std::string TraceName(Call& call, const CRepCap& trace) {
    return call.Root().GetVirtualName(trace.GetRepCapInstanceName());
}

/// From 1 on.
int32_t TraceNumber(Call& call, size_t argument) {
    const std::string name = call.In<std::string>(argument);
    for (const CRepCap* trace : call.Root().Items(IviSpecAnTraceClass))
        if (EqualIgnoringCase(TraceName(call, *trace), name)) return trace->Position() + 1;
    throw Refused{call.InvalidValue(argument)};
}

}  // namespace

HRESULT FindSA(Call& call, const IID& iid, void** object) {
    // A trace comes without the driver's lock, and may get it when the driver has been closed.
    const std::lock_guard lock(call.Root().ObjectLock());
    if (!call.node.IsInitialized()) return call.Errors().ReportError(Message::NotInitialized);
    ComPtr<IUnknown> personality;
    const HRESULT hr =
        static_cast<Mervon&>(call.Root()).Personality_Select(Bstr("SA").Get(), personality.Out());
    const std::string cause = FAILED(hr) ? TakeErrorText() : std::string();
    const auto sa = personality.As<IMervonSA>();
    if (sa && SUCCEEDED(sa->QueryInterface(iid, object))) return S_OK;
    return call.Errors().ReportErrorWithDetail(kIviClassNotSupported, cause);
}

HRESULT specan_detail::Forward(Call& call, const Target& target) {
    int32_t answer = -1;
    std::vector<Argument> arguments(target.first.begin(), target.first.end());
    for (size_t i = 0; i < call.member.parameters.size(); ++i) {
        const Parameter& parameter = call.member.parameters[i];
        if (parameter.type != Type::Enum)
            arguments.push_back(call.Raw(i));
        else if (parameter.direction == Direction::In)
            arguments.push_back(NumberOf(call, i));
        else
            arguments.push_back(&answer);
    }

    ComPtr<IUnknown> object;
    HRESULT hr = target.iid == IMervonSATrace::Iid ? FindTrace(call, object)
                                                   : FindSA(call, target.iid, object.OutVoid());
    if (FAILED(hr)) return hr;
    hr = target.run(object.Get(), arguments.data());
    if (FAILED(hr) && target.optional && !IsIOError(hr))
        return call.Errors().ReportError(Message::ModelNotSupported, {call.member.name});
    const bool answersEnum = !arguments.empty() && arguments.back().out == &answer;
    return SUCCEEDED(hr) && answersEnum ? AnswerEnum(call, answer, hr) : hr;
}

HRESULT CheckInputImpedance(Call& call) {
    return call.In<double>(0) == 50 ? S_OK : NotSupported(call, {});
}

HRESULT ConfigureTrigger(Call& call, const CallInTurnConstants& given) {
    if (const HRESULT hr = call.Invoke(given.properties.front()); FAILED(hr))
        return IsIOError(hr) ? hr : NotSupported(call, {});
    return CallInTurn(call, {given.properties.subspan(1)});
}

HRESULT GetMarkerName(Call& call) {
    const int32_t index = call.In<int32_t>(0);
    if (index < 1 || index > kMarkers) return call.InvalidValue(0);
    call.Out<BSTR>(1) = Bstr(std::to_string(index)).Detach();
    return S_OK;
}

HRESULT GetActiveMarker(Call& call) {
    ComPtr<IMervonSAMarker> marker;
    HRESULT hr = FindSA(call, marker);
    int32_t number = -1;
    if (SUCCEEDED(hr)) hr = marker->get_ActiveMarker(&number);
    return SUCCEEDED(hr) ? call.Invoke("get_Name", {number, &call.Out<BSTR>(0)}) : hr;
}

HRESULT PutActiveMarker(Call& call) {
    ComPtr<IMervonSAMarker> marker;
    const HRESULT hr = FindSA(call, marker);
    if (FAILED(hr)) return hr;
    // The personality refuses what is no marker's number, but it can only be told 32 bits.
    const int64_t number = ParseInteger(call.In<std::string>(0)).value_or(0);
    if (!std::in_range<int32_t>(number)) return call.InvalidValue(0);
    return marker->put_ActiveMarker(static_cast<int32_t>(number));
}

HRESULT ConfigureMarker(Call& call) {
    ComPtr<IMervonSAMarker> marker;
    const HRESULT hr = FindSA(call, marker);
    return SUCCEEDED(hr) ? marker->ConfigureEnabled(call.Raw(0).boolean, TraceNumber(call, 1)) : hr;
}

HRESULT GetMarkerTrace(Call& call) {
    ComPtr<IMervonSAMarker> marker;
    HRESULT hr = FindSA(call, marker);
    int32_t number = 0;
    if (SUCCEEDED(hr)) hr = marker->get_Trace(&number);
    if (FAILED(hr)) return hr;
    const std::vector<CRepCap*>& traces = call.Root().Items(IviSpecAnTraceClass);
    if (number < 1 || static_cast<size_t>(number) > traces.size())
        return call.Errors().ReportError(Message::UnexpectedResponse);
    call.Out<BSTR>(0) = Bstr(TraceName(call, *traces[static_cast<size_t>(number) - 1])).Detach();
    return hr;
}

HRESULT PutMarkerTrace(Call& call) {
    ComPtr<IMervonSAMarker> marker;
    const HRESULT hr = FindSA(call, marker);
    return SUCCEEDED(hr) ? marker->put_Trace(TraceNumber(call, 0)) : hr;
}

}  // namespace mervon
