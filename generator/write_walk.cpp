#include <map>
#include <set>
#include <sstream>

#include "generator/c_api.h"
#include "generator/cpp_types.h"
#include "generator/writer.h"

// The lists that tests/walk/ goes through. They say what there is and how it is called, and nothing of what
// it does: the tests are not to learn their expectations from the descriptions.

namespace generator {

namespace {

void Append(std::string& list, const std::string& element) {
    list += (list.empty() ? "" : ", ") + element;
}

/// "IMervonStatus::Clear"
std::string FullName(const Interface& interface, const std::string& member) {
    return interface.name + "::" + member;
}

class WalkWriter {
public:
    explicit WalkWriter(const Resolved& module) : module_(module) {}

    std::string Run() {
        const std::string& name = module_.Name();
        out_ << "#include \"mervon/" << Folder(name) << ".h\"\n#include \"tests/walk/members.h\"\n\n"
             << "namespace mervon::walk {\n\n";
        for (const File& file : module_.Get().files)
            for (const Enum& enumeration : file.enums) WriteEnum(enumeration);
        std::string rows;
        for (const File& file : module_.Get().files)
            for (const Interface& interface : file.interfaces)
                for (const Signature& signature : module_.Signatures(interface))
                    rows += "    " + Row(interface, signature) + ",\n";
        out_ << "\nstatic constexpr Member kMembers[] = {\n"
             << rows << "};\nconstinit const Driver k" << name << "{" << Quoted(ShortName(module_)) << ", "
             << (module_.IsOutside() ? "nullptr" : "&CLSID_" + name) << ", kMembers};\n\n"
             << "}  // namespace mervon::walk\n";
        return out_.str();
    }

private:
    /// The name of a constant with this definition, which stands once in the file.
    std::string Constant(const std::string& type, const std::string& definition) {
        const auto [constant, isNew] =
            constants_.emplace(type + definition, "k" + std::to_string(constants_.size()));
        if (isNew) out_ << "static constexpr " << type << " " << constant->second << definition << ";\n";
        return constant->second;
    }

    std::string Array(const std::string& type, const std::string& elements) {
        return elements.empty() ? "{}" : Constant(type, "[] = {" + elements + "}");
    }

    void WriteEnum(const Enum& enumeration) {
        std::string values, keywords;
        for (const EnumValue& value : enumeration.values) {
            Append(values, ConstantName(enumeration, value));
            for (const Case& keyword : value.keywords) Append(keywords, Quoted(keyword.value.text));
        }
        enums_[&enumeration] =
            Constant("Enum", "{" + Array("int32_t", values) + ", " + Array("const char*", keywords) + "}");
    }

    std::string ParameterRow(const Parameter& parameter) {
        static const char* const directions[] = {"In", "Out", "InOut"};
        const Enum* enumeration = module_.FindEnum(parameter.type.name);
        return "{" + Quoted(parameter.name) + ", " + RecordType(module_, {parameter.type.name}) + ", " +
               (parameter.type.array ? "true" : "false") +
               ", Direction::" + directions[static_cast<int>(parameter.direction)] +
               (enumeration ? ", &" + enums_.at(enumeration) : "") + "}";
    }

    /// The interfaces that extend this one and that none extends, or else itself.
    std::string HeirsOf(const Interface& interface) const {
        std::string heirs;
        for (const File& file : module_.Get().files)
            for (const Interface& other : file.interfaces)
                if (other.base == interface.name) Append(heirs, HeirsOf(other));
        return heirs.empty() ? "&" + interface.name + "::Iid" : heirs;
    }

    std::string Row(const Interface& interface, const Signature& signature) {
        std::string parameters, types;
        for (const Parameter& parameter : signature.parameters) {
            Append(parameters, ParameterRow(parameter));
            Append(types, CppType(module_, parameter));
        }
        const std::string name = FullName(interface, signature.name);
        const std::string method = "Method<" + types + ">";
        const std::string pointer = Constant("auto", " = static_cast<" + method + ">(&" + name + ")");
        return "{" + Quoted(name) + ", " + interface.name + "::Iid, " +
               Array("const IID*", HeirsOf(interface)) + ", " + Quoted(module_.ItemGetterOf(interface)) +
               ", " + Array("Parameter", parameters) + ", &" + pointer + ", CallMethod<" + types + ">" +
               (module_.IsOutside() ? ", " + std::to_string(signature.slot) : "") + "}";
    }

    const Resolved& module_;
    std::ostringstream out_;
    std::map<std::string, std::string> constants_;  ///< their names by what they hold
    std::map<const Enum*, std::string> enums_;
};

}  // namespace

std::string WriteWalk(const Resolved& module) {
    return WalkWriter(module).Run();
}

std::string WriteCWalk(const Resolved& module) {
    std::ostringstream functions, attributes;
    for (const CInterface& one : MakeCModule(module).interfaces) {
        for (const CFunction& function : one.functions)
            functions << "    {" << Quoted(function.name) << ", "
                      << Quoted(FullName(*one.interface, function.signature.name)) << ", " << function.name
                      << "},\n";
        for (const CAttribute& attribute : one.attributes) {
            const Member& member = *attribute.member;
            const std::string id =
                member.attributeName.empty() ? member.attributeId : "MVR_ATTR_" + member.attributeName;
            attributes << "    {" << id << ", " << Quoted(one.interface->name) << ", " << Quoted(member.name)
                       << "},\n";
        }
    }
    return "#include \"mervon.h\"\n#include \"tests/walk/c_members.h\"\n\nnamespace mervon::walk {\n\n"
           "static const CFunction kFunctions[] = {\n" +
           functions.str() + "};\nstatic constexpr CAttribute kAttributes[] = {\n" + attributes.str() +
           "};\nconstinit const CDriver k" + module.Name() + "InC{k" + module.Name() +
           ", kFunctions, kAttributes};\n\n}  // namespace mervon::walk\n";
}

}  // namespace generator
