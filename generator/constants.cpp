#include "generator/constants.h"

#include <algorithm>

#include "generator/cpp_types.h"

namespace generator {

namespace {

using Kind = DeclaredConstant::Kind;
using Texts = std::vector<std::string>;

bool IsList(const DeclaredConstant& constant) {
    return constant.kind == Kind::Properties || constant.kind == Kind::IndexedNames;
}

class ConstantResolver {
public:
    ConstantResolver(const Resolved& module, const Interface& interface, const Signature& signature)
        : module_(module),
          interface_(interface),
          signature_(signature),
          accessor_(*signature.accessor),
          declared_(module.BodyOf(accessor_).constants) {}

    std::vector<ConstantRow> Run() const {
        const ConstantRow others{{}, ValuesOn("")};
        std::vector<ConstantRow> rows;
        for (const std::string& family : kFamilies) {
            const std::vector<ConstantValue> values = ValuesOn(family);
            const auto same = std::ranges::find(rows, values, &ConstantRow::values);
            if (same != rows.end())
                same->families.push_back(family);
            else if (values != others.values)
                rows.push_back({{family}, values});
        }
        rows.push_back(others);
        return rows;
    }

private:
    [[noreturn]] void Fail(const Place& place, const std::string& reason) const {
        throw Mistake{place, interface_.name + "." + signature_.name + ": " + reason};
    }

    const DeclaredConstant& DeclarationOf(const GivenConstant& given) const {
        std::string names;
        for (const DeclaredConstant& constant : declared_) {
            if (IsList(constant) ? given.IsEntry() : constant.name == given.name) return constant;
            if (!IsList(constant)) names += (names.empty() ? "; it has " : ", ") + constant.name;
        }
        Fail(given.place, accessor_.body + " has no constant " + given.name + names);
    }

    /// What names the family comes before what names none.
    std::vector<const GivenConstant*> GivenOn(const std::string& family,
                                              const DeclaredConstant& constant) const {
        std::vector<const GivenConstant*> own, general;
        for (const GivenConstant& given : accessor_.constants) {
            if (&DeclarationOf(given) != &constant) continue;
            if (given.families.empty()) general.push_back(&given);
            if (std::ranges::count(given.families, family)) own.push_back(&given);
        }
        return own.empty() ? general : own;
    }

    std::vector<ConstantValue> ValuesOn(const std::string& family) const {
        for (const GivenConstant& given : accessor_.constants) DeclarationOf(given);
        std::vector<ConstantValue> values;
        for (const DeclaredConstant& constant : declared_) {
            const std::vector<const GivenConstant*> given = GivenOn(family, constant);
            if (given.empty() && constant.required)
                Fail(signature_.member->place, accessor_.body + " needs its " + constant.name);
            if (given.size() > 1 && !IsList(constant))
                Fail(given[1]->place, constant.name + " is given twice");
            if (!given.empty()) values.push_back(ValueOf(constant, given));
        }
        return values;
    }

    ConstantValue ValueOf(const DeclaredConstant& constant,
                          const std::vector<const GivenConstant*>& entries) const {
        const GivenConstant& given = *entries.front();
        Texts elements;
        switch (constant.kind) {
            case Kind::Flag:
                Values(given, 0, Literal::Kind::Name, "no value");
                return {given.name, "", {"true"}};
            case Kind::Number: return {given.name, "", Values(given, 1, Literal::Kind::Number, "a number")};
            case Kind::Numbers:
                return {given.name, "int32_t", Several(given, Literal::Kind::Number, "numbers")};
            case Kind::Text:
                return {given.name, "", {Quoted(Values(given, 1, Literal::Kind::Text, "a text")[0])}};
            case Kind::EnumValue: return {given.name, "", {EnumNumber(given)}};
            case Kind::Items: return {given.name, "int32_t", Places(given)};
            case Kind::Properties:
                for (const GivenConstant* entry : entries) elements.push_back(Step(*entry, elements.size()));
                return {constant.name, "PropertyStep", elements};
            default:
                for (const GivenConstant* entry : entries) elements.push_back(IndexedName(*entry));
                return {constant.name, "IndexedName", elements};
        }
    }

