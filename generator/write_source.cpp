/*
 * Turns description files into C++ sources made of constant tables: keyword tables for enums,
 * records for interfaces and their methods, and item classes. SourceWriter handles one file and
 * also writes facet classes, whose methods hand their arguments and the matching member record to
 * RunMember. Array writes straight into the output, so the text of a record has to be finished
 * before the statement that holds it begins. WriteRecordsHeader declares the tables of a module
 * for its sources, and WriteModule lists the root's facets and the item classes.
 */
#include <map>
#include <set>
#include <sstream>

#include "generator/constants.h"
#include "generator/cpp_types.h"
#include "generator/writer.h"

namespace generator {

namespace {

using Direction = Parameter::Direction;

/// Writes the records of one description file. The constant arrays that a record points to stand before it,
/// each once in a file.
class SourceWriter {
public:
    SourceWriter(const Resolved& module, const File& file) : module_(module), file_(file) {}

    // Works once per object, since out_ and arrays_ keep what they hold. The set puts the includes
    // in order and drops a body header that is named twice.
    std::string Run(const std::vector<std::string>& bodyHeaders) {
        const std::string folder = Folder(module_.Name());
        std::set<std::string> includes(bodyHeaders.begin(), bodyHeaders.end());
        includes.insert({"framework/object/facet.h", "framework/road/road.h",
                         "mervon/" + folder + "/" + file_.stem + ".h", "records/" + folder + ".h"});
        for (const std::string& include : includes) out_ << "#include \"" << include << "\"\n";
        out_ << "\nnamespace mervon {\n\n";
        for (const Enum& enumeration : file_.enums) WriteEnumTable(enumeration);
        for (const Interface& interface : file_.interfaces) WriteInterface(interface);
        for (const ItemClass& itemClass : file_.itemClasses) WriteItemClass(itemClass);
        out_ << "}  // namespace mervon\n";
        return out_.str();
    }

private:
    // ---- Constant arrays
    std::string Array(const std::string& name, const std::string& type,
                      const std::vector<std::string>& elements) {
        // Record leaves out a field whose value is "{}", so an empty list costs neither an array
        // nor a field.
        if (elements.empty()) return "{}";
        // Type and contents form the key, so equal lists share the array that came first, whatever
        // name the caller asked for. The number is taken before the insertion and grows with each
        // new array: in the file "trace" the first may be "kCommand1_trace" and the next
        // "kSimulated2_trace".
        const std::string list = Joined(elements);
        // Sources are compiled several at a time, so that the file's name has to keep their arrays apart.
        const auto [array, isNew] =
            arrays_.emplace(type + list, "k" + name + std::to_string(arrays_.size() + 1) + "_" + file_.stem);
        if (isNew) out_ << "static constexpr " << type << " " << array->second << "[] = {" << list << "};\n";
        return array->second;
    }

    template <class Range, class ToText>
    std::string Array(const std::string& name, const std::string& type, const Range& range,
                      const ToText& toText) {
        std::vector<std::string> elements;
        for (const auto& element : range) elements.push_back(toText(element));
        return Array(name, type, elements);
    }

    /// `suffix` completes a property's command: its "?" or its value.
    std::string Commands(const Cases& commands, const std::string& suffix) {
        return Array("Command", "CModelBasedType<std::string_view>", commands, [&](const Case& command) {
            return "{" + FamilyMask(command.families) + ", " + Quoted(command.value.text + suffix) + "}";
        });
    }

    std::string Simulated(const Cases& cases, const Enum* enumeration) {
        return Array("Simulated", "CModelBasedType<Constant>", cases, [&](const Case& one) {
            // A number leaves the text empty, a text leaves the number out, and a name gives both:
            // 5 becomes {{}, 5} and true becomes {"true", VARIANT_TRUE}, each behind the mask of
            // its families.
            const bool isNumber = one.value.kind == Literal::Kind::Number;
            const bool isText = one.value.kind == Literal::Kind::Text;
            return "{" + FamilyMask(one.families) + ", {" + (isNumber ? "{}" : Quoted(one.value.text)) +
                   (isText ? "" : ", " + NumberOf(one.value, enumeration)) + "}}";
        });
    }

