/*
 * Writes the C++ headers of a module: one for each description file, with its enums and COM
 * interfaces, and an umbrella header that includes them all. WriteHeader puts includes and forward
 * declarations first, then the enums, then the interfaces, so that names are known before the
 * interfaces use them. Folder and WriteFamilies serve the writer of the C header as well, so a
 * change to either shows there too.
 */
#include <algorithm>
#include <cstdio>
#include <set>
#include <sstream>

#include "framework/tables/supported_models.h"
#include "generator/cpp_types.h"
#include "generator/writer.h"

namespace generator {

namespace {

void WriteHelp(std::ostream& out, const std::string& help, const char* indent) {
    if (!help.empty()) out << indent << "/// " << help << "\n";
}

/// Values far below zero are result codes, which people know by their hexadecimal digits.
std::string ValueText(int32_t value) {
    // The value -32767 is still written as a decimal, -32768 and below in hexadecimal: -2147467259
    // becomes mervon::HResult(0x80004005). The longest text is these 27 characters, which fit into
    // the buffer with their terminator.
    if (value > INT16_MIN) return std::to_string(value);
    char text[32];
    std::snprintf(text, sizeof text, "mervon::HResult(0x%08X)", static_cast<uint32_t>(value));
    return text;
}

void WriteEnum(std::ostream& out, const Enum& enumeration) {
    WriteHelp(out, enumeration.help, "");
    // The type after the colon has to match the one in WriteDeclarations. It is also what lets C++
    // declare an enum ahead of its definition.
    out << "enum " << enumeration.name << " : int32_t {\n";
    for (const EnumValue& value : enumeration.values) {
        WriteHelp(out, value.help, "    ");
        out << "    " << ConstantName(enumeration, value) << " = " << ValueText(value.number) << ",\n";
    }
    out << "};\n\n";
}

void WriteInterface(std::ostream& out, const Resolved& module, const Interface& interface) {
    WriteHelp(out, interface.help, "");
    out << "struct " << interface.name << " : " << (interface.base.empty() ? "IUnknown" : interface.base)
        << " {\n"
        << "    static constexpr GUID Iid" << GuidLiteral(mervon::GuidFromName(interface.name)) << ";\n\n";
    // A method's place in the vtable follows its place in the struct, so gaps between slots are
    // filled. After slot 7, a signature for slot 9 first writes Reserved8 and then moves next to
    // 10. The signatures have to come in rising order of slots. The fillers have a body, so
    // implementing classes need not override them.
    int next = kFirstSlot;
    for (const Signature& signature : module.Signatures(interface)) {
        for (; next < signature.slot; ++next)
            out << "    virtual HRESULT Reserved" << next << "() { return E_NOTIMPL; }\n";
        next = signature.slot + 1;
        WriteHelp(out, signature.member->help, "    ");
        out << "    virtual HRESULT " << signature.name << "(" << ParameterList(module, signature)
            << ") = 0;\n";
    }
    out << "};\n\n";
}

/// Types of other files are only named, so that headers stand in any order.
void WriteDeclarations(std::ostream& out, const Resolved& module, const File& file) {
    std::set<std::string> declarations, own;
    // The file's own enums are defined above its interfaces and need no declaration. Its own
    // interfaces are declared like the others, because one may name another that follows. The sets
    // drop repeats and fix the order.
    for (const Enum& enumeration : file.enums) own.insert(enumeration.name);
    for (const Interface& interface : file.interfaces)
        for (const Signature& signature : module.Signatures(interface))
            for (const Parameter& parameter : signature.parameters) {
                const Enum* enumeration = module.FindEnum(parameter.type.name);
                if (enumeration && !own.count(enumeration->name))
                    declarations.insert("enum " + enumeration->name + " : int32_t;");
                if (module.IsInterface(parameter.type.name))
                    declarations.insert("struct " + parameter.type.name + ";");
            }
    for (const std::string& declaration : declarations) out << declaration << "\n";
    if (!declarations.empty()) out << "\n";
}

}  // namespace

std::string WriteHeader(const Resolved& module, const File& file) {
    std::ostringstream out;
    std::set<std::string> includes{"mervon/com.h"};
    for (const Interface& interface : file.interfaces) {
        const Interface* base = module.FindInterface(interface.base);
        // A base class must be complete, so its header is included where other types are only
        // declared. Files are compared by address, so `file` has to be the module's own object and
        // not a copy.
        if (base && &module.FileOf(*base) != &file)
            includes.insert("mervon/" + Folder(module.Name()) + "/" + module.FileOf(*base).stem + ".h");
    }
    out << "#pragma once\n\n";
    for (const std::string& include : includes) out << "#include \"" << include << "\"\n";
    out << "\n";
    WriteDeclarations(out, module, file);
    for (const Enum& enumeration : file.enums) WriteEnum(out, enumeration);
    for (const Interface& interface : file.interfaces) WriteInterface(out, module, interface);
    return out.str();
}

std::string WriteFamilies(const std::string& lead) {
    const std::pair<std::string, mervon::Families> families[] = {
        {"TRB", mervon::TRB}, {"HVK", mervon::HVK}, {"JWN", mervon::JWN}, {"ZCU", mervon::ZCU}};
    std::string lines = lead + "The help names analyzers by their family. These are the models:\n";
    for (const auto& [name, family] : families) {
        // A model with several entries is named once, and the set sorts the names.
        std::set<std::string_view> models;
        for (const mervon::SupportedModelEntry& entry : mervon::kSupportedModels)
            if (entry.family == family) models.insert(entry.model);
        lines += lead + "    " + name + ":";
        for (const std::string_view model : models) lines.append(" ").append(model);
        lines += "\n";
    }
    return lines;
}

std::string WriteUmbrella(const Resolved& module) {
    std::ostringstream out;
    out << "#pragma once\n\n";
    if (module.Name() == "Mervon") out << WriteFamilies("// ") << "\n";
    for (const File& file : module.Get().files)
        out << "#include \"mervon/" << Folder(module.Name()) << "/" << file.stem << ".h\"\n";
    if (module.IsOutside()) return out.str();
    out << "\n/// The class to create: CoCreateInstance(CLSID_" << module.Name() << ", ...).\n"
        << "inline constexpr CLSID CLSID_" << module.Name() << " = "
        << GuidLiteral(mervon::GuidFromName(module.Name())) << ";\n";
    return out.str();
}

std::string Folder(const std::string& module) {
    // Cuts six characters unchecked, so the name of any other module has to begin with "Mervon":
    // "MervonTrace" becomes "trace".
    std::string folder = module == "Mervon" ? "host" : module.substr(std::string("Mervon").size());
    std::transform(folder.begin(), folder.end(), folder.begin(),
                   [](unsigned char c) { return std::tolower(c); });
    return folder;
}

}  // namespace generator