    Texts Values(const GivenConstant& given, size_t count, Literal::Kind kind,
                 const std::string& what) const {
        Texts texts;
        for (const Literal& value : given.values)
            if (value.kind == kind) texts.push_back(value.text);
        if (texts.size() != count || given.values.size() != count)
            Fail(given.place, given.name + " takes " + what);
        return texts;
    }

    Texts Several(const GivenConstant& given, Literal::Kind kind, const std::string& what) const {
        return Values(given, std::max<size_t>(given.values.size(), 1), kind, what);
    }

    std::string EnumNumber(const GivenConstant& given) const {
        const std::string name = Values(given, 1, Literal::Kind::Name, "a value of the member's enum")[0];
        const std::vector<Parameter>& parameters = signature_.parameters;
        const Enum* enumeration =
            parameters.empty() ? nullptr : module_.FindEnum(parameters.back().type.name);
        const EnumValue* value = enumeration ? FindValue(*enumeration, name) : nullptr;
        if (!value) Fail(given.place, "its type has no value " + name);
        return std::to_string(value->number);
    }

    Texts Places(const GivenConstant& given) const {
        const ItemClass* items = module_.ItemClassOf(interface_);
        if (!items) Fail(given.place, given.name + " is for members of items");
        Texts places;
        for (const std::string& name : Several(given, Literal::Kind::Name, "names of items")) {
            const auto item = std::ranges::find(items->names, name, &ItemName::name);
            if (item == items->names.end()) Fail(given.place, items->name + " has no item " + name);
            places.push_back(std::to_string(item - items->names.begin()));
        }
        return places;
    }

    /// The parameter that is named after the property ("pAmplitude"), or else the one in the same place.
    size_t ArgumentFor(const GivenConstant& property, size_t place) const {
        const std::vector<Parameter>& parameters = signature_.parameters;
        for (size_t i = 0; i < parameters.size(); ++i)
            if (parameters[i].name.ends_with(property.name)) return i;
        if (place >= parameters.size()) Fail(property.place, "it has no parameter for " + property.name);
        return place;
    }

    std::string Step(const GivenConstant& property, size_t place) const {
        Values(property, 0, Literal::Kind::Name, "no value");
        const size_t argument = ArgumentFor(property, place);
        const Parameter& parameter = signature_.parameters[argument];
        const std::string name =
            (parameter.direction == Parameter::Direction::In ? "put_" : "get_") + property.name;

        const std::vector<Signature> members = module_.Signatures(interface_);
        const auto found = std::ranges::find(members, name, &Signature::name);
        if (found == members.end()) Fail(property.place, "the interface has no " + name);
        if (found->parameters.size() != 1 ||
            RecordType(module_, found->parameters[0].type) != RecordType(module_, parameter.type))
            Fail(property.place, name + " does not take the parameter " + parameter.name);
        return "{" + std::to_string(found - members.begin()) + ", " + std::to_string(argument) + "}";
    }

    std::string IndexedName(const GivenConstant& entry) const {
        const Texts indexes =
            Values(entry, signature_.parameters.size() - 1, Literal::Kind::Number, "a number for each index");
        return "{" + Quoted(entry.name) + ", {" + Joined(indexes) + "}}";
    }

    const Resolved& module_;
    const Interface& interface_;
    const Signature& signature_;
    const Accessor& accessor_;
    const std::vector<DeclaredConstant>& declared_;
};

}  // namespace

std::vector<ConstantRow> ResolveConstants(const Resolved& module, const Interface& interface,
                                          const Signature& signature) {
    return ConstantResolver(module, interface, signature).Run();
}

}  // namespace generator
