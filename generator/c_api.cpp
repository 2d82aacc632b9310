#include "generator/c_api.h"

#include <algorithm>

namespace generator {

namespace {

using Direction = Parameter::Direction;

std::string OwnerName(const Resolved& module) {
    return module.Name() == "Mervon" ? "kHost" : "k" + ShortName(module);
}

/// What a type is in C: "Int32" of ViInt32. Empty for what C has no type for.
std::string CType(const Resolved& module, const TypeName& type) {
    if (type.name == "double") return "Real64";
    if (type.name == "bool") return "Boolean";
    if (type.name == "byte" && type.array) return "Char";
    if (type.name == "string") return type.array ? "" : "String";
    return type.name == "long" || type.name == "short" || module.FindEnum(type.name) ? "Int32" : "";
}

class FunctionMaker {
public:
    FunctionMaker(const Resolved& module, const Interface& interface)
        : module_(module), interface_(interface) {}

    CFunction Make(const Signature& signature) {
        const std::string name = NameOf(signature);
        function_ = {name, "ViSession Vi", "", signature};
        const bool named = signature.kind == Signature::Kind::Name;
        const std::string itemGetter = module_.ItemGetterOf(interface_);
        if (!itemGetter.empty()) function_.parameters += ", ViConstString Selector";
        for (const Parameter& parameter : signature.parameters) Add(parameter);

        const std::string member = "&" + interface_.name + "::" + signature.name;
        if (signature.accessor->once)
            function_.call = "CallOnce(Vi, " + member;
        else if (signature.accessor->clearFirst || (module_.IsOutside() && signature.name == "Abort"))
            function_.call = "CallAbort(Vi, " + OwnerName(module_) + ", " + member;
        else if (named)
            function_.call = "GetItemName(Vi, " + OwnerName(module_) + ", " + member;
        else if (!itemGetter.empty())
            function_.call =
                "CallItem<&" + itemGetter + ">(Vi, " + OwnerName(module_) + ", Selector, " + member;
        else
            function_.call = "Call(Vi, " + OwnerName(module_) + ", " + member;
        function_.call += arguments_ + ")";
        return function_;
    }

private:
    /// A rule gives most names: "Mvr_EdgeGSM_", the interface without its prefix, and the member.
    std::string NameOf(const Signature& signature) const {
        const std::string& given = signature.accessor->cName;
        if (!given.empty()) return "Mvr_" + given;
        const std::string& module = module_.Name();
        std::string name = "Mvr_" + (ShortName(module_).empty() ? "" : ShortName(module_) + "_");
        if (signature.kind == Signature::Kind::Name)
            return name + "Get" + signature.member->target.substr(module.size()) + "Name";
        name += interface_.cName.empty() ? interface_.name.substr(1 + module.size()) : interface_.cName;
        if (signature.kind == Signature::Kind::Get) name += "Get";
        if (signature.kind == Signature::Kind::Put) name += "Set";
        return name + signature.member->name;
    }

    void Add(const Parameter& parameter) {
        const std::string type = CType(module_, parameter.type);
        if (type.empty())
            throw Mistake{function_.signature.member->place,
                          function_.name + ": C has no type for " + parameter.type.name +
                              "; write `c none` when there is no C function"};
        const std::string name = parameter.name == "val" ? "Val" : parameter.name;
        if (parameter.type.array)
            AddArray(type, name, parameter.direction);
        else if (type == "String")
            AddText(name, parameter.direction);
        else if (parameter.direction == Direction::In)
            AddOne("Vi" + type + " " + name, name);
        else
            AddOne("Vi" + type + "* " + name,
                   (parameter.direction == Direction::Out ? "Out(" : "InOut(") + name + ")");
    }

    void AddOne(const std::string& parameter, const std::string& argument) {
        function_.parameters += ", " + parameter;
        arguments_ += ", " + argument;
    }

    void AddText(const std::string& name, Direction direction) {
        if (direction == Direction::In) return AddOne("ViConstString " + name, "InText(" + name + ")");
        function_.parameters += ", ViInt32 " + name + "BufferSize";
        function_.parameters += ", ViChar " + name + "[]";
        const std::string both = name + "BufferSize, " + name;
        arguments_ += function_.signature.accessor->once ? ", " + both : ", OutText(" + both + ")";
    }

