/*
 * Sends a command and then drops the mode selection, whether or not sending succeeded, all within
 * one exchange.
 */
#include "personality/bodies.h"
#include "personality/personality.h"

namespace mervon {

HRESULT LeaveMode(Call& call) {
    if (call.Simulating()) return S_OK;
    const CDriverIOManager::ExchangeScope exchange(call.IO());
    const HRESULT hr = call.Send();
    static_cast<CPersonality&>(call.Root()).DeSelectPersonality();
    return hr;
}

}  // namespace mervon
