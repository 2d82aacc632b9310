#include "generator/cpp_types.h"

#include <cstdio>

namespace generator {

std::string ConstantName(const Enum& enumeration, const EnumValue& value) {
    const std::string stem = enumeration.name.substr(0, enumeration.name.size() - 4);
    const bool inFull = value.name.find('_') != std::string::npos;
    return inFull ? value.name : stem + value.name;
}

std::string CppType(const Resolved& module, const Parameter& parameter) {
    static const std::map<std::string, std::string> plain{{"bool", "VARIANT_BOOL"},
                                                          {"short", "int16_t"},
                                                          {"long", "int32_t"},
                                                          {"double", "double"},
                                                          {"string", "BSTR"}};
    if (parameter.type.array) return "SAFEARRAY**";
    std::string type;
    if (const auto found = plain.find(parameter.type.name); found != plain.end())
        type = found->second;
    else if (const Enum* enumeration = module.FindEnum(parameter.type.name))
        type = enumeration->name;
    else
        type = parameter.type.name + "*";
    return parameter.direction == Parameter::Direction::In ? type : type + "*";
}

std::string ParameterList(const Resolved& module, const Signature& signature) {
    std::string list;
    for (const Parameter& parameter : signature.parameters)
        list += (list.empty() ? "" : ", ") + CppType(module, parameter) + " " + parameter.name;
    return list;
}

std::string RecordType(const Resolved& module, const TypeName& type) {
    static const std::map<std::string, std::string> plain{{"bool", "Bool"},     {"short", "Short"},
                                                          {"long", "Long"},     {"double", "Double"},
                                                          {"string", "String"}, {"byte", "Byte"}};
    const auto found = plain.find(type.name);
    const std::string name = found != plain.end()         ? found->second
                             : module.FindEnum(type.name) ? "Enum"
                                                          : "Interface";
    return "Type::" + name + (type.array ? "Array" : "");
}

std::string Quoted(const std::string& text) {
    std::string quoted = "\"";
    for (const char c : text) {
        if (c == '"' || c == '\\') quoted += '\\';
        quoted += c;
    }
    return quoted + "\"";
}

std::string Joined(const std::vector<std::string>& elements) {
    std::string list;
    for (const std::string& element : elements) list += (list.empty() ? "" : ", ") + element;
    return list;
}

std::string GuidLiteral(const GUID& guid) {
    char text[120];
    const auto& d = guid.Data4;
    std::snprintf(
        text, sizeof text,
        "{0x%08X, 0x%04X, 0x%04X, {0x%02X, 0x%02X, 0x%02X, 0x%02X, 0x%02X, 0x%02X, 0x%02X, 0x%02X}}",
        guid.Data1, guid.Data2, guid.Data3, d[0], d[1], d[2], d[3], d[4], d[5], d[6], d[7]);
    return text;
}

std::string FamilyMask(const std::vector<std::string>& families) {
    std::string mask;
    for (const std::string& family : families) mask += (mask.empty() ? "" : " | ") + family;
    return mask.empty() ? "kEveryFamily" : mask;
}

}  // namespace generator