    void AddArray(const std::string& type, const std::string& name, Direction direction) {
        const std::string both = name + "ArraySize, " + name;
        function_.parameters += ", ViInt32 " + name + "ArraySize";
        if (direction == Direction::In)
            return AddOne("const Vi" + type + " " + name + "[]", "InArray(" + both + ")");
        function_.parameters += ", Vi" + type + " " + name + "[]";
        AddOne(
            "ViInt32* " + name + "ActualSize",
            (direction == Direction::Out ? "OutArray(" : "InOutArray(") + both + ", " + name + "ActualSize)");
    }

    const Resolved& module_;
    const Interface& interface_;
    CFunction function_;
    std::string arguments_;
};

/// Plain properties are attributes; interfaces that IVI defines have C names of their own.
bool HasFunction(const Resolved& module, const Interface& interface, const Signature& signature) {
    using Kind = Signature::Kind;
    const std::string& given = signature.accessor->cName;
    if (!given.empty()) return given != "none";
    if (!interface.name.starts_with("I" + module.Name())) return false;
    const bool property = signature.kind == Kind::Get || signature.kind == Kind::Put;
    return signature.kind == Kind::Method || signature.kind == Kind::Name ||
           (property && !signature.member->parameters.empty());
}

CAttribute MakeAttribute(const Resolved& module, const Interface& interface, const Member& member) {
    const bool count = member.kind == Member::Kind::Count;
    const std::string type = count ? "Int32" : CType(module, member.type);
    if (type.empty() || member.type.array || !member.parameters.empty())
        throw Mistake{member.place, interface.name + "." + member.name + " cannot be an attribute"};
    const std::string name = "&" + interface.name + "::";
    std::string property = type + "<" +
                           (count || member.Readable() ? name + "get_" + member.name : "nullptr") +
                           (member.Writable() ? ", " + name + "put_" + member.name : "") + ">";
    if (const std::string itemGetter = module.ItemGetterOf(interface); !itemGetter.empty())
        property = "OfItem<&" + itemGetter + ", " + interface.name + ">(" + property + ")";
    const std::string access = count                    ? ", Access::Count"
                               : member.get.sessionless ? ", Access::Sessionless"
                                                        : "";
    return {static_cast<uint32_t>(std::stoul(member.attributeId)), type,
            "{" + member.attributeId + ", " + OwnerName(module) + ", " + property + access + "}", &member};
}

template <class Key>
void CheckNew(std::map<Key, Place>& known, const Key& key, const Place& place, const std::string& what) {
    const auto [first, isNew] = known.emplace(key, place);
    if (!isNew)
        throw Mistake{place,
                      what + " is taken by " + first->second.file + ":" + std::to_string(first->second.line)};
}

}  // namespace

std::string ShortName(const Resolved& module) {
    return module.Name().substr(std::string("Mervon").size());
}

CModule MakeCModule(const Resolved& module) {
    CModule made{&module, {}};
    for (const File& file : module.Get().files)
        for (const Interface& interface : file.interfaces) {
            CInterface one{&interface, {}, {}};
            for (const Signature& signature : module.Signatures(interface))
                if (HasFunction(module, interface, signature))
                    one.functions.push_back(FunctionMaker(module, interface).Make(signature));
            for (const Member& member : interface.members)
                if (!member.attributeId.empty())
                    one.attributes.push_back(MakeAttribute(module, interface, member));
            if (!one.functions.empty() || !one.attributes.empty()) made.interfaces.push_back(std::move(one));
        }
    return made;
}

void CheckUnique(const std::vector<CModule>& modules) {
    std::map<uint32_t, Place> ids;
    std::map<std::string, Place> names;
    for (const CModule& module : modules)
        for (const CInterface& interface : module.interfaces) {
            for (const CAttribute& attribute : interface.attributes) {
                const Member& member = *attribute.member;
                CheckNew(ids, attribute.id, member.place, "attribute " + member.attributeId);
                if (!member.attributeName.empty())
                    CheckNew(names, "MVR_ATTR_" + member.attributeName, member.place, member.attributeName);
            }
            for (const CFunction& function : interface.functions)
                CheckNew(names, function.name, function.signature.member->place, function.name);
        }
}

}  // namespace generator
