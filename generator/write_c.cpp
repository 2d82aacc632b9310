/*
 * Turns the resolved modules into the text of the C interface: one header for all modules, and for
 * each module a source with its functions and one with its attribute rows. The header joins
 * hand-written text with the output of one HeaderWriter per module, which first settles the
 * sections, then gives enums their section, and then writes section by section. Header and sources
 * draw on the same CModule data and share Prototype and TableName, so that declarations and
 * definitions agree.
 */
#include <algorithm>
#include <set>
#include <sstream>

#include "generator/c_api.h"
#include "generator/writer.h"

namespace generator {

namespace {

void WriteComment(std::ostream& out, const std::string& text) {
    if (!text.empty()) out << "/* " << text << " */\n";
}

/// The help text and a list behind it; either may be missing.
std::string WithList(const std::string& help, const std::string& list) {
    return help + (help.empty() || list.empty() ? "" : " ") + list;
}

// Serves both the declaration in the header and the definition in the source, so the two cannot
// drift apart. The caller adds the semicolon or the body.
std::string Prototype(const CFunction& function) {
    return "ViStatus " + function.name + "(" + function.parameters + ")";
}

/// "EdgeEVMTrace" becomes "EDGE_EVM_TRACE".
std::string UpperSnake(const std::string& name) {
    const auto isUpper = [&](size_t at) {
        return at < name.size() && std::isupper(static_cast<unsigned char>(name[at]));
    };
    const auto isLower = [&](size_t at) {
        return at < name.size() && std::islower(static_cast<unsigned char>(name[at]));
    };
    std::string snake;
    for (size_t i = 0; i < name.size(); ++i) {
        // A capital opens a word after anything but a capital or an underscore, and also after a
        // capital if a small letter follows. In "EdgeEVMTrace" the first letter of EVM follows a
        // small letter, V and M are passed over, and T counts because of the r behind it. A digit
        // is no capital, so "Type2A" becomes "TYPE2_A".
        const bool startsWord =
            i > 0 && isUpper(i) && name[i - 1] != '_' && (!isUpper(i - 1) || isLower(i + 1));
        if (startsWord) snake += '_';
        snake += static_cast<char>(std::toupper(static_cast<unsigned char>(name[i])));
    }
    return snake;
}

/// Writes what C programs reach of one module, a measurement at a time.
class HeaderWriter {
public:
    // The sections have to be known before the enums, because FindEnums asks SectionOf, which
    // picks from sections_. Both arguments are kept as references and must outlive the writer.
    HeaderWriter(std::ostream& out, const CModule& module) : out_(out), module_(module) {
        FindSections();
        FindEnums();
    }

    void Run() {
        for (const std::string& section : sections_) WriteSection(section);
    }

private:
    std::string Prefix() const { return "I" + module_.module->Name(); }

    /// A measurement is a child of the root. What belongs to none of them comes first, and the classes that
    /// IVI defines last. Of an outside module only the files tell what belongs together.
    void FindSections() {
        if (module_.module->IsOutside()) {
            for (const File& file : module_.module->Get().files) sections_.push_back(SectionOf(file));
            return;
        }
        // Holds the root and the interfaces that extend it, gathered in the order of the files, so
        // an extension is recognised only if its base is the root or was met earlier. With the
        // prefix "IMervon", a member whose target is "IMervonTrace" opens the section "Trace";
        // targets with another beginning open none here.
        std::set<std::string> roots{Prefix()};
        // The empty section takes whatever matches no other, since SectionOf falls back to the
        // empty string.
        sections_.push_back("");
        for (const File& file : module_.module->Get().files)
            for (const Interface& interface : file.interfaces) {
                if (!roots.count(interface.name) && !roots.count(interface.base)) continue;
                roots.insert(interface.name);
                for (const Member& member : interface.members)
                    if (member.target.starts_with(Prefix()))
                        sections_.push_back(member.target.substr(Prefix().size()));
            }
        // SectionOf looks at sections_ while this loop still extends it. Going by their own names,
        // "IFoo" opens "Foo" and a later "IFooBar" then falls under it; in the opposite order both
        // would open a section.
        for (const File& file : module_.module->Get().files)
            for (const Interface& interface : file.interfaces)
                if (!interface.name.starts_with(Prefix()) && !interface.byDriver &&
                    SectionOf(interface).empty())
                    sections_.push_back(interface.name.substr(1));
    }