    std::string NumberOf(const Literal& literal, const Enum* enumeration) {
        if (literal.kind == Literal::Kind::Number) return literal.text;
        if (literal.text == "true") return "VARIANT_TRUE";
        if (literal.text == "false") return "VARIANT_FALSE";
        const EnumValue* value = enumeration ? FindValue(*enumeration, literal.text) : nullptr;
        return value ? std::to_string(value->number) : "0";
    }

    // ---- Enums
    void WriteEnumTable(const Enum& enumeration) {
        // Rows of a family come first: they win over the default rows.
        std::vector<std::string> commands, byDefault, supported;
        for (const EnumValue& value : enumeration.values) {
            // A keyword without families goes to byDefault, which is appended only after the loop
            // over the values. A default row of the first value thus still stands behind a family
            // row of the last.
            for (const Case& keyword : value.keywords)
                (keyword.families.empty() ? byDefault : commands)
                    .push_back("{" + std::to_string(value.number) + ", " + Quoted(keyword.value.text) + ", " +
                               FamilyMask(keyword.families) + "}");
            if (!value.families.empty())
                supported.push_back("{" + std::to_string(value.number) + ", " + FamilyMask(value.families) +
                                    "}");
        }
        commands.insert(commands.end(), byDefault.begin(), byDefault.end());
        // Both arrays are made before the table's own statement starts, because Array writes their
        // definitions into the same stream.
        const std::string commandRows = Array("Keywords", "CEnumCommand", commands);
        const std::string supportedRows = Array("Supported", "CEnumSupportedModel", supported);
        out_ << "constinit const CEnumCommandTable " << enumeration.name << "Commands{" << commandRows << ", "
             << supportedRows << "};\n\n";
    }

    // ---- Interfaces
    void WriteInterface(const Interface& interface) {
        const std::vector<Signature> signatures = module_.Signatures(interface);
        // The records are collected first: building one may write arrays to out_, and these must
        // not land inside the braces of the member list. The order of the signatures is kept, as
        // WriteFacet refers to the members by index.
        std::vector<std::string> records;
        for (const Signature& signature : signatures) records.push_back(Record(interface, signature));
        out_ << "constinit const MemberRecord " << interface.name << "Members[] = {\n";
        for (const std::string& record : records) out_ << "    " << record << ",\n";
        out_ << "};\nconstinit const InterfaceRecord " << interface.name << "Record{"
             << Quoted(interface.name) << ", ::" << interface.name << "::Iid, "
             << (interface.base.empty() ? "nullptr" : "&" + interface.base + "Record") << ", {"
             << interface.name << "Members, " << signatures.size() << "}};\n\n";
        WriteFacet(interface);
    }

