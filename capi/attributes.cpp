/*
 * Reads and writes properties by number for C programs. A call looks the number up in the sorted
 * tables, checks the row's type and direction, builds a Target from the row and hands it to Run,
 * which finds the object for the row's getter or setter. Values travel in a VARIANT, in the field
 * that belongs to their type. The checks must come first, because building the Target follows a
 * pointer that a row may lack.
 */
#include "capi/attributes.h"

#include <algorithm>

#include "capi/functions.h"
#include "framework/tables/deliverable.h"
#include "platform/ivi/ivi_session.h"

namespace mervon::capi {

namespace {

/// No object stands behind the prefix of the C functions.
const Attribute kPrefix{MVR_ATTR_SPECIFIC_DRIVER_PREFIX, kHost, {AttributeType::String}};

// The order holds within one table only, so each gets its own binary search. With rows 10, 20 and
// 30, a search for 15 stops at 20, which is not equal, and the next table is tried.
const Attribute* FindAttribute(ViAttr id) {
    if (id == kPrefix.id) return &kPrefix;
    for (const std::span<const Attribute> table : kAttributeTables) {
        const auto found =
            std::lower_bound(table.begin(), table.end(), id,
                             [](const Attribute& row, ViAttr wanted) { return row.id < wanted; });
        if (found != table.end() && found->id == id) return &*found;
    }
    return nullptr;
}

enum class Direction { Get, Set };

/// Decides by the number alone, before the session or the instrument is touched. The functions for ViSession
/// give no `type`, since no attribute is of theirs.
ViStatus CheckAttribute(ViSession session, const Attribute* attribute, std::optional<AttributeType> type,
                        Direction direction) {
    if (!attribute) return Refuse(session, Status(0xBFFA000C), "Attribute not recognized.");
    // An empty `type` equals no row's type, so the functions for ViSession never get past this
    // line. A wrong type is reported before a wrong direction.
    if (attribute->property.type != type)
        return Refuse(session, Status(0xBFFA0015),
                      direction == Direction::Get ? "Incorrect GetAttribute for attribute of this type."
                                                  : "Incorrect SetAttribute for attribute of this type.");
    if (direction == Direction::Set && !attribute->property.put)
        return Refuse(session, Status(0xBFFA000D), "Attribute is read only.");
    if (direction == Direction::Get && !attribute->property.get)
        return Refuse(session, Status(0xBFFA000E), "Attribute is write only.");
    return VI_SUCCESS;
}

// The row must have passed CheckAttribute. It then has a getter or a setter, and MakeProperty sets
// `iid` along with either; kPrefix has neither, and its `iid` is null.
Target TargetOf(const Attribute& attribute, ViConstString selector) {
    return {.owner = attribute.owner,
            .iid = *attribute.property.iid,
            .item = attribute.property.item,
            .selector = selector,
            .hostStatuses = attribute.access == Access::Count,
            .sessionless = attribute.access == Access::Sessionless};
}

template <class CopyOut>
ViStatus GetAttribute(ViSession session, ViConstString selector, ViAttr id, AttributeType type,
                      const CopyOut& copyOut) {
    const Attribute* attribute = FindAttribute(id);
    const ViStatus refused = CheckAttribute(session, attribute, type, Direction::Get);
    if (refused != VI_SUCCESS) return refused;
    return Run(session, TargetOf(*attribute, selector), [&](MemberCall& call, IUnknown* object) {
        Variant value;
        // Replace and not Merge: the copy may return the size that a text needs, which must reach
        // the caller even when the getter gave a warning. After a failed getter nothing is copied.
        if (call.Succeeded(attribute->property.get(object, &value))) call.Replace(copyOut(value.Get()));
    });
}

ViStatus SetAttribute(ViSession session, ViConstString selector, ViAttr id, AttributeType type,
                      const VARIANT& value) {
    const Attribute* attribute = FindAttribute(id);
    const ViStatus refused = CheckAttribute(session, attribute, type, Direction::Set);
    if (refused != VI_SUCCESS) return refused;
    return Run(session, TargetOf(*attribute, selector), [&](MemberCall& call, IUnknown* object) {
        call.Succeeded(attribute->property.put(object, value));
    });
}

}  // namespace

}  // namespace mervon::capi

