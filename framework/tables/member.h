#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "framework/tables/messages.h"
#include "framework/tables/models.h"
#include "mervon/com.h"

namespace mervon {

class Call;

/// What the body of a member is: the part of its work that is not data.
using Body = HRESULT (*)(Call& call);

enum class Type : uint8_t {
    Bool,
    Short,
    Long,
    Enum,
    Double,
    String,
    Interface,
    BoolArray,
    ByteArray,
    LongArray,
    EnumArray,
    DoubleArray,
    StringArray,
};

enum class Direction : uint8_t { In, Out, InOut };

struct Parameter {
    std::string_view name;
    Type type;
    Direction direction;
    const CEnumCommandTable* enumeration = nullptr;
    double preset = 0;     ///< of an out value before the body runs; a boolean is always VARIANT_TRUE then
    bool timeout = false;  ///< how long the call may wait, in milliseconds; never part of a command
};

/// One argument of a member as the client gave it: a value, or a pointer to the client's variable. Arrays
/// always come as the latter.
union Argument {
    int32_t number;
    double real;
    VARIANT_BOOL boolean;
    BSTR text;
    void* out;

    Argument(int32_t value) : number(value) {}
    Argument(double value) : real(value) {}
    Argument(VARIANT_BOOL value) : boolean(value) {}
    Argument(BSTR value) : text(value) {}
    Argument(SAFEARRAY* value) = delete;
    template <class T>
    Argument(T* value) : out(value) {}
};

/// A text or a number that a member answers with.
struct Constant {
    std::string_view text;
    double number = 0;
};

enum class Kind : uint8_t { Get, Put, Method, Child, Count, Item, Name };

/// How a reply becomes a value.
enum class Reading : uint8_t {
    Strict,    ///< of a boolean: "1" or "0", anything else is an unexpected response
    NonZero,   ///< of a boolean: any number but 0 is true
    One,       ///< of a boolean: exactly 1 is true
    Number,    ///< of an enum: the value whose keyword is the same number
    Unquoted,  ///< of a text: without the quotes in it
};

/// A value that a member refuses before anything is sent, with what the message says of it.
struct RefusedValue {
    size_t argument;
    int32_t value;
    Families families;
    Message message;
    std::string_view constant;
    std::string_view parameter;
    std::string_view method;
};

/// Where the first conversion of a command text takes its value from when the arguments do not give it.
enum class NumberSource : uint8_t {
    None,
    Root,   ///< a number that the root keeps, such as an active marker
    Item,   ///< the number that the instrument knows the item by
    Place,  ///< the item's place, counted from 0
    Name,   ///< the item's name
};

struct InterfaceRecord;

/// Everything that distinguishes one member from the next. Records are constant and made by the generator.
struct MemberRecord {
    const InterfaceRecord* interface;
    std::string_view name;
    Kind kind;
    std::span<const Parameter> parameters = {};
    CSupportedModelValidator validator = {};
    CModelBasedMap<std::string_view> command = {};  ///< with a conversion for every value that goes into it
    Body body;

    Body need = nullptr;                        ///< has to succeed before the body runs
    const InterfaceRecord* forwards = nullptr;  ///< whose member of the same name does the work
    bool needsConnection = true;     ///< tests the connection and makes the personality the active one
    std::string_view cacheKey = {};  ///< not empty: simulation answers from the cache
    CModelBasedMap<Constant> simulated = {};
    bool ownCommand = false;          ///< the body sends the text itself; the trace shows it so
    bool refusesUnknownEnum = false;  ///< an enum value without a keyword is invalid, not an empty keyword
    bool polls = true;                ///< asks the instrument's status after the transfer
    bool clearsFirst = false;         ///< a device clear goes before the command
    bool closes = false;              ///< ends the session, and with it the calls that keep it waiting
    int32_t timeout = -2;             ///< -2 keeps the session's
    int32_t timeoutBelow = 0;         ///< not 0: `timeout` holds only where the session's is below this
    Reading reading = Reading::Strict;
    NumberSource numberSource = NumberSource::None;
    uint8_t number = 0;                             ///< which of the root's numbers
    const struct ItemClassRecord* items = nullptr;  ///< of the collection that the member belongs to
    const InterfaceRecord* child = nullptr;
    std::span<const RefusedValue> refused = {};
    std::span<const CEnumCommand> keywords = {};  ///< of the value, before those of its enum
};

struct InterfaceRecord {
    std::string_view name;
    const GUID& iid;
    const InterfaceRecord* base;
    std::span<const MemberRecord> members;

    /// Null when it has none of this name.
    const MemberRecord* Find(std::string_view memberName) const {
        for (const MemberRecord& member : members)
            if (member.name == memberName) return &member;
        return nullptr;
    }
    /// Whether this is the interface, or one that it extends.
    bool Answers(const GUID& wanted) const { return iid == wanted || (base && base->Answers(wanted)); }
};

class CObjectModelNode;

/// Makes the object that answers one interface of a node, in storage that the node keeps.
using FacetMaker = IUnknown* (*)(void* storage, CObjectModelNode& node);

struct FacetEntry {
    const InterfaceRecord* interface;
    FacetMaker make;
};

/// The names of a repeated capability, in order, each with the number that the instrument knows it by.
struct ItemName {
    std::string_view name;
    int32_t number;
};

struct ItemClassRecord {
    std::string_view name;  ///< "MervonEdgeGSMEdgeEVMTrace"
    std::span<const FacetEntry* const> facets;
    std::span<const ItemName> names;
    std::span<const GUID> categories = {};  ///< component categories that the class is registered under
};

}  // namespace mervon
