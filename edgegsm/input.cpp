/*
 * Reports a property as not supported, naming the member that was called.
 */
#include "edgegsm/bodies.h"

namespace mervon {

HRESULT NotSupported(Call& call) {
    return call.Errors().ReportError(Message::PropertyNotSupported, {call.member.name});
}

}  // namespace mervon