    /// "third order intercept"
    static std::string SectionOf(const File& file) {
        std::string section = file.stem;
        std::replace(section.begin(), section.end(), '_', ' ');
        return section;
    }

    std::string SectionOf(const Interface& interface) const {
        if (module_.module->IsOutside()) return SectionOf(module_.module->FileOf(interface));
        // An extension stands with its base, found by recursion. A base that carries the prefix
        // must be known to the module, because the result of the lookup is used without a check.
        if (interface.base.starts_with(Prefix()))
            return SectionOf(*module_.module->FindInterface(interface.base));
        // An item goes by the text before the first colon of its getter instead of by its own
        // name, so that it lands in the section of that name.
        const std::string itemGetter = module_.module->ItemGetterOf(interface);
        std::string name = itemGetter.empty() ? interface.name : itemGetter.substr(0, itemGetter.find(':'));
        name.erase(0, name.starts_with(Prefix()) ? Prefix().size() : 1);
        // The longest match wins: with the sections "Trace" and "TraceMath", the name
        // "TraceMathItem" belongs to "TraceMath", whichever was listed first.
        std::string section;
        for (const std::string& candidate : sections_)
            if (name.starts_with(candidate) && candidate.size() > section.size()) section = candidate;
        return section;
    }

    /// The values of an enum stand with the one measurement that uses them, or else before all measurements.
    void FindEnums() {
        for (const CInterface& interface : module_.interfaces) {
            const std::string section = SectionOf(*interface.interface);
            const auto add = [&](const TypeName& type) {
                const Enum* enumeration = module_.module->FindEnum(type.name);
                if (!enumeration) return;
                // emplace leaves an enum that is already known as it was, and a second section
                // turns the entry into the empty one. It does not come back from there: after the
                // sections A, B and A the entry is still empty. Enums that no attribute or
                // parameter uses get no entry, and WriteSection leaves them out.
                const auto [known, isNew] = enums_.emplace(enumeration, section);
                if (!isNew && known->second != section) known->second = "";
            };
            for (const CAttribute& attribute : interface.attributes) add(attribute.member->type);
            for (const CFunction& function : interface.functions)
                for (const Parameter& parameter : function.signature.parameters) add(parameter.type);
        }
    }

    std::string TitleOf(const std::string& section) const {
        const std::string module = ShortName(*module_.module);
        if (const Interface* iviClass = module_.module->FindInterface("I" + section))
            return section + ": " + iviClass->help;
        if (module.empty() && section.empty()) return "The driver";
        return module + (module.empty() || section.empty() ? "" : ": ") + section;
    }

    void WriteSection(const std::string& section) {
        // The text is gathered first, so that a section without content gets no heading.
        std::ostringstream body;
        // The files give the order here, since enums_ is sorted by address, which can differ from
        // run to run.
        for (const File& file : module_.module->Get().files)
            for (const Enum& enumeration : file.enums)
                if (const auto used = enums_.find(&enumeration);
                    used != enums_.end() && used->second == section)
                    WriteEnum(body, enumeration);
        for (const CInterface& interface : module_.interfaces)
            if (SectionOf(*interface.interface) == section) WriteInterface(body, interface);
        if (body.str().empty()) return;
        WriteComment(out_, "======== " + TitleOf(section));
        out_ << "\n" << body.str();
    }

    std::string NameOf(const Enum& enumeration) const {
        const std::string& module = module_.module->Name();
        // The last four characters go without a check, so enum names have to end in "Enum". In the
        // module "Mervon", "MervonTraceTypeEnum" becomes "TraceType".
        const std::string name =
            enumeration.name.substr(0, enumeration.name.size() - std::string("Enum").size());
        return name.starts_with(module) ? name.substr(module.size()) : name;
    }