    std::string Record(const Interface& interface, const Signature& signature) {
        using Kind = Signature::Kind;
        // Indexed by the value of Signature::Kind, so both lists have to keep the same order; the
        // list in BodyOf depends on it as well.
        static const char* const kinds[] = {"Get", "Put", "Method", "Child", "Count", "Item", "Name"};
        const Member& member = *signature.member;
        const Accessor& accessor = *signature.accessor;
        const Enum* enumeration =
            module_.FindEnum(signature.parameters.empty() ? "" : signature.parameters.back().type.name);
        const std::vector<std::string> families = FamiliesOf(interface, signature);
        const bool property = signature.kind == Kind::Get || signature.kind == Kind::Put;
        const bool forwarded = module_.ForwardsInside(interface, accessor);
        // A property gets a cache key unless it opts out of simulation, is forwarded inside or
        // belongs to an outside module.
        const bool cached = property && !accessor.noSimulation && !forwarded && !module_.IsOutside();
        const bool open = signature.kind == Kind::Child || signature.kind == Kind::Item;
        const bool own = IsOwn(interface, accessor);
        const std::string numberSource = NumberSourceOf(interface, signature);
        const std::string items = module_.IsOutside() ? "" : ItemsOf(interface);
        const std::string child = signature.kind == Kind::Item ? member.type.name : member.target;

        std::string record = "{.interface = &" + interface.name + "Record";
        // Drops empty values, so that such a field keeps the default of MemberRecord. The calls
        // below have to follow the order of the fields there, which C++ requires of designated
        // initialisers, so a new field must be added at its proper place.
        const auto add = [&](const std::string& field, const std::string& value) {
            if (!value.empty() && value != "{}") record += ", ." + field + " = " + value;
        };
        add("name", Quoted(signature.tracedName));
        add("kind", std::string("Kind::") + kinds[static_cast<int>(signature.kind)]);
        add("parameters", Parameters(signature));
        add("validator", families.empty() ? "" : "{" + FamilyMask(families) + "}");
        add("command", Commands(accessor.command, Suffix(signature)));
        add("body", BodyOf(interface, signature));
        add("need", NeedOf(interface, accessor));
        add("forwards", forwarded ? "&" + interface.forwards + "Record" : "");
        // Without a setting of its own, a getter gives true and the field is left out, while a
        // child or an item gives "false".
        add("needsConnection", accessor.connected.value_or(!open) ? "" : "false");
        // With traced names like "get_Span" and "put_Span" in "ITrace", cutting four characters
        // gives both the key "ITrace.Span", so reading and writing share it.
        add("cacheKey", cached ? Quoted(interface.name + "." + signature.tracedName.substr(4)) : "");
        add("simulated", signature.kind == Kind::Put ? "" : Simulated(accessor.simulated, enumeration));
        add("ownCommand", own ? "true" : "");
        add("refusesUnknownEnum", accessor.checked || interface.checked ? "true" : "");
        add("polls", accessor.noPoll || interface.noPoll ? "false" : "");
        add("clearsFirst", accessor.clearFirst ? "true" : "");
        add("closes", accessor.closes ? "true" : "");
        add("timeout", accessor.timeout);
        add("timeoutBelow", accessor.timeoutBelow);
        add("reading", ReadingOf(accessor));
        add("numberSource", numberSource);
        add("number", numberSource == "NumberSource::Root"
                          ? std::to_string(module_.NumberIndex(NumberName(interface, accessor)))
                          : "");
        add("items", items.empty() ? "" : "&" + items + "Class");
        add("child", open ? "&" + child + "Record" : "");
        add("refused", Refusals(signature));
        add("keywords", OwnKeywords(accessor, enumeration));
        return record + "}";
    }

    /// A body that the description names, with its constants if it declares any.
    std::string NamedBody(const Interface& interface, const Signature& signature) {
        const std::string& body = signature.accessor->body;
        const std::string& type = module_.BodyOf(*signature.accessor).type;
        const std::vector<ConstantRow> rows = ResolveConstants(module_, interface, signature);
        if (type.empty()) return body;
        const std::string table =
            Array("Constants", "CModelBasedType<" + type + ">", rows, [&](const ConstantRow& row) {
                // An element type marks a list, which becomes an array of its own; otherwise the
                // single element is written in place. The inner arrays come out before the table
                // that points to them, because Array builds all elements before it writes.
                std::vector<std::string> fields;
                for (const auto& [name, elementType, elements] : row.values)
                    fields.push_back(
                        "." + name + " = " +
                        (elementType.empty() ? elements[0] : Array("List", elementType, elements)));
                return "{" + FamilyMask(row.families) + ", {" + Joined(fields) + "}}";
            });
        return "WithConstants<" + body + ", " + table + ">";
    }

    std::string NumberSourceOf(const Interface& interface, const Signature& signature) const {
        const std::string& number = NumberName(interface, *signature.accessor);
        // What NamesItem accepts goes before any number that the description gives. Of the
        // numbers, "item" and "place" have sources of their own, and any other word is one that
        // the root keeps.
        if (module_.NamesItem(interface, signature)) return "NumberSource::Name";
        if (number == "item") return "NumberSource::Item";
        if (number == "place") return "NumberSource::Place";
        return number.empty() ? "" : "NumberSource::Root";
    }

