/*
 * Lets a host drive a CPersonality by operation name. One table ties a name to the argument types
 * expected for it and to a function that takes the raw VARIANT arguments. The functions keep no
 * state of their own: they act on the personality or its flags and answer with an HRESULT.
 * IPersonalityDispatchImpl hands the table to NamedDispatch, together with the personality that
 * the functions work on.
 */
#include <array>

#include "framework/hosting/personality_protocol.h"
#include "personality/personality.h"

namespace mervon {

namespace {

// Session, message and formatted I/O, in the order in which InitializePersonalityVisaComIOProvider
// reads them.
constexpr VARTYPE kObjects[] = {VT_UNKNOWN, VT_UNKNOWN, VT_UNKNOWN};
constexpr VARTYPE kFlag[] = {VT_BOOL};
// The functions behind these entries never look at their arguments, so the types stay open. An
// operation with a single argument takes a span of the first element.
constexpr VARTYPE kUnread[] = {kAnyType, kAnyType};

// Numbers and truth values are taken as they come; a wrong pointer would be the end of the process.
constexpr auto kTracerTypes = [] {
    std::array<VARTYPE, 7> types;
    types.fill(kAnyType);
    // Overrides the fill, because this one is a pointer and must not be read out of a VARIANT of
    // another type.
    types[0] = VT_UNKNOWN;
    return types;
}();
constexpr auto kInitializeTypes = [] {
    std::array<VARTYPE, kInitializePersonalityCount> types;
    types.fill(kAnyType);
    for (const size_t object : {kHostObject, kConfigurationSession, kTracerState}) types[object] = VT_UNKNOWN;
    for (const size_t text : {kPersonalityName, kIoResourceDescriptor, kInstrumentModel})
        types[text] = VT_BSTR;
    return types;
}();

// The flag is a template argument rather than a captured value, so that an instantiation is a
// plain function that fits the table. A boolVal other than VARIANT_FALSE counts as true, not just
// VARIANT_TRUE.
template <std::atomic<bool> InherentFlags::*flag>
HRESULT SetFlag(CPersonality& personality, const VARIANT* arguments) {
    personality.flags.*flag = arguments[0].boolVal != VARIANT_FALSE;
    return S_OK;
}

/// Kinds of sessions that no personality works with.
HRESULT RefuseSession(CPersonality&, const VARIANT*) {
    return E_FAIL;
}

HRESULT DoNothing(CPersonality&, const VARIANT*) {
    return S_OK;
}

HRESULT NotImplemented(CPersonality&, const VARIANT*) {
    return E_NOTIMPL;
}

// Serves both Reset and ResetWithDefaults, which therefore do the same.
HRESULT Reset(CPersonality& personality, const VARIANT*) {
    personality.Reset();
    return S_OK;
}

// In the order of their DISPIDs
constexpr NamedOperation<CPersonality> kOperations[] = {
    {"InitializePersonality", kInitializeTypes,
     [](CPersonality& personality, const VARIANT* arguments) {
         return personality.InitializePersonality(arguments);
     }},
    {"InitializePersonalityVisaComIOProvider", kObjects,
     [](CPersonality& personality, const VARIANT* arguments) {
         return personality.InitializePersonalityVisaComIOProvider(arguments);
     }},
    {"InitializePersonalityVisaIOProvider", kUnread, RefuseSession},
    {"InitializePersonalityNullIOProvider", {}, RefuseSession},
    {"InitializePersonalityCustomIOProvider", std::span(kUnread, 1), RefuseSession},
    {"FinalInitializePersonality", kUnread,
     [](CPersonality& personality, const VARIANT*) { return personality.FinalInitializePersonality(); }},
    {"SelectPersonality",
     {},
     [](CPersonality& personality, const VARIANT*) { return personality.SelectPersonality(); }},
    {"DeSelectPersonality",
     {},
     [](CPersonality& personality, const VARIANT*) {
         personality.DeSelectPersonality();
         return S_OK;
     }},
    {"Close", {}, [](CPersonality& personality, const VARIANT*) { return personality.Close(); }},
    {"Disable", {}, DoNothing},
    {"LockObject", {}, NotImplemented},
    {"Reset", {}, Reset},
    {"ResetWithDefaults", {}, Reset},
    {"UnlockObject", {}, NotImplemented},
    {"Cache", kFlag,
     [](CPersonality& personality, const VARIANT* arguments) {
         SetFlag<&InherentFlags::Cache>(personality, arguments);
         // Values cached so far are dropped when the cache is switched off; otherwise they would
         // still be there, possibly outdated, when it is switched on again.
         if (!personality.flags.Cache) personality.InvalidateAllAttributes();
         return S_OK;
     }},
    {"InterchangeCheck", kFlag, SetFlag<&InherentFlags::InterchangeCheck>},
    {"QueryInstrumentStatus", kFlag, SetFlag<&InherentFlags::QueryInstrumentStatus>},
    {"RecordCoercions", kFlag, SetFlag<&InherentFlags::RecordCoercions>},
    {"RangeCheck", kFlag, SetFlag<&InherentFlags::RangeCheck>},
    {"Simulate", kFlag, SetFlag<&InherentFlags::Simulate>},
    {"InvalidateAllAttributes",
     {},
     [](CPersonality& personality, const VARIANT*) {
         personality.InvalidateAllAttributes();
         return S_OK;
     }},
    {"ResetInterchangeCheck",
     {},
     [](CPersonality& personality, const VARIANT*) {
         return personality.Errors().ReportError(Message::MethodNotSupported, {"ResetInterchangeCheck"});
     }},
    {"SetTracerState", kTracerTypes,
     [](CPersonality& personality, const VARIANT* arguments) {
         personality.Tracer().SetValues(arguments);
         return S_OK;
     }},
};

}  // namespace

IPersonalityDispatchImpl::IPersonalityDispatchImpl(CPersonality& personality)
    : NamedDispatch(personality, kOperations) {}

}  // namespace mervon
