#pragma once

#include <optional>

#include "framework/road/call.h"

namespace mervon {

// The bodies that most members share. The generator gives them to members that name none of their own.

/// Sends the member's command: every setter that needs nothing more.
HRESULT WriteValue(Call& call);
/// Asks the member's command and converts the reply to the value's type. Methods that answer a question have
/// it too; they answer while simulating with what the description says.
HRESULT QueryValue(Call& call);
/// Asks for a text that the instrument keeps between quotes; what may follow it is dropped.
HRESULT QueryQuoted(Call& call);
/// Sends a method's command; does nothing while simulating.
HRESULT SendCommand(Call& call);
/// The same object under the interface that the getter stands for.
HRESULT GetChild(Call& call);

/// Leaves the work to the member of another interface of the object, which takes its whole road. A getter
/// hands on no enum value that the instrument does not have.
HRESULT CallForwarded(Call& call);

struct CallInTurnConstants {
    PropertySteps properties;
};
/// Sets or reads properties of the same interface with the method's arguments, up to the first failure.
HRESULT CallInTurn(Call& call, const CallInTurnConstants& given);

struct NotSupportedConstants {
    std::optional<std::string_view> named = {};  ///< what the message calls the member
};
/// Refuses a member that no instrument has anything for.
HRESULT NotSupported(Call& call, const NotSupportedConstants& given);

/// The three members of a repeated capability's collection.
HRESULT CountItems(Call& call);
HRESULT GetItem(Call& call);
HRESULT GetItemName(Call& call);

/// A body with its constants for the connected family.
template <auto body, const auto& constants>
HRESULT WithConstants(Call& call) {
    return body(call, *CModelBasedMap(constants).FindModelEntry(call.Family()));
}

/// Calls an operation of the driver that takes the member's own arguments.
template <auto operation>
HRESULT CallDriver(Call& call);

/// The argument as a parameter of this type takes it.
template <class T>
T ArgumentAs(const Argument& argument) {
    if constexpr (std::is_pointer_v<T> && !std::is_same_v<T, BSTR>)
        return static_cast<T>(argument.out);
    else if constexpr (std::is_same_v<T, BSTR>)
        return argument.text;
    else if constexpr (std::is_same_v<T, VARIANT_BOOL>)
        return argument.boolean;
    else if constexpr (std::is_same_v<T, double>)
        return argument.real;
    else
        return static_cast<T>(argument.number);
}

namespace bodies_detail {

template <class Driver, class... Parameters, size_t... i>
HRESULT Forward(HRESULT (Driver::*operation)(Parameters...), Call& call, std::index_sequence<i...>) {
    return (static_cast<Driver&>(call.Root()).*operation)(ArgumentAs<Parameters>(call.Raw(i))...);
}

template <class Driver, class... Parameters>
HRESULT Forward(HRESULT (Driver::*operation)(Parameters...), Call& call) {
    return Forward(operation, call, std::index_sequence_for<Parameters...>());
}

}  // namespace bodies_detail

template <auto operation>
HRESULT CallDriver(Call& call) {
    return bodies_detail::Forward(operation, call);
}

}  // namespace mervon