    std::string Parameters(const Signature& signature) {
        return Array("Parameters", "Parameter", signature.parameters, [&](const Parameter& parameter) {
            static const char* const directions[] = {"In", "Out", "InOut"};
            const Enum* enumeration = module_.FindEnum(parameter.type.name);
            const bool presets = signature.kind == Signature::Kind::Get &&
                                 parameter.direction == Direction::Out && !signature.member->preset.empty();
            return "{.name = " + Quoted(parameter.name) + ", .type = " + RecordType(module_, parameter.type) +
                   ", .direction = Direction::" + directions[static_cast<int>(parameter.direction)] +
                   (enumeration ? ", .enumeration = &" + enumeration->name + "Commands" : "") +
                   (presets ? ", .preset = " + signature.member->preset : "") +
                   (parameter.timeout ? ", .timeout = true" : "") + "}";
        });
    }

    std::string Refusals(const Signature& signature) {
        return Array("Refused", "RefusedValue", signature.accessor->refusals, [&](const Refusal& refusal) {
            // The refusal names a value, and this turns it into the argument's index and the
            // enum's number. The argument must have an enum that knows the value, for both lookups
            // are used without a check. Texts left empty fall back to the name of the constant, to
            // "val" and to the name of the method.
            const size_t argument = RefusedArgument(signature, refusal);
            const Enum& enumeration = *module_.FindEnum(signature.parameters[argument].type.name);
            const EnumValue& value = *FindValue(enumeration, refusal.value);
            return "{" + std::to_string(argument) + ", " + std::to_string(value.number) + ", " +
                   FamilyMask(refusal.families) +
                   ", Message::" + (refusal.invalid ? "InvalidValue" : "ValueNotSupported") + ", " +
                   Quoted(refusal.constant.empty() ? ConstantName(enumeration, value) : refusal.constant) +
                   ", " + Quoted(refusal.parameter.empty() ? "val" : refusal.parameter) + ", " +
                   Quoted(refusal.method.empty() ? signature.name : refusal.method) + "}";
        });
    }

    std::string OwnKeywords(const Accessor& accessor, const Enum* enumeration) {
        std::vector<std::string> rows;
        // The enum may be null only as long as the accessor has no keywords, for the loop uses it
        // unchecked. The rows have the same form as those in WriteEnumTable.
        for (const OwnKeyword& keyword : accessor.keywords)
            for (const Case& one : keyword.keywords)
                rows.push_back("{" + std::to_string(FindValue(*enumeration, keyword.value)->number) + ", " +
                               Quoted(one.value.text) + ", " + FamilyMask(one.families) + "}");
        return Array("Keywords", "CEnumCommand", rows);
    }

    /// The class of a collection's items.
    static std::string ItemsOf(const Interface& interface) {
        // Relies on the order of Member::Kind: Count and the kinds behind it mark a collection.
        // The first such member decides; without one the result is empty and the record gets no
        // items.
        for (const Member& member : interface.members)
            if (member.kind >= Member::Kind::Count) return member.target;
        return "";
    }

    static std::string Suffix(const Signature& signature) {
        // Builds what follows the command. With the first argument "1", a getter gets "? 1" and a
        // setter of type long gets " 1, %d"; without one, a setter of type double gets " %.15g",
        // as fifteen significant digits are what a double keeps of any decimal number. Methods get
        // nothing, and wholeCommand turns the suffix off altogether.
        const Accessor& accessor = *signature.accessor;
        const std::string& first = accessor.firstArgument;
        if (accessor.wholeCommand) return "";
        if (signature.kind == Signature::Kind::Get) return first.empty() ? "?" : "? " + first;
        if (signature.kind != Signature::Kind::Put) return "";
        const std::string before = first.empty() ? " " : " " + first + ", ";
        if (accessor.quoted) return before + "\"%s\"";
        const std::string& type = signature.member->type.name;
        const bool real = type == "double" || accessor.reading == "number";
        return before + (real ? "%.15g" : type == "long" || type == "short" ? "%d" : "%s");
    }

