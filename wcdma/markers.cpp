/*
 * Sends a peak search if its argument has a keyword; otherwise succeeds silently.
 */
#include "wcdma/bodies.h"

namespace mervon {

HRESULT SearchPeak(Call& call) {
    return call.FindKeyword(0, call.In<int32_t>(0)) ? SendCommand(call) : S_OK;
}

}  // namespace mervon
