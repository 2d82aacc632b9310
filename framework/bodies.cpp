/*
 * Carries out members from what their MemberRecord says: values are written and read through the
 * member's command, while child objects, items and item names are answered from the root.
 * WriteValue and QueryValue work on the parameter at ValueIndex, and QueryValue's switch over its
 * type picks how the reply is turned into the client's value. Having no command is no failure for
 * them: nothing is sent and S_OK comes back.
 */
#include "framework/bodies.h"

namespace mervon {

namespace {

/// A query of the member's text that the trace shows as the member's own or as the pushed command.
template <class Result, class... Limits>
HRESULT Ask(Call& call, Result* result, Limits... limits) {
    return call.member.ownCommand
               ? call.IO().InstrQuery(call.Command(), result, limits..., call.member.timeout)
               : call.IO().InstrQueryCommand(result, limits..., call.member.timeout);
}

HRESULT QueryBool(Call& call, VARIANT_BOOL& value) {
    // Set first, so that a failed query leaves a defined value.
    value = VARIANT_FALSE;
    if (call.member.boolReply == BoolReply::Strict && !call.member.ownCommand)
        return call.IO().InstrQueryCommandBool(&value, call.member.timeout);
    int32_t number = 0;
    const HRESULT hr = Ask(call, &number);
    // A reply of 2 or -1 is true for a NonZero member and false for the others, which take only 1
    // as true.
    const bool truth = call.member.boolReply == BoolReply::NonZero ? number != 0 : number == 1;
    if (SUCCEEDED(hr) && truth) value = VARIANT_TRUE;
    return hr;
}

HRESULT QueryEnum(Call& call, int32_t& value) {
    const CEnumCommandTable& table = *call.member.parameters[call.ValueIndex()].enumeration;
    if (!call.member.ownCommand) return call.IO().InstrQueryCommandEnum(table, &value, call.member.timeout);
    std::string reply;
    const HRESULT hr = Ask(call, &reply, 1023);
    if (FAILED(hr)) return hr;
    // For an own command the reply arrives as text and is matched here; an unknown keyword is
    // reported and leaves the value as it was.
    const int32_t* found = table.LookupEnumValue(call.Family(), Trim(reply));
    if (!found) return call.Errors().ReportError(Message::UnexpectedResponse);
    value = *found;
    return hr;
}

HRESULT CheckRefusedValue(Call& call) {
    const size_t i = call.ValueIndex();
    for (const RefusedValue& refused : call.member.refused) {
        if (refused.value != call.In<int32_t>(i)) continue;
        // The families are a bit mask, and 0 makes the refusal hold for every family.
        if (refused.families && !(refused.families & call.Family())) continue;
        const std::string_view constant = call.member.parameters[i].enumeration->ConstantOf(refused.value);
        return call.Errors().ReportError(refused.message, {constant, refused.parameter, refused.method});
    }
    return S_OK;
}

}  // namespace

HRESULT WriteValue(Call& call) {
    // Checked before the command, so a refused value is reported even when the member has no
    // command to send.
    if (!call.member.refused.empty())
        if (const HRESULT hr = CheckRefusedValue(call); FAILED(hr)) return hr;
    return call.HasCommand() ? call.Send() : S_OK;
}

HRESULT QueryValue(Call& call) {
    if (!call.HasCommand()) return S_OK;
    const size_t i = call.ValueIndex();
    switch (call.member.parameters[i].type) {
        case Type::Bool: return QueryBool(call, call.Out<VARIANT_BOOL>(i));
        case Type::Double: return Ask(call, &call.Out<double>(i));
        case Type::Enum: return QueryEnum(call, call.Out<int32_t>(i));
        case Type::String: {
            std::string reply;
            const HRESULT hr = Ask(call, &reply, 1024);
            // Detach passes the string to the client, who has to free it; after a failure the out
            // argument is not written.
            if (SUCCEEDED(hr)) call.Out<BSTR>(i) = Bstr(reply).Detach();
            return hr;
        }
        case Type::Short: {
            // Starts at 0 because the out argument is written even when the query fails.
            int32_t number = 0;
            const HRESULT hr = Ask(call, &number);
            call.Out<int16_t>(i) = static_cast<int16_t>(number);
            return hr;
        }
        default: return Ask(call, &call.Out<int32_t>(i));
    }
}

HRESULT SendCommand(Call& call) {
    return call.Simulating() || !call.HasCommand() ? S_OK : call.Send();
}

HRESULT GetChild(Call& call) {
    // The root itself is asked for the child's interface, and QueryInterface adds the reference
    // that the client has to release.
    return call.Root().QueryInterface(call.member.child->iid, &call.Out<void*>(call.ValueIndex()));
}

HRESULT CountItems(Call& call) {
    call.Out<int32_t>(0) = static_cast<int32_t>(call.Root().Items(*call.member.items).size());
    return S_OK;
}

HRESULT GetItem(Call& call) {
    CRepCap* item = call.Root().FindItem(*call.member.items, call.In<std::string>(0));
    if (!item) return call.Errors().ReportError(Message::UnknownPhysicalIdentifier);
    return item->QueryInterface(call.member.child->iid, &call.Out<void*>(1));
}

HRESULT GetItemName(Call& call) {
    const std::vector<CRepCap*>& items = call.Root().Items(*call.member.items);
    const int32_t index = call.In<int32_t>(0);
    // The index counts from 1: with three items, 1 to 3 are valid. Testing for less than 1 first
    // keeps 0 and negative numbers away from the unsigned conversion.
    if (index < 1 || static_cast<size_t>(index) > items.size())
        return call.Errors().ReportInvalidValueError("get_Name", "Index", index);
    const std::string& name = items[static_cast<size_t>(index) - 1]->GetRepCapInstanceName();
    call.Out<BSTR>(1) = Bstr(call.Root().GetVirtualName(name)).Detach();
    return S_OK;
}

}  // namespace mervon
