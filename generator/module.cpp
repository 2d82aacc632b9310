/*
 * Ties the parsed descriptions of a module together by name and refuses what does not fit. The
 * constructor of Resolved first indexes all files, then checks one interface after the other
 * against the indexes and against what the body headers declare; the first mistake is thrown.
 * Signatures turns members into the functions that they stand for, and the checks work on those.
 * The indexes hold pointers into the module's own files, which therefore must not change
 * afterwards. Forwarding from one module to another can be checked only when all of them are
 * resolved, in CheckForwardingOutside.
 */
#include "generator/module.h"

#include <algorithm>

namespace generator {

namespace {

const std::set<std::string> kPlainTypes{"bool", "short", "long", "double", "string", "byte"};
/// Interfaces that no description holds.
const std::set<std::string> kPlatformInterfaces{"IUnknown", "IFormattedIO488"};

// The value of a property or the object that a getter gives. It starts as an output; Signatures
// turns it into an input for the setter.
Parameter Value(const TypeName& type) {
    return {Parameter::Direction::Out, type, "val"};
}

/// Why `other` cannot do the work of a member that forwards to it; empty when it can.
std::string WrongForwarding(const Resolved& module, const Interface& other, const Signature& signature) {
    const std::vector<Signature> members = module.Signatures(other);
    // The traced name includes get_ or put_, so a getter is matched with a getter and a setter
    // with a setter.
    const auto found = std::ranges::find(members, signature.tracedName, &Signature::tracedName);
    if (found == members.end()) return other.name + " has no " + signature.tracedName;
    // The number in `passed` fills one more parameter of the other member: with two parameters
    // here and a passed number, the other needs three. Types are not compared.
    const bool fits =
        found->parameters.size() == signature.parameters.size() + !signature.accessor->passed.empty();
    return fits ? "" : other.name + "." + signature.tracedName + " has other parameters";
}

void CheckForwarding(const std::list<Resolved>& modules, const Resolved& module, const Interface& interface) {
    // The interface may stand in another module than the one that forwards, so all are searched
    // and the first that has it is taken.
    const auto owner = std::ranges::find_if(
        modules, [&](const Resolved& one) { return one.FindInterface(interface.forwards); });
    if (owner == modules.end()) throw Mistake{interface.place, "there is no interface " + interface.forwards};
    for (const Signature& signature : module.Signatures(interface)) {
        // A member with a body of its own does its work there, so it needs no partner in the other
        // interface.
        if (signature.accessor->forward.empty() || !signature.accessor->body.empty()) continue;
        const std::string reason =
            WrongForwarding(*owner, *owner->FindInterface(interface.forwards), signature);
        if (!reason.empty()) throw Mistake{signature.member->place, reason};
    }
}

}  // namespace

std::vector<mervon::Conversion> Conversions(const std::string& text) {
    std::vector<mervon::Conversion> all;
    // Each search starts at the end of the conversion before, so the result is in the order of the
    // text, and empty for a text without conversions.
    for (auto next = mervon::FindConversion(text); next; next = mervon::FindConversion(text, next->end))
        all.push_back(*next);
    return all;
}

// The accessor's own number goes before the interface's. The result refers into one of the
// arguments and lives no longer than that.
const std::string& NumberName(const Interface& interface, const Accessor& accessor) {
    return accessor.number.empty() ? interface.number : accessor.number;
}

// "item" and "place" are numbers too, but they come from an item of a collection, so no member has
// to select them.
bool IsRootNumber(const std::string& name) {
    return !name.empty() && name != "item" && name != "place";
}

bool IsOwn(const Interface& interface, const Accessor& accessor) {
    // `pushed` goes before all that follows, even before an explicit `own`.
    if (accessor.pushed) return false;
    if (accessor.own || accessor.quoted || interface.own) return true;
    // Without such a mark, both have to be there: a root number, and a command with a conversion
    // for it in its header. One case of the command with such a conversion is enough.
    return IsRootNumber(NumberName(interface, accessor)) &&
           std::ranges::any_of(accessor.command, [](const Case& command) {
               return std::ranges::any_of(Conversions(command.value.text),
                                          &mervon::Conversion::IsHeaderNumber);
           });
}

const std::string& NeedOf(const Interface& interface, const Accessor& accessor) {
    return accessor.need.empty() ? interface.need : accessor.need;
}

const EnumValue* FindValue(const Enum& enumeration, const std::string& name) {
    const auto found = std::find_if(enumeration.values.begin(), enumeration.values.end(),
                                    [&](const EnumValue& value) { return value.name == name; });
    return found == enumeration.values.end() ? nullptr : &*found;
}

// The parameter that a refusal is about. One that names no parameter, or an unknown one, falls to
// the last, which for a property is the value. Without parameters the result wraps round to the
// largest size_t, so a caller has to test for that before it uses the index, as WrongValue does.
size_t RefusedArgument(const Signature& signature, const Refusal& refusal) {
    for (size_t i = 0; i < signature.parameters.size(); ++i)
        if (signature.parameters[i].name == refusal.parameter) return i;
    return signature.parameters.size() - 1;
}

Resolved::Resolved(Module module, Declarations declared)
    : module_(std::move(module)), declared_(std::move(declared)) {
    // All names have to be known before the first check, since an interface may refer to one in a
    // later file.
    Index();
    for (const File& file : module_.files) {
        for (const ItemClass& itemClass : file.itemClasses)
            for (const std::string& interface : itemClass.interfaces)
                if (!FindInterface(interface))
                    throw Mistake{itemClass.place, "there is no interface " + interface};
        for (const Interface& interface : file.interfaces) Check(interface);
    }
}

// Fills the lookup tables. For enums, classes and interfaces, emplace leaves an existing entry
// alone and says so, which is how a second description of the same name is found.
void Resolved::Index() {
    for (const File& file : module_.files) {
        for (const Enum& enumeration : file.enums)
            if (!enums_.emplace(enumeration.name, &enumeration).second)
                throw Mistake{enumeration.place, enumeration.name + " is described twice"};
        for (const ItemClass& itemClass : file.itemClasses) {
            if (!itemClasses_.emplace(itemClass.name, &itemClass).second)
                throw Mistake{itemClass.place, itemClass.name + " is described twice"};
            for (const std::string& interface : itemClass.interfaces) itemInterfaces_[interface] = &itemClass;
        }
        for (const Interface& interface : file.interfaces) {
            if (!interfaces_.emplace(interface.name, std::pair(&interface, &file)).second)
                throw Mistake{interface.place, interface.name + " is described twice"};
            if (!interface.base.empty()) bases_.insert(interface.base);
            for (const Member& member : interface.members) {
                // A number enters the list when a setter selects it, once, in the order of the
                // descriptions. NumberIndex gives its position there, so moving descriptions
                // around can change the index.
                const std::string& number = NumberName(interface, member.put);
                if (member.put.selects && !std::ranges::count(numbers_, number)) numbers_.push_back(number);
                const std::string getter = interface.name + "::get_" + member.name;
                // The first getter found for an interface stays; emplace ignores later ones.
                if (member.kind == Member::Kind::Item) itemGetters_.emplace(member.type.name, getter);
                for (const std::string& answered : member.answers) itemGetters_.emplace(answered, getter);
            }
        }
    }
}

const Enum* Resolved::FindEnum(const std::string& type) const {
    // Descriptions may use the short name: in the module MervonEdgeGSM, AveragingMode becomes
    // MervonEdgeGSMAveragingModeEnum. A name that already ends in Enum is looked up as it stands.
    const std::string name = type.ends_with("Enum") ? type : module_.name + type + "Enum";
    const auto found = enums_.find(name);
    return found == enums_.end() ? nullptr : found->second;
}

const Interface* Resolved::FindInterface(const std::string& name) const {
    const auto found = interfaces_.find(name);
    return found == interfaces_.end() ? nullptr : found->second.first;
}

// True for the platform's interfaces as well, for which FindInterface gives null; a true result
// does not mean that there is a description to read.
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

const ItemClass* Resolved::ItemClassOf(const Interface& interface) const {
    const auto found = itemInterfaces_.find(interface.name);
    return found == itemInterfaces_.end() ? nullptr : found->second;
}

const File& Resolved::FileOf(const Interface& interface) const {
    // The interface has to be one of this module's, since `at` throws for an unknown name.
    return *interfaces_.at(interface.name).second;
}

// For an unknown name the result is the size of the list, which is no valid index. WrongName
// refuses root numbers that no member selects.
size_t Resolved::NumberIndex(const std::string& name) const {
    return static_cast<size_t>(std::find(numbers_.begin(), numbers_.end(), name) - numbers_.begin());
}

// One entry for each function: a read-write property gives two, getter first, other members one.
// The entries point to the member and its accessor, so the interface has to outlive them.
std::vector<Signature> Resolved::Signatures(const Interface& interface) const {
    using Direction = Parameter::Direction;
    std::vector<Signature> signatures;
    for (const Member& member : interface.members) {
        std::vector<Parameter> parameters = member.parameters;
        const auto add = [&](const char* prefix, const Accessor& accessor, Signature::Kind kind) {
            // The setter of a readable property follows its getter in the table: with slot 20,
            // get_ has 20 and put_ has 21. A write-only property has no getter, so its setter
            // takes 20 itself.
            const int slot = member.slot + (kind == Signature::Kind::Put && member.Readable());
            const std::string& traced = member.tracedName.empty() ? member.name : member.tracedName;
            signatures.push_back(
                {prefix + member.name, parameters, &accessor, &member, kind, slot, prefix + traced});
        };
        switch (member.kind) {
            case Member::Kind::Method: add("", member.get, Signature::Kind::Method); break;
            case Member::Kind::Child:
                parameters.push_back(Value({member.target}));
                add("get_", member.get, Signature::Kind::Child);
                break;
            case Member::Kind::Count:
                parameters.push_back(Value({"long"}));
                add("get_", member.get, Signature::Kind::Count);
                break;
            case Member::Kind::Item:
                parameters.push_back({Direction::In, {"string"}, "Name"});
                parameters.push_back(Value(member.type));
                add("get_", member.get, Signature::Kind::Item);
                break;
            case Member::Kind::Name:
                parameters.push_back({Direction::In, {"long"}, "Index"});
                parameters.push_back(Value({"string"}));
                add("get_", member.get, Signature::Kind::Name);
                break;
            default:
                parameters.push_back(Value(member.type));
                if (member.Readable()) add("get_", member.get, Signature::Kind::Get);
                // `add` copies the parameters as they are when it is called, so the getter keeps
                // its output and only the setter gets an input. The order of these steps matters.
                parameters.back().direction = Direction::In;
                if (member.Writable()) add("put_", member.put, Signature::Kind::Put);
                break;
        }
    }
    return signatures;
}

// How many conversions of a command the parameter fills. An enum whose keyword consists of several
// words fills one with each word: two spaces in the keyword make three places. Only the first
// keyword of the first value is counted, so the others have to have as many words.
size_t Resolved::PlacesOf(const Parameter& parameter) const {
    const Enum* enumeration = FindEnum(parameter.type.name);
    if (!enumeration || enumeration->values.empty() || enumeration->values[0].keywords.empty()) return 1;
    const std::string& keyword = enumeration->values[0].keywords[0].value.text;
    return 1 + static_cast<size_t>(std::count(keyword.begin(), keyword.end(), ' '));
}

size_t Resolved::PlacesOf(const Signature& signature) const {
    size_t places = 0;
    // Outputs and timeouts are not part of the command's text, so they fill no place.
    for (const Parameter& parameter : signature.parameters)
        if (parameter.direction == Parameter::Direction::In && !parameter.timeout)
            places += PlacesOf(parameter);
    return places;
}

// Whether a complete command has a conversion for the item besides those for the arguments. With
// one double as input, a command with two conversions names the item, and one with a single
// conversion does not. A member that has a number is ruled out.
bool Resolved::NamesItem(const Interface& interface, const Signature& signature) const {
    const Accessor& accessor = *signature.accessor;
    return IsOnItem(interface) && accessor.wholeCommand && NumberName(interface, accessor).empty() &&
           std::any_of(accessor.command.begin(), accessor.command.end(), [&](const Case& command) {
               return Conversions(command.value.text).size() == PlacesOf(signature) + 1;
           });
}

void Resolved::Check(const Interface& interface) const {
    if (!interface.base.empty() && interface.base != "IUnknown" && !FindInterface(interface.base))
        throw Mistake{interface.place, "there is no interface " + interface.base};
    const std::vector<Signature> signatures = Signatures(interface);
    CheckSlots(signatures);
    std::set<std::string> names;
    for (const Signature& signature : signatures) {
        // Names carry their prefix, so the getter and the setter of one property do not clash.
        if (!names.insert(signature.name).second)
            throw Mistake{signature.member->place, signature.name + " is described twice"};
        // WrongName comes first, and for an outside module it is the only one that runs.
        for (const auto wrong :
             {&Resolved::WrongName, &Resolved::WrongWork, &Resolved::WrongValue, &Resolved::WrongCommand}) {
            if (const std::string reason = (this->*wrong)(interface, signature); !reason.empty())
                throw Mistake{signature.member->place, interface.name + "." + signature.name + ": " + reason};
            if (IsOutside()) break;  // what its members do is no matter of ours
        }
    }
}

void Resolved::CheckSlots(const std::vector<Signature>& signatures) const {
    // Slots have to rise in the order of the description, but may leave gaps: after 21 the next
    // may be 22 or 30, not 21 again. Inside the module's own interfaces any slot but 0 is refused.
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

std::string Resolved::WrongName(const Interface& interface, const Signature& signature) const {
    for (const Parameter& parameter : signature.parameters)
        if (!kPlainTypes.count(parameter.type.name) && !FindEnum(parameter.type.name) &&
            !IsInterface(parameter.type.name))
            return "there is no type " + parameter.type.name;
    for (const std::string& answered : signature.member->answers)
        if (!FindInterface(answered)) return "there is no interface " + answered;

    const std::string& number = NumberName(interface, *signature.accessor);
    // The selecting member may belong to another interface or file of the module, as the list was
    // filled from all of them.
    if (IsRootNumber(number) && !std::ranges::count(numbers_, number))
        return "no member selects the number " + number;
    if (!IsRootNumber(number) && !number.empty() && !IsOnItem(interface))
        return "it is numbered by an item, but no class has its interface";
    return "";
}

std::string Resolved::WrongWork(const Interface& interface, const Signature& signature) const {
    const Member& member = *signature.member;
    const Accessor& accessor = *signature.accessor;
    // Relies on the order of Member::Kind, where Count, Item and Name come last; these are the
    // kinds whose target is an item class.
    if (member.kind >= Member::Kind::Count && !FindItemClass(member.target))
        return "there is no class " + member.target;
    for (const std::string& function : {accessor.body, NeedOf(interface, accessor)})
        if (!function.empty() && !declared_.bodies.count(function)) return "there is no body " + function;
    if (!accessor.driverOperation.empty() && !declared_.operations.count(accessor.driverOperation))
        return "the driver has no operation " + accessor.driverOperation;
    // The other interface's member does the work, so the result stands without a look for a
    // command or a body.
    if (ForwardsInside(interface, accessor))
        return WrongForwarding(*this, *FindInterface(interface.forwards), signature);
    const bool hasWork = !accessor.command.empty() || !accessor.body.empty() ||
                         !accessor.driverOperation.empty() || !accessor.forward.empty();
    // Children, counts, items and names need no command; the kinds up to Method do.
    return hasWork || member.kind > Member::Kind::Method ? "" : "it has neither a command nor a body";
}

std::string Resolved::WrongValue(const Interface&, const Signature& signature) const {
    const Accessor& accessor = *signature.accessor;
    // Wraps round when there are no parameters; the loop at the end tests for that before it uses
    // an index.
    const size_t last = signature.parameters.size() - 1;
    std::vector<std::pair<size_t, std::string>> named;  // enum values, each with the argument that it is of
    for (const Refusal& refusal : accessor.refusals)
        named.emplace_back(RefusedArgument(signature, refusal), refusal.value);
    for (const OwnKeyword& keyword : accessor.keywords) named.emplace_back(last, keyword.value);
    // true and false are names to the parser, but belong to bool and not to an enum.
    for (const auto& [families, value] : accessor.simulated)
        if (value.kind == Literal::Kind::Name && value.text != "true" && value.text != "false")
            named.emplace_back(last, value.text);

    for (const auto& [argument, name] : named) {
        const Enum* enumeration =
            signature.parameters.empty() ? nullptr : FindEnum(signature.parameters[argument].type.name);
        if (!enumeration || !FindValue(*enumeration, name)) return "its type has no value " + name;
    }
    return "";
}

std::string Resolved::WrongCommand(const Interface& interface, const Signature& signature) const {
    const Accessor& accessor = *signature.accessor;
    const bool asksTruth = signature.kind == Signature::Kind::Get && signature.member->type.name == "bool";
    // With a body or a `read` of its own, the getter has something that decides what counts as
    // true.
    if (asksTruth && IsOwn(interface, accessor) && accessor.body.empty() && accessor.reading.empty())
        return "it sends its text itself, so `read` has to say which replies are true";
    if (!accessor.wholeCommand) return "";
    const bool numbered = !NumberName(interface, accessor).empty();
    for (const Case& command : accessor.command) {
        // Counts the conversions that arguments have to fill. Where the member has a number, that
        // fills the ones in the header: a header number and two more conversions need two places,
        // which one enum with keywords of two words provides.
        size_t needed = 0;
        for (const mervon::Conversion& conversion : Conversions(command.value.text))
            needed += !numbered || !conversion.IsHeaderNumber();
        // The item fills one conversion more when NamesItem holds. Fewer conversions than places
        // are no mistake here.
        if (needed > PlacesOf(signature) + NamesItem(interface, signature))
            return "its command has more conversions than it has arguments";
    }
    return "";
}

// Takes all modules at once, because an interface may forward to one that another module
// describes; the search covers the interface's own module too.
void CheckForwardingOutside(const std::list<Resolved>& modules) {
    for (const Resolved& module : modules)
        for (const File& file : module.Get().files)
            for (const Interface& interface : file.interfaces)
                if (!interface.forwards.empty()) CheckForwarding(modules, module, interface);
}

}  // namespace generator
