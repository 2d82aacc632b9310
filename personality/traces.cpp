#include <vector>

#include "framework/support/buffers.h"
#include "personality/bodies.h"
#include "personality/messages.h"

namespace mervon {

namespace {

bool HoldsWord(std::string_view text, std::string_view word) {
    const std::string padded = " " + std::string(text) + " ";
    return padded.find(" " + std::string(word) + " ") != std::string::npos;
}

/// The description names the items that lack the method, or after "only" those that have it.
bool LacksMethod(std::string_view names, std::string_view item) {
    constexpr std::string_view only = "only ";
    return names.starts_with(only) ? !HoldsWord(names.substr(only.size()), item) : HoldsWord(names, item);
}

/// A time-out that is raised where the session's is short holds for the answer too; any other one of the
/// member's is for its command.
int32_t ReadTimeout(const Call& call) {
    int32_t timeout = kKeepTimeout;
    for (size_t i = 0; i < call.member.parameters.size(); ++i)
        if (call.member.parameters[i].timeout) timeout = call.In<int32_t>(i);
    if (call.FindConstant(2)) timeout = call.Number(2);
    return timeout <= kKeepTimeout && call.member.timeoutBelow ? call.Timeout() : timeout;
}

}  // namespace

HRESULT ReadTrace(Call& call) {
    if (LacksMethod(call.Text(1), call.Item().GetRepCapInstanceName()))
        return call.Errors().ReportError(kTraceMethodNotSupported, {call.member.name});
    SAFEARRAY*& trace = call.Out<SAFEARRAY*>(call.ValueIndex());
    if (call.Simulating()) {
        const std::vector<double> zeros(static_cast<size_t>(call.Number(0)));
        trace = ArrayOf(VT_R8, std::span(zeros)).Detach().parray;
        return S_OK;
    }
    const CDriverIOManager::ExchangeScope exchange(call.IO());
    if (const HRESULT hr = call.SendQuery(); FAILED(hr)) return hr;
    return call.IO().FormattedReadIEEEBlock(VT_R8, &trace, true, true, ReadTimeout(call), call.member.polls);
}

}  // namespace mervon
