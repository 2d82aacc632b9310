#include "generator/module.h"

#include <algorithm>

namespace generator {

namespace {

const std::set<std::string> kPlainTypes{"bool", "short", "long", "double", "string", "byte"};
/// Interfaces that no description holds.
const std::set<std::string> kPlatformInterfaces{"IUnknown", "IFormattedIO488"};

Parameter Value(const Member& member, Parameter::Direction direction) {
    return {direction, member.type, "val"};
}

}  // namespace

std::vector<size_t> Conversions(const std::string& text) {
    std::vector<size_t> places;
    for (size_t at = text.find('%'); at != std::string::npos; at = text.find('%', at + 1))
        places.push_back(at);
    return places;
}

bool IsNumberConversion(const std::string& text, size_t at) {
    return at > 0 && text[at - 1] != ' ' && text[at - 1] != ',' && text.compare(at, 2, "%d") == 0;
}

const std::string& NumberName(const Interface& interface, const Accessor& accessor) {
    return accessor.number.empty() ? interface.number : accessor.number;
}

const std::string& NeedOf(const Interface& interface, const Accessor& accessor) {
    return accessor.need.empty() ? interface.need : accessor.need;
}

const EnumValue* FindValue(const Enum& enumeration, const std::string& name) {
    const auto found = std::find_if(enumeration.values.begin(), enumeration.values.end(),
                                    [&](const EnumValue& value) { return value.name == name; });
    return found == enumeration.values.end() ? nullptr : &*found;
}

size_t RefusedArgument(const Signature& signature, const Refusal& refusal) {
    for (size_t i = 0; i < signature.parameters.size(); ++i)
        if (signature.parameters[i].name == refusal.parameter) return i;
    return signature.parameters.size() - 1;
}

Resolved::Resolved(Module module, const std::set<std::string>& bodies) : module_(std::move(module)) {
    Index();
    for (const File& file : module_.files)
        for (const Interface& interface : file.interfaces) Check(interface, bodies);
}

void Resolved::Index() {
    for (const File& file : module_.files) {
        for (const Enum& enumeration : file.enums)
            if (!enums_.emplace(enumeration.name, &enumeration).second)
                throw Mistake{enumeration.place, enumeration.name + " is described twice"};
        for (const ItemClass& itemClass : file.itemClasses) {
            if (!itemClasses_.emplace(itemClass.name, &itemClass).second)
                throw Mistake{itemClass.place, itemClass.name + " is described twice"};
            itemInterfaces_.insert(itemClass.interfaces.begin(), itemClass.interfaces.end());
        }
        for (const Interface& interface : file.interfaces) {
            if (!interfaces_.emplace(interface.name, std::pair(&interface, &file)).second)
                throw Mistake{interface.place, interface.name + " is described twice"};
            if (!interface.base.empty()) bases_.insert(interface.base);
            AddNumber(interface.number);
            for (const Member& member : interface.members) {
                AddNumber(member.get.number);
                AddNumber(member.put.number);
                const std::string getter = interface.name + "::get_" + member.name;
                if (member.kind == Member::Kind::Item) itemGetters_.emplace(member.type.name, getter);
                for (const std::string& answered : member.answers) itemGetters_.emplace(answered, getter);
            }
        }
    }
}

void Resolved::AddNumber(const std::string& name) {
    const bool ofItem = name == "item" || name == "place";
    const bool known = std::find(numbers_.begin(), numbers_.end(), name) != numbers_.end();
    if (!name.empty() && !ofItem && !known) numbers_.push_back(name);
}

const Enum* Resolved::FindEnum(const std::string& type) const {
    const std::string name = type.ends_with("Enum") ? type : module_.name + type + "Enum";
    const auto found = enums_.find(name);
    return found == enums_.end() ? nullptr : found->second;
}

const Interface* Resolved::FindInterface(const std::string& name) const {
    const auto found = interfaces_.find(name);
    return found == interfaces_.end() ? nullptr : found->second.first;
}

bool Resolved::IsInterface(const std::string& type) const {
    return FindInterface(type) || kPlatformInterfaces.count(type);
}

const ItemClass* Resolved::FindItemClass(const std::string& name) const {
    const auto found = itemClasses_.find(name);
    return found == itemClasses_.end() ? nullptr : found->second;
}

std::string Resolved::ItemGetterOf(const Interface& interface) const {
    const auto found = itemGetters_.find(interface.name);
    return found == itemGetters_.end() ? "" : found->second;
}

const File& Resolved::FileOf(const Interface& interface) const {
    return *interfaces_.at(interface.name).second;
}

size_t Resolved::NumberIndex(const std::string& name) const {
    return static_cast<size_t>(std::find(numbers_.begin(), numbers_.end(), name) - numbers_.begin());
}

std::vector<Signature> Resolved::Signatures(const Interface& interface) const {
    using Direction = Parameter::Direction;
    std::vector<Signature> signatures;
    for (const Member& member : interface.members) {
        std::vector<Parameter> parameters = member.parameters;
        const auto add = [&](const char* prefix, const Accessor& accessor, Signature::Kind kind) {
            const int slot = member.slot + (kind == Signature::Kind::Put && member.Readable());
            const std::string& traced = member.tracedName.empty() ? member.name : member.tracedName;
            signatures.push_back(
                {prefix + member.name, parameters, &accessor, &member, kind, slot, prefix + traced});
        };
        switch (member.kind) {
            case Member::Kind::Method: add("", member.get, Signature::Kind::Method); break;
            case Member::Kind::Child:
                parameters = {{Direction::Out, {member.target, false}, "val"}};
                add("get_", member.get, Signature::Kind::Child);
                break;
            case Member::Kind::Count:
                parameters = {{Direction::Out, {"long", false}, "val"}};
                add("get_", member.get, Signature::Kind::Count);
                break;
            case Member::Kind::Item:
                parameters = {{Direction::In, {"string", false}, "Name"},
                              {Direction::Out, member.type, "val"}};
                add("get_", member.get, Signature::Kind::Item);
                break;
            case Member::Kind::Name:
                parameters = {{Direction::In, {"long", false}, "Index"},
                              {Direction::Out, {"string", false}, "val"}};
                add("get_", member.get, Signature::Kind::Name);
                break;
            default:
                parameters.push_back(Value(member, Direction::Out));
                if (member.Readable()) add("get_", member.get, Signature::Kind::Get);
                parameters.back().direction = Direction::In;
                if (member.Writable()) add("put_", member.put, Signature::Kind::Put);
                break;
        }
    }
    return signatures;
}

size_t Resolved::PlacesOf(const Parameter& parameter) const {
    const Enum* enumeration = FindEnum(parameter.type.name);
    if (!enumeration || enumeration->values.empty() || enumeration->values[0].keywords.empty()) return 1;
    const std::string& keyword = enumeration->values[0].keywords[0].value.text;
    return 1 + static_cast<size_t>(std::count(keyword.begin(), keyword.end(), ' '));
}

size_t Resolved::PlacesOf(const Signature& signature) const {
    size_t places = 0;
    for (const Parameter& parameter : signature.parameters)
        if (parameter.direction == Parameter::Direction::In && !parameter.timeout)
            places += PlacesOf(parameter);
    return places;
}

bool Resolved::NamesItem(const Interface& interface, const Signature& signature) const {
    const Accessor& accessor = *signature.accessor;
    return IsOnItem(interface) && accessor.wholeCommand && NumberName(interface, accessor).empty() &&
           std::any_of(accessor.command.begin(), accessor.command.end(), [&](const Case& command) {
               return Conversions(command.value.text).size() == PlacesOf(signature) + 1;
           });
}

void Resolved::Check(const Interface& interface, const std::set<std::string>& bodies) const {
    if (!interface.base.empty() && interface.base != "IUnknown" && !FindInterface(interface.base))
        throw Mistake{interface.place, "there is no interface " + interface.base};
    const std::vector<Signature> signatures = Signatures(interface);
    CheckSlots(signatures);
    std::set<std::string> names;
    for (const Signature& signature : signatures) {
        if (!names.insert(signature.name).second)
            throw Mistake{signature.member->place, signature.name + " is described twice"};
        CheckAccessor(interface, signature, bodies);
    }
}

void Resolved::CheckSlots(const std::vector<Signature>& signatures) const {
    int next = kFirstSlot;
    for (const Signature& signature : signatures) {
        const Member& member = *signature.member;
        if (!IsOutside() && member.slot)
            throw Mistake{member.place, "only members of outside interfaces have a slot"};
        if (IsOutside() && signature.slot < next)
            throw Mistake{member.place,
                          signature.name + " needs a slot from " + std::to_string(next) + " on"};
        next = signature.slot + 1;
    }
}

void Resolved::CheckForwarding(const Interface& interface, const Signature& signature) const {
    const auto fail = [&](const std::string& reason) { throw Mistake{signature.member->place, reason}; };
    const Interface* other = FindInterface(interface.forwards);
    const std::vector<Signature> members = Signatures(*other);
    const auto found = std::find_if(members.begin(), members.end(), [&](const Signature& member) {
        return member.tracedName == signature.tracedName;
    });
    if (found == members.end()) fail(other->name + " has no " + signature.tracedName);
    if (found->parameters.size() != signature.parameters.size())
        fail(other->name + "." + signature.tracedName + " has other parameters");
}

void Resolved::CheckAccessor(const Interface& interface, const Signature& signature,
                             const std::set<std::string>& bodies) const {
    const Member& member = *signature.member;
    const Accessor& accessor = *signature.accessor;
    const auto fail = [&](const std::string& reason) {
        throw Mistake{member.place, interface.name + "." + signature.name + ": " + reason};
    };

    for (const Parameter& parameter : signature.parameters)
        if (!kPlainTypes.count(parameter.type.name) && !FindEnum(parameter.type.name) &&
            !IsInterface(parameter.type.name))
            fail("there is no type " + parameter.type.name);
    if (IsOutside()) return;  // what its members do is no matter of ours
    const bool collection = member.kind == Member::Kind::Count || member.kind == Member::Kind::Item ||
                            member.kind == Member::Kind::Name;
    if (collection && !FindItemClass(member.target)) fail("there is no class " + member.target);
    for (const std::string& function : {accessor.body, NeedOf(interface, accessor)})
        if (!function.empty() && !bodies.count(function)) fail("there is no body " + function);
    if (ForwardsInside(interface, accessor)) CheckForwarding(interface, signature);
    if (accessor.command.empty() && accessor.body.empty() && accessor.driverOperation.empty() &&
        accessor.forward.empty() && (member.IsProperty() || member.kind == Member::Kind::Method))
        fail("it has neither a command nor a body");

    const auto checkValue = [&](size_t argument, const std::string& name) {
        const Enum* enumeration = argument < signature.parameters.size()
                                      ? FindEnum(signature.parameters[argument].type.name)
                                      : nullptr;
        if (!enumeration || !FindValue(*enumeration, name)) fail("its type has no value " + name);
    };
    for (const Refusal& refusal : accessor.refusals)
        checkValue(RefusedArgument(signature, refusal), refusal.value);
    for (const OwnKeyword& keyword : accessor.keywords)
        checkValue(signature.parameters.size() - 1, keyword.value);
    for (const Case& simulated : accessor.simulated)
        if (simulated.value.kind == Literal::Kind::Name && simulated.value.text != "true" &&
            simulated.value.text != "false")
            checkValue(signature.parameters.size() - 1, simulated.value.text);

    const size_t places = PlacesOf(signature) + NamesItem(interface, signature);
    for (const Case& command : accessor.command) {
        if (!accessor.wholeCommand) continue;
        size_t needed = 0;
        for (const size_t at : Conversions(command.value.text))
            needed += NumberName(interface, accessor).empty() || !IsNumberConversion(command.value.text, at);
        if (needed > places) fail("its command has more conversions than it has arguments");
    }
}

}  // namespace generator
