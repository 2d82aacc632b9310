/*
 * Sets a scale of a display window, unless the window's place is among the member's constants.
 */
#include "wcdma/bodies.h"

namespace mervon {

HRESULT WriteWindow(Call& call) {
    const int32_t place = static_cast<CRepCap&>(call.node).Position();
    std::string places;
    bool refused = false;
    for (size_t i = 0; i < call.member.constants.size(); ++i) {
        // The list, such as "1,2", goes into the error text.
        places.append(places.empty() ? "" : ",").append(std::to_string(call.Number(i)));
        refused |= call.Number(i) == place;
    }
    if (!refused) return WriteValue(call);
    return call.Errors().ReportError(Message::ValueNotSupported,
                                     {places, "RepCapIdentifier", call.member.name});
}

}  // namespace mervon
