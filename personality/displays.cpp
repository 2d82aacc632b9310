/*
 * Finds the name of a display window by narrowing a list of candidates with one index after the
 * other.
 */
#include <vector>

#include "personality/bodies.h"

namespace mervon {

HRESULT WindowName(Call& call, const WindowNameConstants& given) {
    const std::span parameters = call.member.parameters;
    // The name is either the first or the last parameter; the indexes are the rest.
    const size_t name = parameters.front().type == Type::String ? 0 : parameters.size() - 1;
    const Constant* simulated = call.member.simulated.FindModelEntry(call.Family());
    if (call.Simulating() && simulated) {
        call.Answer(name, *simulated);
        return S_OK;
    }

    // Index by index, so that the error names the first one that no window has.
    std::vector<IndexedName> windows(given.windows.begin(), given.windows.end());
    // With Rise 2 1 and Fall 2 2 among the windows, index 2 leaves both and a second index 2
    // leaves Fall, whereas a second index 3 is reported as unsupported.
    for (size_t level = 0; level + 1 < parameters.size(); ++level) {
        const size_t argument = name == 0 ? level + 1 : level;
        const int32_t index = call.In<int32_t>(argument);
        std::erase_if(windows, [&](const IndexedName& window) { return window.indexes[level] != index; });
        if (windows.empty())
            return call.Errors().ReportError(
                Message::ValueNotSupported,
                {std::to_string(index), parameters[argument].name, call.member.name});
    }
    call.Answer(name, {windows.front().name});
    return S_OK;
}

}  // namespace mervon
