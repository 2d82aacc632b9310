#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "framework/io_manager.h"
#include "framework/member.h"
#include "framework/node.h"
#include "framework/road.h"
#include "framework/root.h"

namespace mervon {

/// What a member's body works with: the object called, the client's arguments, and what the description says.
///
///     HRESULT SearchMarker(Call& call) {
///         if (call.Simulating()) return S_OK;
///         ...
///         return call.Send(call.Text(0));
///     }
class Call {
public:
    Call(CObjectModelNode& node, const MemberRecord& member, const Argument* arguments)
        : node(node), member(member), arguments_(arguments) {}

    CObjectModelNode& node;
    const MemberRecord& member;

    // ---- Arguments, by position. An enum is an int32_t.
    template <class T>
    T In(size_t i) const;
    template <class T>
    T& Out(size_t i) const {
        return *static_cast<T*>(arguments_[i].out);
    }
    const Argument& Raw(size_t i) const { return arguments_[i]; }

    CObjectModelRootNodeBase& Root() const { return *node.Root(); }
    CDriverIOManager& IO() const { return node.IO(); }
    CErrorManager& Errors() const { return node.Errors(); }
    bool Simulating() const { return node.GetSimulate(); }
    Families Family() const { return node.CurrentFamily(); }

    // ---- The description's constants for the connected family; "" and 0 when it names none
    std::string_view Text(size_t constant) const;
    double Number(size_t constant) const;
    bool HasConstant(size_t constant) const;

    /// The member's command with every value filled in; empty when it has none for this family.
    const std::string& Command() const { return command_; }
    /// A text of the description, filled in the same way: first the member's number, then the arguments in
    /// order.
    std::string Fill(std::string_view text) const;

    /// Sends a command, or asks it, with the member's own settings for status poll, time-out and device
    /// clear.
    HRESULT Send(const std::string& command) const;

    /// Calls another member of the same interface, through its whole road.
    HRESULT Invoke(std::string_view name, std::initializer_list<Argument> arguments) const;

    HRESULT InvalidValue(size_t argument) const;

private:
    friend class Road;

    const Argument* arguments_;
    std::string command_;
};

template <>
inline int32_t Call::In<int32_t>(size_t i) const {
    return arguments_[i].number;
}
template <>
inline double Call::In<double>(size_t i) const {
    return arguments_[i].real;
}
template <>
inline bool Call::In<bool>(size_t i) const {
    return arguments_[i].boolean != VARIANT_FALSE;
}
template <>
inline std::string Call::In<std::string>(size_t i) const {
    return Utf8(arguments_[i].text);
}
template <>
inline SAFEARRAY* Call::In<SAFEARRAY*>(size_t i) const {
    return arguments_[i].array;
}

}  // namespace mervon