    std::string ConstantOf(const Enum& enumeration, const EnumValue& value) const {
        if (!value.cName.empty()) return "MVR_VAL_" + value.cName;
        return PrefixByRule(enumeration) + UpperSnake(value.name);
    }

    /// What all constants of the enum begin with.
    std::string ValuePrefix(const Enum& enumeration) const {
        // Starts from the prefix of the rule and shortens it until each constant begins with it:
        // "MVR_VAL_TRACE_TYPE_" and a constant "MVR_VAL_TRACE_MAX" leave "MVR_VAL_TRACE_". The
        // loop stops at "MVR_VAL_" at the latest, as names by rule and given names share it.
        std::string prefix = PrefixByRule(enumeration);
        for (const EnumValue& value : enumeration.values)
            while (!ConstantOf(enumeration, value).starts_with(prefix)) prefix.pop_back();
        return prefix;
    }

    std::string PrefixByRule(const Enum& enumeration) const {
        std::string module = ShortName(*module_.module);
        std::transform(module.begin(), module.end(), module.begin(),
                       [](unsigned char c) { return std::toupper(c); });
        return "MVR_VAL_" + module + (module.empty() ? "" : "_") + UpperSnake(NameOf(enumeration)) + "_";
    }

    void WriteEnum(std::ostream& out, const Enum& enumeration) const {
        WriteComment(out, enumeration.help);
        size_t width = 0;
        for (const EnumValue& value : enumeration.values)
            width = std::max(width, ConstantOf(enumeration, value).size());
        for (const EnumValue& value : enumeration.values) {
            std::string name = ConstantOf(enumeration, value);
            name.resize(width, ' ');
            out << "#define " << name << " " << value.number
                << (value.help.empty() ? "" : " /* " + value.help + " */") << "\n";
        }
        out << "\n";
    }

    /// The names of the items that have this interface.
    std::string SelectorsOf(const Interface& interface) const {
        std::string names;
        for (const File& file : module_.module->Get().files)
            for (const ItemClass& itemClass : file.itemClasses)
                if (std::ranges::count(itemClass.interfaces, interface.name))
                    for (const ItemName& item : itemClass.names)
                        names += (names.empty() ? "Selectors: " : ", ") + item.name;
        return names;
    }

    void WriteInterface(std::ostream& out, const CInterface& interface) const {
        const std::string about = WithList(interface.interface->help, SelectorsOf(*interface.interface));
        if (!about.empty()) {
            WriteComment(out, "---- " + about);
            out << "\n";
        }
        for (const CAttribute& attribute : interface.attributes) WriteAttribute(out, attribute);
        if (!interface.attributes.empty()) out << "\n";
        for (const CFunction& function : interface.functions) WriteFunction(out, function);
        if (!interface.functions.empty()) out << "\n";
    }

    /// "ViInt32 MVR_VAL_TRACE_TYPE_..., read only"
    std::string TypeOf(const CAttribute& attribute) const {
        const Member& member = *attribute.member;
        // A member that is not writable is marked read only, but the mark for write only is kept
        // to properties.
        const Enum* enumeration = module_.module->FindEnum(member.type.name);
        return "Vi" + attribute.type + (enumeration ? " " + ValuePrefix(*enumeration) + "..." : "") +
               (member.Writable() ? "" : ", read only") +
               (member.IsProperty() && !member.Readable() ? ", write only" : "");
    }

    void WriteAttribute(std::ostream& out, const CAttribute& attribute) const {
        const std::string& name = attribute.member->attributeName;
        WriteComment(out, attribute.member->help);
        // Without an attribute name there is no constant to define, so the id and the type are
        // left as a plain comment.
        if (name.empty())
            out << "/* " << attribute.id << ": " << TypeOf(attribute) << " */\n";
        else
            out << "#define MVR_ATTR_" << name << " " << attribute.id << " /* " << TypeOf(attribute)
                << " */\n";
    }

    void WriteFunction(std::ostream& out, const CFunction& function) const {
        std::string values;
        for (const Parameter& parameter : function.signature.parameters)
            if (const Enum* enumeration = module_.module->FindEnum(parameter.type.name))
                if (const std::string prefix = ValuePrefix(*enumeration); values.find(prefix) == values.npos)
                    values += (values.empty() ? "Values: " : ", ") + prefix + "...";
        WriteComment(out, WithList(function.signature.member->help, values));
        out << Prototype(function) << ";\n";
    }

