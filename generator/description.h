#pragma once

#include <cctype>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "mervon/guid.h"

// The interface descriptions in memory, as the parser reads them. README.md in this folder explains the
// language.

namespace generator {

struct Place {
    std::string file;
    int line = 0;
};

/// A mistake in a description: where, and what is wrong.
struct Mistake {
    Place place;
    std::string reason;
};

inline const std::vector<std::string> kFamilies{"TRB", "GLD", "HVK", "JWN", "ZCU"};

/// A text, a number, or the name of an enum value.
struct Literal {
    enum class Kind { Text, Number, Name } kind = Kind::Text;
    std::string text;
};

/// What holds for some instrument families; without families, for the others.
struct Case {
    std::vector<std::string> families;
    Literal value;
};
using Cases = std::vector<Case>;

struct TypeName {
    std::string name;  ///< "double", "AveragingMode", "IUnknown"
    bool array = false;
};

struct Parameter {
    enum class Direction { In, Out, InOut } direction = Direction::In;
    TypeName type;
    std::string name;
    bool timeout = false;  ///< how long the call may wait, in milliseconds; never part of a command
};

struct Refusal {
    bool invalid = false;  ///< reported as an invalid value, not as one that is not supported
    std::string value;
    std::vector<std::string> families;
    std::string parameter, method;
    std::string constant;  ///< what the message calls the value, when that is not its constant
};

/// An instrument keyword that holds for one member alone.
struct OwnKeyword {
    std::string value;
    Cases keywords;
};

/// What a description gives a body: `most 6`, `except RawIQ Results on TRB`, `ordered`.
struct GivenConstant {
    Place place;
    std::string name;
    std::vector<Literal> values;
    std::vector<std::string> families;

    /// Constants have names in lower case; what begins with a capital is an entry of the body's list.
    bool IsEntry() const { return std::isupper(static_cast<unsigned char>(name.front())); }
};

/// What a description says of one getter, one setter or one method.
struct Accessor {
    Cases command;
    bool wholeCommand = false;  ///< the text is complete; a property's "?" or value is not added
    std::string firstArgument;  ///< a fixed one, ahead of the value
    std::optional<std::vector<std::string>> families;
    Cases simulated;
    std::string reading;
    std::string need;  ///< the function that has to succeed before the member does its work
    std::string body, driverOperation;
    std::string forward;  ///< the member of another interface that does the work
    std::string passed;   ///< a number that it gets ahead of the arguments
    std::vector<GivenConstant> constants;
    std::vector<Refusal> refusals;
    std::vector<OwnKeyword> keywords;
    std::string cName;  ///< of the C function, without its prefix; "none" when there is none
    std::string timeout, timeoutBelow;
    std::string number;  ///< in place of the interface's
    std::optional<bool> connected;
    bool own = false, pushed = false, checked = false, quoted = false, noPoll = false, clearFirst = false,
         noSimulation = false, selects = false, once = false, sessionless = false, optional = false,
         closes = false;
};

struct Member {
    enum class Kind { ReadWrite, ReadOnly, WriteOnly, Method, Child, Count, Item, Name } kind = Kind::Method;
    Place place;
    int slot = 0;  ///< place in the table of an outside interface, the getter's for a property
    std::string help;
    std::string name;
    std::string tracedName;  ///< in traces and messages, where that is another
    TypeName type;
    std::vector<Parameter> parameters;  ///< of a method, or the selectors of a property
    std::string target;                 ///< the child's interface, or the item class of a collection
    std::vector<std::string> answers;   ///< the interfaces of the object that the member gives by its name
    Accessor get;                       ///< also a method's
    Accessor put;
    std::string attributeId, attributeName;
    std::string preset;  ///< what the getter's value holds before the instrument answers

    bool IsProperty() const { return kind <= Kind::WriteOnly; }
    bool Readable() const { return kind == Kind::ReadWrite || kind == Kind::ReadOnly; }
    bool Writable() const { return kind == Kind::ReadWrite || kind == Kind::WriteOnly; }
};

struct EnumValue {
    Place place;
    std::string help;
    std::string name;
    int32_t number = 0;
    Cases keywords;
    std::vector<std::string> families;
    std::string cName;  ///< of its C constant, without the prefix; empty where the rule gives it
};

struct Enum {
    Place place;
    std::string help;
    std::string name;  ///< in full: "MervonEdgeGSMAveragingModeEnum"
    std::vector<EnumValue> values;
};

struct Interface {
    Place place;
    std::string help;
    std::string name, base;
    std::vector<std::string> families;
    bool childrenToo = false;  ///< the families hold for child getters as for other members
    std::string number;        ///< the root's number that its commands carry, or "item"
    bool own = false, checked = false, noPoll = false;
    bool byDriver = false;  ///< members are operations of the driver, each by the member's name
    std::string forwards;   ///< the interface whose members of the same names do the work
    std::string need;       ///< of every member that has none of its own
    std::string cName;      ///< what its C functions have in place of its name
    std::vector<Member> members;
};

struct ItemName {
    std::string name;
    std::string number;
};

/// A repeated capability: the class of its items, their interfaces and their names.
struct ItemClass {
    Place place;
    std::string name;
    std::vector<std::string> interfaces;
    std::vector<GUID> categories;  ///< component categories that the class is registered under
    std::vector<ItemName> names;
};

/// One description file.
struct File {
    std::string stem;  ///< "edge_evm"
    std::vector<Enum> enums;
    std::vector<Interface> interfaces;
    std::vector<ItemClass> itemClasses;
};

/// All descriptions of one deliverable.
struct Module {
    std::string name;  ///< "MervonEdgeGSM"
    bool outside;      ///< others write it: there is nothing to generate but its interfaces
    std::vector<File> files;
};

/// All files of a module; a form that stands in one of them holds for the others too.
std::vector<File> ParseFiles(const std::vector<std::string>& paths, const std::string& module);

}  // namespace generator
