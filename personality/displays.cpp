#include <optional>

#include "personality/bodies.h"

namespace mervon {

namespace {

/// What follows the indexes in the first row of the description that begins with them.
std::optional<std::string_view> FindRow(const Call& call, const std::string& indexes) {
    for (size_t i = 0; i < call.member.constants.size(); ++i) {
        const std::string_view row = call.Text(i);
        if (row.starts_with(indexes + ",") || row.starts_with(indexes + " "))
            return row.substr(indexes.size() + 1);
    }
    return std::nullopt;
}

}  // namespace

HRESULT WindowName(Call& call) {
    const std::span parameters = call.member.parameters;
    const size_t name = parameters.front().type == Type::String ? 0 : parameters.size() - 1;
    const Constant* simulated = call.member.simulated.FindModelEntry(call.Family());
    if (call.Simulating() && simulated) {
        call.Answer(name, *simulated);
        return S_OK;
    }

    std::string indexes;
    std::optional<std::string_view> rest;
    for (size_t i = 0; i < parameters.size(); ++i) {
        if (i == name) continue;
        const std::string index = std::to_string(call.In<int32_t>(i));
        indexes.append(indexes.empty() ? "" : ",").append(index);
        rest = FindRow(call, indexes);
        if (!rest)
            return call.Errors().ReportError(Message::ValueNotSupported,
                                             {index, parameters[i].name, call.member.name});
    }
    call.Answer(name, {*rest});
    return S_OK;
}

}  // namespace mervon