    std::ostream& out_;
    const CModule& module_;
    std::vector<std::string> sections_;
    std::map<const Enum*, std::string> enums_;  ///< those that C programs need, with their section
};

std::string TableName(const CModule& module) {
    return "k" + module.module->Name() + "Attributes";
}

// Must give the number of rows that WriteCAttributes writes, because it becomes the bound of the
// array that WriteCAttributeTables declares, and a span takes its length from that bound.
size_t CountAttributes(const CModule& module) {
    size_t count = 0;
    for (const CInterface& interface : module.interfaces) count += interface.attributes.size();
    return count;
}

}  // namespace

std::string WriteCHeader(const std::string& handWritten, const std::vector<CModule>& modules) {
    std::ostringstream out;
    const size_t end = handWritten.rfind("#ifdef __cplusplus");  // of the extern "C" that all functions need
    const size_t endOfIntroduction = handWritten.find(" */");
    out << "#ifndef MERVON_H\n#define MERVON_H\n"
        << handWritten.substr(0, endOfIntroduction) << " *\n"
        << WriteFamilies(" * ") << handWritten.substr(endOfIntroduction, end - endOfIntroduction);
    for (const CModule& module : modules) HeaderWriter(out, module).Run();
    out << handWritten.substr(end) << "\n#endif\n";
    return out.str();
}

std::string WriteCFunctions(const CModule& module) {
    std::ostringstream out;
    out << "#include \"capi/call.h\"\n#include \"mervon/" << Folder(module.module->Name())
        << ".h\"\n\nusing namespace mervon::capi;\n\nextern \"C\" {\n\n";
    for (const CInterface& interface : module.interfaces)
        for (const CFunction& function : interface.functions)
            out << Prototype(function) << " {\n    return " << function.call << ";\n}\n";
    out << "\n}  // extern \"C\"\n";
    return out.str();
}

std::string WriteCAttributes(const CModule& module) {
    std::vector<const CAttribute*> attributes;
    for (const CInterface& interface : module.interfaces)
        for (const CAttribute& attribute : interface.attributes) attributes.push_back(&attribute);
    // Sorts pointers rather than rows, which stay in the module. The table thus follows the ids,
    // whatever interface a row comes from.
    std::sort(attributes.begin(), attributes.end(),
              [](const CAttribute* a, const CAttribute* b) { return a->id < b->id; });

    std::ostringstream out;
    out << "#include \"capi/attributes.h\"\n#include \"mervon/" << Folder(module.module->Name())
        << ".h\"\n\nnamespace mervon::capi {\n\n";
    // The word extern gives the const array external linkage, which the source with all tables
    // needs to refer to it. C++ has no arrays of length zero, so a module without attributes gets
    // none, and WriteCAttributeTables passes over it when its count is zero.
    if (!attributes.empty()) out << "extern constinit const Attribute " << TableName(module) << "[] = {\n";
    for (const CAttribute* attribute : attributes) out << "    " << attribute->row << ",\n";
    if (!attributes.empty()) out << "};\n\n";
    out << "}  // namespace mervon::capi\n";
    return out.str();
}

std::string WriteCAttributeTables(const std::vector<CModule>& modules) {
    std::ostringstream out;
    std::string tables;
    out << "#include \"capi/attributes.h\"\n\nnamespace mervon::capi {\n\n";
    for (const CModule& module : modules) {
        const size_t count = CountAttributes(module);
        if (count == 0) continue;
        out << "extern const Attribute " << TableName(module) << "[" << count << "];\n";
        tables += (tables.empty() ? "" : ", ") + TableName(module);
    }
    out << "\nstatic constinit const std::span<const Attribute> kTables[] = {" << tables
        << "};\nconstinit const std::span<const std::span<const Attribute>> kAttributeTables = kTables;\n\n"
        << "}  // namespace mervon::capi\n";
    return out.str();
}

}  // namespace generator
