#pragma once

#include <string>
#include <string_view>

#include "framework/object/io_manager.h"
#include "framework/object/node.h"
#include "framework/object/root.h"
#include "framework/road/road.h"
#include "framework/support/buffers.h"
#include "framework/support/conversion.h"
#include "framework/tables/constants.h"
#include "framework/tables/member.h"

namespace mervon {

/// Ends a call from anywhere inside its body, after the reason has been reported.
struct Refused {
    HRESULT result;
};

/// What a member's body works with: the object called, the client's arguments, and what the description says.
///
///     HRESULT ClearAllTraces(Call& call) {
///         if (call.Simulating()) return S_OK;
///         return call.Send("TRAC:CLE:ALL");
///     }
class Call {
public:
    Call(CObjectModelNode& node, const MemberRecord& member, const Argument* arguments)
        : node(node),
          member(member),
          arguments_(arguments),
          family_(node.CurrentFamily()),
          simulating_(node.GetSimulate()) {}

    CObjectModelNode& node;
    const MemberRecord& member;

    CObjectModelRootNodeBase& Root() const { return node.Root(); }
    CDriverIOManager& IO() const { return node.IO(); }
    CErrorManager& Errors() const { return node.Errors(); }
    // As they were when the call began: another thread may switch simulation or close the driver meanwhile.
    bool Simulating() const { return simulating_; }
    Families Family() const { return family_; }

    /// For members of items: the one that is called.
    const CRepCap& Item() const { return static_cast<const CRepCap&>(node); }

    // ---- Arguments by position. An enum is an int32_t, a boolean a bool, a string a std::string.
    template <class T>
    T In(size_t i) const;
    template <class T>
    T& Out(size_t i) const {
        return *static_cast<T*>(arguments_[i].out);
    }
    const Argument& Raw(size_t i) const { return arguments_[i]; }
    const Argument* Arguments() const { return arguments_; }
    /// A property's value is its last argument; selectors come before it.
    size_t ValueIndex() const { return member.parameters.size() - 1; }
    /// Puts a value of the description into an out argument.
    void Answer(size_t i, const Constant& value) const;
    /// Puts what the description has for simulation into the value: 0 or nothing when it has none.
    void AnswerSimulated() const;

    // ---- Enums
    /// Null when the value has no keyword on the connected family.
    const std::string_view* FindKeyword(size_t argument, int32_t value) const;
    /// The value that a reply stands for; null when there is none.
    const int32_t* FindEnumValue(size_t argument, std::string_view reply) const;
    /// Refuses the values that the description names; an array's elements like a single value.
    HRESULT CheckRefused() const;

    // ---- Commands
    /// The member's text for the connected family, with its values filled in. A member without a text for the
    /// family has nothing to send there.
    bool HasCommand() const { return member.command.FindModelEntry(Family()) != nullptr; }
    const std::string& Command() const { return command_; }
    /// Fills a text in the same way. A "%d" inside the header takes the member's number (the active marker,
    /// the radio device, the trace); every other conversion takes the next argument, or the next piece of a
    /// keyword that has several, and "%2$s" the second argument. An enum value without a keyword ends the
    /// call where the description says so.
    std::string Fill(std::string_view text) const;
    /// A text that the body has made of an argument, as it goes between the quotes of a command. What no
    /// command may hold ends the call.
    std::string QuotedText(size_t argument, std::string_view text) const;
    /// Takes the place of the member's command for the rest of the call.
    void SetCommand(std::string command);

    /// Sends the member's command with the member's own settings for status poll, time-out and device clear.
    HRESULT Send() const;
    /// Sends a command of the body's own making in the same way.
    HRESULT Send(std::string_view text) const;

    /// Sends the member's command when it is a question. Keep an ExchangeScope until the reply is read.
    HRESULT SendQuery() const;
    /// The time-out for the member's transfers: -2 for the session's own.
    int32_t Timeout() const;

    /// Calls another member of the same interface through its whole road.
    HRESULT Invoke(std::string_view name, std::initializer_list<Argument> arguments) const;
    HRESULT Invoke(const PropertyStep& step) const;

    /// Reports an argument as an invalid value; the result ends the body.
    HRESULT InvalidValue(size_t argument) const;

private:
    friend HRESULT RunMember(CObjectModelNode&, const MemberRecord&, const Argument*) noexcept;

    int32_t OwnNumber() const;
    std::string ArgumentText(size_t i, const Conversion& place) const;

    const Argument* arguments_;
    const Families family_;
    const bool simulating_;
    std::string command_;
};

template <>
inline int32_t Call::In<int32_t>(size_t i) const {
    return arguments_[i].number;
}
template <>
inline int16_t Call::In<int16_t>(size_t i) const {
    return arguments_[i].boolean;  // a truth value is a 16-bit number too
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
    return ToUtf8(ClientText(arguments_[i].text));
}
template <>
inline SAFEARRAY* Call::In<SAFEARRAY*>(size_t i) const {
    return arguments_[i].out ? Out<SAFEARRAY*>(i) : nullptr;
}

}  // namespace mervon
