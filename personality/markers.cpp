/*
 * Keeps the number of the active marker in the root object and runs marker properties in turn,
 * with fixed answers or pauses where the constants ask for them.
 */
#include <chrono>
#include <optional>
#include <thread>

#include "mervon/error.h"
#include "personality/bodies.h"

namespace mervon {

HRESULT ActiveMarker(Call& call, const MarkerConstants& given) {
    int32_t& marker = call.Root().Number(call.member.number);
    if (call.member.kind == Kind::Get) {
        call.Out<int32_t>(0) = marker;
        return S_OK;
    }
    if (given.markers == 0) return S_OK;
    const int32_t value = call.In<int32_t>(0);
    // Markers count from 1: with 4 of them, 1 to 4 are accepted, while 0 and 5 are refused and
    // leave the old number in place.
    if (value < 1 || value > given.markers) return call.InvalidValue(0);
    marker = value;
    return S_OK;
}

HRESULT MarkerCount(Call& call, const MarkerConstants& given) {
    if (given.markers > 0) call.Out<int32_t>(0) = given.markers;
    return S_OK;
}

HRESULT QueryMarker(Call& call, const CallInTurnConstants& given) {
    const Constant* simulated = call.member.simulated.FindModelEntry(call.Family());
    if (!call.Simulating() || !simulated) return CallInTurn(call, given);
    for (size_t i = 0; i < call.member.parameters.size(); ++i) call.Answer(i, *simulated);
    return S_OK;
}

HRESULT ConfigureMarker(Call& call, const ConfigureMarkerConstants& given) {
    if (given.pause == 0) return CallInTurn(call, {given.properties});
    HRESULT result = S_OK;
    std::optional<PendingErrorScope> firstFailure;
    for (const PropertyStep& step : given.properties) {
        const HRESULT hr = call.Invoke(step);
        // The result follows the steps up to the first failure and then stays: success, failure,
        // success gives that failure. The scope set up there lasts until the return, across the
        // remaining steps.
        if (!firstFailure) result = hr;
        if (!firstFailure && FAILED(hr)) firstFailure.emplace();
        std::this_thread::sleep_for(std::chrono::milliseconds(given.pause));
    }
    return result;
}

}  // namespace mervon
