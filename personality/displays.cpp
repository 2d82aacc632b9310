#include "personality/bodies.h"

namespace mervon {

HRESULT WindowName(Call& call) {
    size_t name = 0;
    std::string indexes, parameters;
    for (size_t i = 0; i < call.member.parameters.size(); ++i) {
        if (call.member.parameters[i].type == Type::String) {
            name = i;
            continue;
        }
        const char* separator = indexes.empty() ? "" : ",";
        indexes.append(separator).append(std::to_string(call.In<int32_t>(i)));
        parameters.append(separator).append(call.member.parameters[i].name);
    }

    const Constant* simulated = call.member.simulated.FindModelEntry(call.Family());
    if (call.Simulating() && simulated) {
        call.Answer(name, *simulated);
        return S_OK;
    }
    for (size_t i = 0; i < call.member.constants.size(); ++i) {
        const std::string_view row = call.Text(i);
        if (!row.starts_with(indexes + " ")) continue;
        call.Answer(name, {row.substr(indexes.size() + 1)});
        return S_OK;
    }
    return call.Errors().ReportError(Message::ValueNotSupported, {indexes, parameters, call.member.name});
}

}  // namespace mervon