    static std::vector<std::string> FamiliesOf(const Interface& interface, const Signature& signature) {
        // Families given at the accessor win, even as an empty list. Otherwise a child gets none,
        // and so no validator, unless the interface sets childrenToo; the rest takes the families
        // of the interface.
        const bool everywhere = signature.kind == Signature::Kind::Child && !interface.childrenToo;
        return signature.accessor->families.value_or(everywhere ? std::vector<std::string>()
                                                                : interface.families);
    }

    static std::string ReadingOf(const Accessor& accessor) {
        if (accessor.reading == "number") return "Reading::Number";
        if (accessor.reading == "nonzero") return "Reading::NonZero";
        if (accessor.reading == "unquoted") return "Reading::Unquoted";
        return accessor.reading == "one" ? "Reading::One" : "";
    }

    std::string BodyOf(const Interface& interface, const Signature& signature) {
        static const char* const bodies[] = {"QueryValue", "WriteValue", "SendCommand", "GetChild",
                                             "CountItems", "GetItem",    "GetItemName"};
        // The first case that fits decides, so the order of the tests is a ranking: an outside
        // module goes before everything, then come the driver's operation, a named body and the
        // two ways of forwarding. What none of them claims gets the standard body of its kind.
        const Accessor& accessor = *signature.accessor;
        if (module_.IsOutside()) return "Imitate";
        if (!accessor.driverOperation.empty())
            return "CallDriver<&" + module_.Name() + "::" + accessor.driverOperation + ">";
        if (!accessor.body.empty()) return NamedBody(interface, signature);
        if (module_.ForwardsInside(interface, accessor)) return "CallForwarded";
        if (!accessor.forward.empty())
            return (accessor.optional ? "ForwardOptional<&" : "Forward<&") + accessor.forward +
                   (accessor.passed.empty() ? "" : ", " + accessor.passed) + ">";
        if (accessor.quoted && signature.kind == Signature::Kind::Get) return "QueryQuoted";
        // A method whose last parameter carries something out has an answer to read, so it gets
        // QueryValue instead of SendCommand.
        const bool answers = signature.kind == Signature::Kind::Method && !signature.parameters.empty() &&
                             signature.parameters.back().direction != Direction::In;
        return answers ? "QueryValue" : bodies[static_cast<int>(signature.kind)];
    }

    // ---- Facets
    void WriteFacet(const Interface& interface) {
        // Must stay the same test as in WriteRecordsHeader and WriteModule, which declare and list
        // facets only for interfaces that are not extended.
        if (module_.IsExtended(interface)) return;
        const std::string facet = interface.name.substr(1) + "Facet";
        out_ << "class " << facet << " final : public Facet<::" << interface.name << "> {\npublic:\n"
             << "    using Facet::Facet;\n";
        // A class can be created only if the pure methods of its bases are overridden too, so the
        // loop climbs from the interface to its last base.
        for (const Interface* declaring = &interface; declaring;
             declaring = module_.FindInterface(declaring->base)) {
            // Each declaring interface has a member array of its own, so the index starts again at
            // zero. It fits because WriteInterface writes the records in the order of the same
            // Signatures call.
            size_t index = 0;
            for (const Signature& signature : module_.Signatures(*declaring)) {
                // For the second method of "ITrace" with one parameter val, the body becomes
                // return RunMember(node_, ITraceMembers[1], {val}).
                out_ << "    HRESULT " << signature.name << "(" << ParameterList(module_, signature)
                     << ") override {\n        return RunMember(node_, " << declaring->name << "Members["
                     << index++ << "], {";
                const char* separator = "";
                for (const Parameter& parameter : signature.parameters) {
                    out_ << separator << parameter.name;
                    separator = ", ";
                }
                out_ << "});\n    }\n";
            }
        }
        out_ << "};\nconstinit const FacetEntry " << interface.name << "Facet{&" << interface.name
             << "Record, &MakeFacet<" << facet << ">};\n\n";
    }

