/*
 * Bodies that RunMember calls through a member's record once its checks are done. They take what
 * they need from the Call and write a result, where there is one, straight into the client's
 * variable, which RunMember has preset. Queries have two ways out: a member with ownCommand passes
 * its text along, while the others rely on the command that RunMember has pushed on the IO
 * manager's stack. Some bodies start a second RunMember instead, or ask the root for an interface
 * or an item.
 */
#include "framework/road/bodies.h"

#include "framework/support/reply.h"

namespace mervon {

namespace {

// Queries of the member's text, which the trace shows as the member's own or as the pushed command

HRESULT AskText(Call& call, std::string* reply, int32_t count) {
    return call.member.ownCommand ? call.IO().InstrQuery(call.Command(), reply, count, call.Timeout())
                                  : call.IO().InstrQueryCommand(reply, count, call.Timeout());
}

template <class Number>
HRESULT AskNumber(Call& call, Number* result) {
    return call.member.ownCommand ? call.IO().InstrQueryf("%s", result, call.Command())
                                  : call.IO().InstrQueryCommand(result, call.Timeout());
}

/// When the query fails, a member that sends its text itself leaves the value as it was preset; the others
/// give false.
HRESULT QueryBool(Call& call, VARIANT_BOOL& value) {
    if (call.member.reading == Reading::Strict)
        return call.IO().InstrQueryCommandBool(&value, call.Timeout());
    int32_t number = 0;
    const HRESULT hr = AskNumber(call, &number);
    // A reply of 2 is true under NonZero and false otherwise, where 1 alone counts as true.
    const bool truth = call.member.reading == Reading::NonZero ? number != 0 : number == 1;
    if (SUCCEEDED(hr))
        value = VariantBool(truth);
    else if (!call.member.ownCommand)
        value = VARIANT_FALSE;
    return hr;
}

// The IO manager can match the reply by itself when the shared enumeration is all there is to
// match and the command is the pushed one. Keywords of the member's own, a numeric reading or
// ownCommand need the raw text, which FindEnumValue looks up.
HRESULT QueryEnum(Call& call, int32_t& value) {
    const size_t i = call.ValueIndex();
    const bool plain = call.member.keywords.empty() && call.member.reading != Reading::Number;
    if (plain && !call.member.ownCommand)
        return call.IO().InstrQueryCommandEnum(*call.member.parameters[i].enumeration, &value,
                                               call.Timeout());
    std::string reply;
    const HRESULT hr = AskText(call, &reply, 1023);
    if (FAILED(hr)) return hr;
    const int32_t* found = call.FindEnumValue(i, reply);
    if (!found) return call.Errors().ReportError(Message::UnexpectedResponse);
    value = *found;
    return hr;
}

}  // namespace

// Refusal is checked before the command is looked for, so a refused value fails even on a family
// without a text for the member; other values succeed there with nothing sent.
HRESULT WriteValue(Call& call) {
    if (const HRESULT hr = call.CheckRefused(); FAILED(hr)) return hr;
    return call.HasCommand() ? call.Send() : S_OK;
}

HRESULT QueryValue(Call& call) {
    // RunMember itself answers simulated members that have a cache key, so those that get here
    // have none.
    if (call.Simulating()) {
        call.AnswerSimulated();
        return S_OK;
    }
    if (!call.HasCommand()) return S_OK;
    const size_t i = call.ValueIndex();
    switch (call.member.parameters[i].type) {
        case Type::Bool: return QueryBool(call, call.Out<VARIANT_BOOL>(i));
        case Type::Double: return AskNumber(call, &call.Out<double>(i));
        case Type::Enum: return QueryEnum(call, call.Out<int32_t>(i));
        case Type::String: {
            std::string reply;
            const HRESULT hr = AskText(call, &reply, 1024);
            if (call.member.reading == Reading::Unquoted) reply = Unquoted(reply);
            // Detach hands the string to the client, who frees it. After a failure the variable
            // stays null from the preset.
            if (SUCCEEDED(hr)) call.Out<BSTR>(i) = Bstr(reply).Detach();
            return hr;
        }
        case Type::Short: {
            // The client's variable is 16 bits wide, so the reply is read into a 32-bit local
            // first; read there directly, it would run over what lies behind.
            int32_t number = 0;
            const HRESULT hr = AskNumber(call, &number);
            call.Out<int16_t>(i) = static_cast<int16_t>(number);
            return hr;
        }
        default: return AskNumber(call, &call.Out<int32_t>(i));
    }
}

HRESULT QueryQuoted(Call& call) {
    std::string reply;
    const HRESULT hr = AskText(call, &reply, 255);
    if (SUCCEEDED(hr)) call.Out<BSTR>(call.ValueIndex()) = Bstr(FirstField(reply)).Detach();
    return hr;
}

HRESULT SendCommand(Call& call) {
    return call.Simulating() ? S_OK : WriteValue(call);
}

HRESULT GetChild(Call& call) {
    return call.Root().QueryInterface(call.member.child->iid, &call.Out<void*>(call.ValueIndex()));
}

// The other interface must have a member of the same name with parameters in the same order, as
// the arguments pass through unchanged. The object's lock is recursive, which lets the second
// RunMember take it again.
HRESULT CallForwarded(Call& call) {
    const MemberRecord& other = *call.member.forwards->Find(call.member.name);
    if (call.member.kind != Kind::Get || call.member.parameters[0].type != Type::Enum)
        return RunMember(call.node, other, call.Arguments());
    int32_t value = 0;
    const Argument argument(&value);
    const HRESULT hr = RunMember(call.node, other, &argument);
    // A value without a keyword on this family is held back: the call still succeeds, but the
    // client's variable keeps its preset.
    if (SUCCEEDED(hr) && other.parameters[0].enumeration->LookupEnumCommand(call.Family(), value))
        call.Out<int32_t>(0) = value;
    return hr;
}

HRESULT CallInTurn(Call& call, const CallInTurnConstants& given) {
    HRESULT hr = S_OK;
    // Steps done before a failure are not undone, and an empty list gives S_OK.
    for (const PropertyStep& step : given.properties)
        if (FAILED(hr = call.Invoke(step))) break;
    return hr;
}

HRESULT NotSupported(Call& call, const NotSupportedConstants& given) {
    const Message message =
        call.member.kind == Kind::Method ? Message::MethodNotSupported : Message::PropertyNotSupported;
    return call.Errors().ReportError(message, {given.named.value_or(call.member.name)});
}

HRESULT CountItems(Call& call) {
    call.Out<int32_t>(0) = static_cast<int32_t>(call.Root().Items(*call.member.items).size());
    return S_OK;
}

HRESULT GetItem(Call& call) {
    if (call.Root().Items(*call.member.items).empty())
        return E_UNEXPECTED;  // before Initialize, or after Close
    CRepCap* item = call.Root().FindItem(*call.member.items, call.In<std::string>(0));
    if (!item) return call.Errors().ReportError(Message::UnknownPhysicalIdentifier);
    return item->QueryInterface(call.member.child->iid, &call.Out<void*>(1));
}

HRESULT GetItemName(Call& call) {
    const std::vector<CRepCap*>& items = call.Root().Items(*call.member.items);
    const int32_t index = call.In<int32_t>(0);
    // Indexes start at 1: with three items, 3 reads items[2] and 4 is refused. The test for less
    // than 1 must stay, as 0 would pass the size test and then wrap to a huge position.
    if (index < 1 || static_cast<size_t>(index) > items.size())
        return call.Errors().ReportInvalidValueError("get_Name", "Index", index);
    const std::string& name = items[static_cast<size_t>(index) - 1]->GetRepCapInstanceName();
    call.Out<BSTR>(1) = Bstr(call.Root().GetVirtualName(name)).Detach();
    return S_OK;
}

}  // namespace mervon
