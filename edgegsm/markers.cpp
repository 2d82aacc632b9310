/*
 * Sends a marker search only after its type has been matched to a keyword; simulation skips both
 * check and command.
 */
#include "edgegsm/bodies.h"

namespace mervon {

HRESULT SearchMarker(Call& call) {
    if (call.Simulating()) return S_OK;
    if (!call.FindKeyword(0, call.In<int32_t>(0)))
        return call.Errors().ReportInvalidValueError("put_Search", "SearchType", call.In<int32_t>(0));
    return call.Send();
}

}  // namespace mervon
