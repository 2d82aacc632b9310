#pragma once

#include <list>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "framework/support/conversion.h"
#include "generator/bodies.h"
#include "generator/description.h"

namespace generator {

/// A parameter as a member of the interface has it: selectors and value of a property, or a method's own.
struct Signature {
    std::string name;  ///< "get_Count"
    std::vector<Parameter> parameters;
    const Accessor* accessor;
    const Member* member;
    enum class Kind { Get, Put, Method, Child, Count, Item, Name } kind;
    int slot;                ///< of an outside interface
    std::string tracedName;  ///< "get_Count" in traces and messages
};

/// All descriptions of a deliverable with their names resolved. Construction reports every kind of mistake
/// that a description can hold, so that generated code always compiles.
class Resolved {
public:
    Resolved(Module module, Declarations declared);
    Resolved(const Resolved&) = delete;

    const Module& Get() const { return module_; }
    const std::string& Name() const { return module_.name; }
    bool IsOutside() const { return module_.outside; }

    /// Null for the types that the language knows itself, and for interfaces.
    const Enum* FindEnum(const std::string& type) const;
    const Interface* FindInterface(const std::string& name) const;
    /// Also of those that the platform defines.
    bool IsInterface(const std::string& type) const;
    const ItemClass* FindItemClass(const std::string& name) const;
    /// What gives the objects with this interface by their names: "IMervonSATraces::get_Item". Empty for the
    /// interfaces of the driver itself.
    std::string ItemGetterOf(const Interface& interface) const;
    /// Null for an interface of the root.
    const ItemClass* ItemClassOf(const Interface& interface) const;
    const DeclaredBody& BodyOf(const Accessor& accessor) const { return declared_.bodies.at(accessor.body); }
    const File& FileOf(const Interface& interface) const;

    /// The members in the order of the interface's table, each accessor on its own.
    std::vector<Signature> Signatures(const Interface& interface) const;
    /// Whether the command begins with the name of the item that is called: it has one conversion more than
    /// there are arguments.
    bool NamesItem(const Interface& interface, const Signature& signature) const;
    /// Whether another interface of the same object does the work, not an outside one.
    bool ForwardsInside(const Interface& interface, const Accessor& accessor) const {
        return !accessor.forward.empty() && FindInterface(interface.forwards);
    }

    /// The names of the root's numbers; a member's number is its place here.
    const std::vector<std::string>& Numbers() const { return numbers_; }
    size_t NumberIndex(const std::string& name) const;

    bool IsOnItem(const Interface& interface) const { return ItemClassOf(interface) != nullptr; }
    /// An interface that another one of the same object extends is answered by that one.
    bool IsExtended(const Interface& interface) const { return bases_.count(interface.name) > 0; }

private:
    void Index();
    /// How many conversions of a command the argument fills: a keyword of two pieces fills two.
    size_t PlacesOf(const Parameter& parameter) const;
    size_t PlacesOf(const Signature& signature) const;
    void Check(const Interface& interface) const;
    void CheckSlots(const std::vector<Signature>& signatures) const;
    // Each of these gives the first thing that is wrong with a member, or nothing.
    std::string WrongName(const Interface& interface, const Signature& signature) const;
    std::string WrongWork(const Interface& interface, const Signature& signature) const;
    std::string WrongValue(const Interface& interface, const Signature& signature) const;
    std::string WrongCommand(const Interface& interface, const Signature& signature) const;

    Module module_;
    Declarations declared_;
    std::map<std::string, const Enum*> enums_;
    std::map<std::string, std::pair<const Interface*, const File*>> interfaces_;
    std::map<std::string, const ItemClass*> itemClasses_;
    std::map<std::string, std::string> itemGetters_;  ///< by the interface of the items
    std::map<std::string, const ItemClass*> itemInterfaces_;
    std::set<std::string> bases_;
    std::vector<std::string> numbers_;
};

/// Of an interface's own members: IUnknown's three come before them.
inline constexpr int kFirstSlot = 3;

std::vector<mervon::Conversion> Conversions(const std::string& text);
/// The number that a member's commands carry; empty when there is none.
const std::string& NumberName(const Interface& interface, const Accessor& accessor);
/// Whether that is one which the root keeps, and not the item's own.
bool IsRootNumber(const std::string& name);
/// Whether the member sends its text itself.
bool IsOwn(const Interface& interface, const Accessor& accessor);
/// Null when the enum has no such value.
const EnumValue* FindValue(const Enum& enumeration, const std::string& name);
/// The function that has to succeed before the member does its work; empty when there is none.
const std::string& NeedOf(const Interface& interface, const Accessor& accessor);
/// The argument that a refusal is about: the one named in its message, or else the value.
size_t RefusedArgument(const Signature& signature, const Refusal& refusal);

/// Only all modules together tell whether an outside one has the members that others forward to.
void CheckForwardingOutside(const std::list<Resolved>& modules);

}  // namespace generator
