#include <algorithm>
#include <vector>

#include "framework/support/buffers.h"
#include "personality/bodies.h"
#include "personality/messages.h"

namespace mervon {

namespace {

bool HasMethod(const CRepCap& trace, const ReadTraceConstants& given) {
    const auto isAmong = [&](ItemPlaces places) { return std::ranges::count(places, trace.Position()) > 0; };
    return given.only.empty() ? !isAmong(given.except) : isAmong(given.only);
}

HRESULT CheckKeywords(const Call& call) {
    for (size_t i = 0; i < call.member.parameters.size(); ++i)
        if (call.member.parameters[i].type == Type::Enum && !call.FindKeyword(i, call.In<int32_t>(i)))
            return call.InvalidValue(i);
    return S_OK;
}

/// The member's `timeout` option is for sending its command. Only one that raises a short time-out of the
/// session (`below`) holds for the answer too, and only where nothing else says how long to wait.
int32_t ReadTimeout(const Call& call, const ReadTraceConstants& given) {
    int32_t maxTime = kKeepTimeout;
    for (size_t i = 0; i < call.member.parameters.size(); ++i)
        if (call.member.parameters[i].timeout && !given.ignoresMaxTime) maxTime = call.In<int32_t>(i);
    const int32_t timeout = given.timeout.value_or(maxTime);
    return timeout <= kKeepTimeout && call.member.timeoutBelow ? call.Timeout() : timeout;
}

}  // namespace

HRESULT ReadTrace(Call& call, const ReadTraceConstants& given) {
    if (!HasMethod(call.Item(), given))
        return call.Errors().ReportError(kTraceMethodNotSupported, {call.member.name});
    SAFEARRAY*& trace = call.Out<SAFEARRAY*>(call.ValueIndex());
    if (call.Simulating()) {
        const std::vector<double> zeros(static_cast<size_t>(given.simulated));
        trace = ArrayOf(VT_R8, std::span(zeros)).Detach().parray;
        return S_OK;
    }
    if (given.checked)
        if (const HRESULT hr = CheckKeywords(call); FAILED(hr)) return hr;
    const CDriverIOManager::ExchangeScope exchange(call.IO());
    if (const HRESULT hr = call.SendQuery(); FAILED(hr)) return hr;
    return call.IO().FormattedReadIEEEBlock(VT_R8, &trace, given.seek, true, ReadTimeout(call, given),
                                            call.member.polls);
}

}  // namespace mervon