using namespace mervon::capi;
using mervon::Bstr;
using mervon::Variant;

ViStatus Mvr_GetAttributeViInt32(ViSession vi, ViConstString selector, ViAttr id, ViInt32* value) {
    return GetAttribute(vi, selector, id, AttributeType::Int32,
                        [&](const VARIANT& read) { return CopyOutValue(read.lVal, value); });
}

ViStatus Mvr_SetAttributeViInt32(ViSession vi, ViConstString selector, ViAttr id, ViInt32 value) {
    return SetAttribute(vi, selector, id, AttributeType::Int32, Variant(value).Get());
}

ViStatus Mvr_GetAttributeViReal64(ViSession vi, ViConstString selector, ViAttr id, ViReal64* value) {
    return GetAttribute(vi, selector, id, AttributeType::Real64,
                        [&](const VARIANT& read) { return CopyOutValue(read.dblVal, value); });
}

ViStatus Mvr_SetAttributeViReal64(ViSession vi, ViConstString selector, ViAttr id, ViReal64 value) {
    return SetAttribute(vi, selector, id, AttributeType::Real64, Variant(value).Get());
}

ViStatus Mvr_GetAttributeViBoolean(ViSession vi, ViConstString selector, ViAttr id, ViBoolean* value) {
    return GetAttribute(vi, selector, id, AttributeType::Boolean,
                        [&](const VARIANT& read) { return CopyOutValue(ToViBoolean(read.lVal), value); });
}

ViStatus Mvr_SetAttributeViBoolean(ViSession vi, ViConstString selector, ViAttr id, ViBoolean value) {
    // Write takes truth values from `lVal`, so the value is widened to 32 bits first: VARIANT_TRUE
    // goes in as -1 and is narrowed to -1 again for a short parameter.
    return SetAttribute(vi, selector, id, AttributeType::Boolean,
                        Variant(int32_t{ToVariantBool(value)}).Get());
}

ViStatus Mvr_GetAttributeViString(ViSession vi, ViConstString selector, ViAttr id, ViInt32 bufferSize,
                                  ViChar value[]) {
    // The prefix row has no getter, so GetAttribute would refuse it as write only. The row still
    // serves the other functions: reading it as an Int32 reports a wrong type, setting it as text
    // reports read only.
    if (id == MVR_ATTR_SPECIFIC_DRIVER_PREFIX)
        return mervon::CopyText(mervon::ThisDeliverable().iviCPrefix, bufferSize, value);
    return GetAttribute(vi, selector, id, AttributeType::String, [&](const VARIANT& read) {
        return mervon::CopyText(mervon::Utf8(read.bstrVal).c_str(), bufferSize, value);
    });
}

ViStatus Mvr_SetAttributeViString(ViSession vi, ViConstString selector, ViAttr id, ViConstString value) {
    return GuardedCall(vi, [&] {
        VARIANT text;
        const Bstr copy = ToBstr(value);
        // The variant only borrows the text; `copy` owns it and must outlive the call.
        text.bstrVal = copy.Get();
        return SetAttribute(vi, selector, id, AttributeType::String, text);
    });
}

ViStatus Mvr_GetAttributeViSession(ViSession vi, ViConstString, ViAttr id, ViSession*) {
    return CheckAttribute(vi, FindAttribute(id), std::nullopt, Direction::Get);
}

ViStatus Mvr_SetAttributeViSession(ViSession vi, ViConstString, ViAttr id, ViSession) {
    return CheckAttribute(vi, FindAttribute(id), std::nullopt, Direction::Set);
}