    void WriteItemClass(const ItemClass& itemClass) {
        // Interfaces are listed by the address of their facet, so each one named here must have
        // one, which extended interfaces do not.
        const std::string facets = Array("Facets", "const FacetEntry*", itemClass.interfaces,
                                         [](const std::string& name) { return "&" + name + "Facet"; });
        const std::string names = Array("Names", "ItemName", itemClass.names, [](const ItemName& name) {
            return "{" + Quoted(name.name) + ", " + name.number + "}";
        });
        const std::string categories = Array("Categories", "GUID", itemClass.categories, GuidLiteral);
        out_ << "constinit const ItemClassRecord " << itemClass.name << "Class{" << Quoted(itemClass.name)
             << ", " << facets << ", " << names << ", " << categories << "};\n\n";
    }

    const Resolved& module_;
    const File& file_;
    std::ostringstream out_;
    std::map<std::string, std::string> arrays_;  ///< their names by what they hold
};

}  // namespace

std::string WriteSource(const Resolved& module, const File& file,
                        const std::vector<std::string>& bodyHeaders) {
    return SourceWriter(module, file).Run(bodyHeaders);
}

std::string WriteRecordsHeader(const Resolved& module) {
    std::ostringstream out;
    // The sources define these objects as const without extern, which alone would keep them local
    // to one source. The extern declarations here, included ahead of the definitions, give them
    // external linkage.
    out << "#pragma once\n\n#include \"framework/tables/member.h\"\n\nnamespace mervon {\n\n";
    for (const File& file : module.Get().files) {
        for (const Enum& enumeration : file.enums)
            out << "extern const CEnumCommandTable " << enumeration.name << "Commands;\n";
        for (const ItemClass& itemClass : file.itemClasses)
            out << "extern const ItemClassRecord " << itemClass.name << "Class;\n";
        for (const Interface& interface : file.interfaces) {
            out << "extern const InterfaceRecord " << interface.name << "Record;\n"
                << "extern const MemberRecord " << interface.name << "Members[];\n";
            if (!module.IsExtended(interface))
                out << "extern const FacetEntry " << interface.name << "Facet;\n";
        }
    }
    // The enumerators stand in the order of Numbers, so that Count, being last, equals how many
    // there are; a module without numbers gets Count alone, with the value zero.
    out << "\n/// The numbers that the root keeps for commands.\nenum class RootNumber : uint8_t {";
    for (const std::string& number : module.Numbers()) out << " " << number << ",";
    out << " Count };\n\n"
        << "/// Every interface of the root, and every class of its items.\n"
        << "extern const std::span<const FacetEntry* const> k" << module.Name() << "Interfaces;\n"
        << "extern const std::span<const ItemClassRecord* const> k" << module.Name() << "ItemClasses;\n\n"
        << "}  // namespace mervon\n";
    return out.str();
}

std::string WriteModule(const Resolved& module) {
    std::ostringstream out;
    std::string interfaces, itemClasses;
    for (const File& file : module.Get().files) {
        for (const Interface& interface : file.interfaces)
            if (!module.IsOnItem(interface) && !module.IsExtended(interface))
                interfaces += "    &" + interface.name + "Facet,\n";
        for (const ItemClass& itemClass : file.itemClasses)
            itemClasses += "    &" + itemClass.name + "Class,\n";
    }
    const auto list = [&](const char* type, const std::string& name, const std::string& elements) {
        // C++ allows no array of length zero, so without elements the list is dropped and the span
        // stays empty.
        if (!elements.empty())
            out << "static constexpr const " << type << "* " << name << "List[] = {\n" << elements << "};\n";
        out << "constinit const std::span<const " << type << "* const> " << name
            << (elements.empty() ? "" : "{" + name + "List}") << ";\n\n";
    };
    out << "#include \"records/" << Folder(module.Name()) << ".h\"\n\nnamespace mervon {\n\n";
    list("FacetEntry", "k" + module.Name() + "Interfaces", interfaces);
    list("ItemClassRecord", "k" + module.Name() + "ItemClasses", itemClasses);
    out << "}  // namespace mervon\n";
    return out.str();
}

}  // namespace generator
