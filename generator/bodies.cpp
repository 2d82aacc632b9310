#include "generator/bodies.h"

#include <regex>
#include <stdexcept>

#include "platform/base/file.h"

namespace generator {

namespace {

using Kind = DeclaredConstant::Kind;

const std::map<std::string, Kind> kKinds{{"bool", Kind::Flag},
                                         {"int32_t", Kind::Number},
                                         {"std::optional<int32_t>", Kind::Number},
                                         {"std::string_view", Kind::Text},
                                         {"std::optional<std::string_view>", Kind::Text},
                                         {"Numbers", Kind::Numbers},
                                         {"EnumConstant", Kind::EnumValue},
                                         {"ItemPlaces", Kind::Items},
                                         {"PropertySteps", Kind::Properties},
                                         {"IndexedNames", Kind::IndexedNames}};

std::vector<std::smatch> Matches(const std::string& text, const std::regex& pattern) {
    return {std::sregex_iterator(text.begin(), text.end(), pattern), std::sregex_iterator()};
}

std::vector<DeclaredConstant> ReadConstants(const std::string& code, const std::string& type) {
    static const std::regex field(R"(([\w:<>]+) (\w+)( =[^;]*)?;)");
    const size_t begin = code.find("struct " + type + " {");
    if (begin == std::string::npos) throw std::runtime_error("no header of bodies declares " + type);
    const std::string fields = code.substr(begin, code.find("\n};", begin) - begin);

    std::vector<DeclaredConstant> constants;
    for (const std::smatch& match : Matches(fields, field)) {
        const auto kind = kKinds.find(match[1]);
        if (kind == kKinds.end()) throw std::runtime_error(type + ": no constant can be a " + match.str(1));
        constants.push_back({kind->second, match[2], !match[3].matched});
    }
    return constants;
}

}  // namespace

Declarations ReadDeclarations(const std::vector<std::string>& headers) {
    static const std::regex comment("//.*");
    static const std::regex function(R"(HRESULT (\w+)\((Call& call(, const (\w+)& given)?\))?)");
    std::string code;
    for (const std::string& header : headers)
        code += std::regex_replace(mervon::ReadFile(header), comment, "");

    Declarations declared;
    for (const std::smatch& match : Matches(code, function)) {
        if (match[4].matched)
            declared.bodies[match[1]] = {match[4], ReadConstants(code, match[4])};
        else if (match[2].matched)
            declared.bodies[match[1]] = {};
        else
            declared.operations.insert(match[1]);
    }
    return declared;
}

}  // namespace generator
