#include "host/bodies.h"

#include "framework/road/bodies.h"
#include "host/mervon.h"

namespace mervon {

namespace {

/// The title is a setting of the spectrum analysis mode. An instrument that does not tell its mode is not
/// known to be in that one.
HRESULT CheckTitleMode(Call& call) {
    std::string mode;
    if (const HRESULT hr = call.IO().InstrQuery("INST:SEL?", &mode, 256); IsIOError(hr)) return hr;
    if (mode.find("SA") != std::string::npos) return S_OK;
    return call.Errors().ReportError(Message::ModelNotSupported, {call.member.name});
}

}  // namespace

HRESULT SendAndWait(Call& call, const SendAndWaitConstants& given) {
    if (call.Simulating()) return S_OK;
    HRESULT hr = call.IO().InstrPrintCommandNoPoll();
    if (SUCCEEDED(hr)) hr = static_cast<Mervon&>(call.Root()).WaitAsClient(given.wait);
    return SUCCEEDED(hr) && call.member.polls ? call.IO().PollInstrumentErrors() : hr;
}

HRESULT UseStateRegister(Call& call, const SendAndWaitConstants& given) {
    const std::string identifier = call.In<std::string>(0);
    if (identifier.empty() || identifier.find_first_not_of("0123456789") != std::string::npos)
        return call.InvalidValue(0);
    return SendAndWait(call, given);
}

HRESULT RecallStateRegister(Call& call, const SendAndWaitConstants& given) {
    if (call.Simulating()) return UseStateRegister(call, given);
    const CDriverIOManager::ExchangeScope exchange(call.IO());
    static_cast<Mervon&>(call.Root()).ForgetMode();
    return UseStateRegister(call, given);
}

HRESULT AnswerConstant(Call& call, const FixedAnswer& given) {
    call.Out<int32_t>(call.ValueIndex()) = given.value;
    return S_OK;
}

HRESULT QueryCommandCalibrationAuto(Call& call) {
    if (call.Family() != JWN) return QueryValue(call);
    int32_t on = 0;
    const HRESULT hr = call.IO().InstrQueryf(call.Command(), &on);
    if (SUCCEEDED(hr)) call.Out<int32_t>(0) = on == 1 ? MervonCalibrationAutoOn : MervonCalibrationAutoOff;
    return hr;
}

HRESULT QueryCommandOutputEnabled(Call& call) {
    if (call.Family() != ZCU) return QueryValue(call);
    std::string reply;
    const HRESULT hr = call.IO().InstrQuery(call.Command(), &reply, 256);
    call.Out<VARIANT_BOOL>(0) = VariantBool(reply == "ON");
    return hr;
}

HRESULT QueryCommandMeasurementName(Call& call) {
    std::string reply;
    const HRESULT hr = call.IO().InstrQueryCommand(&reply, 1024);
    std::string text(Trim(reply));
    std::erase(text, '"');
    call.Out<BSTR>(0) = Bstr(text).Detach();
    return hr;
}

HRESULT QueryDisplayText(Call& call) {
    const HRESULT hr = CheckTitleMode(call);
    return SUCCEEDED(hr) ? QueryQuoted(call) : hr;
}

HRESULT PrintDisplayText(Call& call) {
    const HRESULT hr = CheckTitleMode(call);
    return SUCCEEDED(hr) ? call.Send() : hr;
}

}  // namespace mervon
