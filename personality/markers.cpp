#include <chrono>
#include <optional>
#include <thread>

#include "mervon/error.h"
#include "personality/bodies.h"

namespace mervon {

namespace {

/// The argument for a property of the same marker: "Amplitude" or "pAmplitude".
const Argument& ArgumentFor(const Call& call, std::string_view property) {
    size_t i = 0;
    while (!call.member.parameters[i].name.ends_with(property)) ++i;
    return call.Raw(i);
}

HRESULT CallAccessor(const Call& call, std::string_view prefix, std::string_view property) {
    return call.Invoke(std::string(prefix).append(property), {ArgumentFor(call, property)});
}

}  // namespace

HRESULT ActiveMarker(Call& call) {
    int32_t& marker = call.Root().Number(call.member.number);
    if (call.member.kind == Kind::Get) {
        call.Out<int32_t>(0) = marker;
        return S_OK;
    }
    if (!call.FindConstant(0)) return S_OK;
    const int32_t value = call.In<int32_t>(0);
    if (value < 1 || value > call.Number(0)) return call.InvalidValue(0);
    marker = value;
    return S_OK;
}

HRESULT MarkerCount(Call& call) {
    if (const Constant* count = call.FindConstant(0)) call.Answer(0, *count);
    return S_OK;
}

HRESULT QueryMarker(Call& call) {
    const Constant* simulated = call.member.simulated.FindModelEntry(call.Family());
    if (call.Simulating() && simulated) {
        for (size_t i = 0; i < call.member.parameters.size(); ++i) call.Answer(i, *simulated);
        return S_OK;
    }
    const HRESULT hr = CallAccessor(call, "get_", call.Text(0));
    return SUCCEEDED(hr) ? CallAccessor(call, "get_", call.Text(1)) : hr;
}

HRESULT ConfigureMarker(Call& call) {
    const std::chrono::milliseconds pause(call.Number(2));
    const HRESULT first = CallAccessor(call, "put_", call.Text(0));
    if (FAILED(first) && pause.count() == 0) return first;
    std::optional<PendingErrorScope> reason;
    if (FAILED(first)) reason.emplace();
    std::this_thread::sleep_for(pause);
    const HRESULT second = CallAccessor(call, "put_", call.Text(1));
    std::this_thread::sleep_for(pause);
    return FAILED(first) ? first : second;
}

}  // namespace mervon
