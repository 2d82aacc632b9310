/*
 * Finds the measurement personalities that are installed for this driver, creates each on its
 * first use and keeps the created ones in step with the driver. Discovery fills a map by name from
 * the component categories and the configuration store; ActivatePersonality turns an entry into a
 * live object, selects it and deselects the others. The map is reached through small helpers that
 * lock, copy and unlock, so calls to personalities run on copies that hold references of their
 * own. Settings are applied to the host first and then passed on. In the other direction,
 * personalities call the host through a table of named operations.
 */
#include "framework/hosting/personality_host.h"

#include <algorithm>
#include <array>

#include "framework/driver/configuration.h"
#include "framework/hosting/personality_protocol.h"
#include "framework/road/road.h"
#include "framework/tables/deliverable.h"
#include "framework/trace/tracer.h"
#include "framework/transport/visa_provider.h"
#include "platform/visa/right_of_way.h"

namespace mervon {

namespace {

// ---- What personalities call, in the order of their DISPIDs

constexpr VARTYPE kText[] = {VT_BSTR};
constexpr VARTYPE kElement[] = {VT_UNKNOWN};
// The caller passes the address of an interface pointer, which the operation fills; this is how a
// value gets back although results travel as the HRESULT alone.
constexpr VARTYPE kElementOut[] = {VT_BYREF | VT_UNKNOWN};

// The place in the table is the DISPID, so AddCoercionRecord is 1 and ActivatePersonality is 5.
// NamedDispatch compares count and types before it runs an entry, which is why the lambdas read
// their union member without looking at vt.
constexpr NamedOperation<CPersonalityHost> kCallbacks[] = {
    {"AddCoercionRecord", kText,
     [](CPersonalityHost& host, const VARIANT* arguments) {
         host.AddCoercionRecord(Utf8(arguments[0].bstrVal));
         return S_OK;
     }},
    {"GetCurrentTraceElement", kElementOut,
     [](CPersonalityHost& host, const VARIANT* arguments) {
         // The type check has proved only that this is a by-reference argument, not that its
         // address is set. The element is detached below, so its reference passes to the caller.
         if (!arguments[0].ppunkVal) return E_POINTER;
         *arguments[0].ppunkVal = host.Tracer().GetCurrentTraceElement().Detach();
         return S_OK;
     }},
    {"SetCurrentTraceElement", kElement,
     [](CPersonalityHost& host, const VARIANT* arguments) {
         const auto element = ComPtr(arguments[0].punkVal).As<IXMLDOMElement>();
         host.Tracer().SetCurrentTraceElement(element.Get());
         return S_OK;
     }},
    {"CommitTraceData",
     {},
     [](CPersonalityHost& host, const VARIANT*) { return host.Tracer().CommitTraceData(); }},
    {"ActivatePersonality", kText,
     [](CPersonalityHost& host, const VARIANT* arguments) {
         return host.ActivatePersonality(Utf8(arguments[0].bstrVal));
     }},
};

// ---- Discovery

HRESULT EnumPersonalityClasses(ComPtr<IEnumGUID>& classes) {
    ComPtr<ICatInformation> categories;
    const HRESULT hr = CreateInstance(CLSID_StdComponentCategoriesMgr, categories);
    if (FAILED(hr)) return hr;
    return categories->EnumClassesOfCategories(1, &CATID_Personality, 0, nullptr, classes.Out());
}

/// Nothing unless the module has a text of this name.
std::optional<std::string> FindText(IIviSoftwareModule& module, std::string_view name) {
    // A module without such an item and an item that is no text end alike: `text` is null and the
    // result is nothing.
    const auto text = FindStoreItem<IIviDataComponent>(module, &IIviSoftwareModule::get_DataComponents, name)
                          .As<IIviString>();
    Bstr value;
    if (!text || FAILED(text->get_Value(value.Out()))) return std::nullopt;
    return value.Utf8();
}

/// Whether `item` is one of the texts between the commas. Blanks count.
bool IsListed(std::string_view list, std::string_view item) {
    // The list "A,B" has the item "B", but "A, B" has " B" instead and does not match.
    const auto items = Cut(list, ",");
    return std::ranges::find(items, item) != items.end();
}

}  // namespace

IPersonalityHostDispatchImpl::IPersonalityHostDispatchImpl(CPersonalityHost& host)
    : NamedDispatch(host, kCallbacks) {}

CPersonalityHost::CPersonalityHost(IUnknown* outer) : CDriver(outer), callbacks_(*this), classInfo_(*this) {}

IUnknown* CPersonalityHost::FindOwnInterface(const IID& iid) {
    // Answered before the base class is asked, so the callback table is what a client gets as
    // IDispatch.
    if (iid == IDispatch::Iid) return &callbacks_;
    if (iid == IInterruption::Iid) return &interruption_;
    // IProvideClassInfo2 extends IProvideClassInfo, so one object can serve both.
    if (iid == IProvideClassInfo::Iid || iid == IProvideClassInfo2::Iid) return &classInfo_;
    return CDriver::FindOwnInterface(iid);
}

bool CPersonalityHost::OwnInterfaceSupportsErrorInfo(const IID& iid) {
    return iid == IProvideClassInfo::Iid || iid == IProvideClassInfo2::Iid;
}

HRESULT CPersonalityHost::Interruption::get_Personality(BSTR name, IUnknown** personality) {
    return Guarded([&] {
        // The member was built with the host as its node, which makes the downcast valid.
        auto& host = static_cast<CPersonalityHost&>(node_);
        auto found = host.FindPersonality(Utf8(name));
        *personality = found ? found->Object.Detach() : nullptr;
        // A personality that exists already is returned without a device clear and without a lock,
        // so this way stays open while a measurement runs.
        if (*personality) return S_OK;

        const bool live = !host.GetSimulate();
        // Comes before the locks: the measurement that is to be stopped may be what keeps them,
        // and waiting first would mean waiting for its end. In simulation there is no instrument
        // to clear.
        if (live) host.Provider().DoDeviceClear();
        const auto lock = LockPastReads(host);
        const RightOfWay first(live ? host.Provider().Session() : nullptr);
        // The model is checked before anything is created. If this or the activation fails, the
        // caller's pointer keeps the null that was stored above.
        const HRESULT hr = host.CheckModelHas(Utf8(name));
        return FAILED(hr) ? hr : host.ActivatePersonality(Utf8(name), personality);
    });
}

HRESULT CPersonalityHost::DiscoverPersonalities() {
    ForgetPersonalities();  // that a failed search has left
    ComPtr<IIviConfigStore> store;
    HRESULT hr = CreateConfigStore(store);
    // Without a configuration store nothing can be installed, so the host starts with no
    // personalities instead of failing.
    if (hr == IVI_E_STORE_NOT_FOUND) return S_OK;
    if (FAILED(hr)) return hr;
    ComPtr<IEnumGUID> classes;
    hr = EnumPersonalityClasses(classes);
    if (FAILED(hr)) return hr;

    std::array<CLSID, 64> batch;
    HRESULT more = S_OK;
    // Next answers S_OK for a full batch and S_FALSE for a shorter one, whose entries still count.
    // With 70 classes the loop handles 64, then 6, and ends; with exactly 64 a second, empty batch
    // ends it.
    while (more == S_OK) {
        uint32_t fetched = 0;
        more = classes->Next(batch.size(), batch.data(), &fetched);
        for (const CLSID& clsid : std::span(batch).first(fetched)) {
            hr = AddDiscoveredPersonality(*store.Get(), clsid);
            if (FAILED(hr)) return hr;
        }
    }
    return S_OK;
}

HRESULT CPersonalityHost::AddDiscoveredPersonality(IIviConfigStore& store, const CLSID& clsid) {
    Bstr progId;
    const HRESULT hr = ProgIDFromCLSID(clsid, progId.Out());
    if (FAILED(hr)) return hr;
    const std::string driver = progId.Utf8();
    // The part before the first dot names the software module in the store: "Module.Class.1" leads
    // to "Module". A class without a dot or without a module is passed over, and the search goes
    // on.
    const size_t dot = driver.find('.');
    if (dot == std::string::npos) return S_OK;

    const auto module = FindSoftwareModule(store, std::string_view(driver).substr(0, dot));
    if (!module) return S_OK;
    const auto id = FindText(*module.Get(), "PersonalityID");
    const auto name = FindText(*module.Get(), "PersonalityName");
    const auto hosts = FindText(*module.Get(), "SupportedPersonalityHosts");
    // All three texts must be there, and this driver must be among the supported hosts. The entry
    // is stored without an object, which marks it as installed but not created.
    if (id && name && hosts && IsListed(*hosts, ThisDeliverable().name))
        StorePersonality({.Clsid = clsid, .PersonalityID = *id, .PersonalityName = *name});
    return S_OK;
}

HRESULT CPersonalityHost::ActivatePersonality(std::string_view name, IUnknown** object) {
    // Before initialization and after closing this succeeds without doing anything; a caller that
    // asked for the object finds its pointer unchanged.
    if (!IsInitialized()) return S_OK;
    // Taken before the lookup. A second thread that wants the same new personality and has to wait
    // here finds the object that the first one stored, and does not create another.
    const ExchangeLock exchange(Provider().Session());
    std::optional<PersonalityInfo> personality = FindPersonality(name);
    if (!personality) return Errors().ReportError(Message::PersonalityNotInstalled);
    // `personality` is a copy of the map's entry. CreatePersonality fills the copy and stores it
    // back only on success.
    HRESULT hr = personality->Object ? S_OK : CreatePersonality(*personality);
    if (SUCCEEDED(hr)) hr = SelectPersonality(*personality);
    // Gives away the reference of the local copy; the map keeps its own. After a failed selection
    // the caller gets no object, although the created one stays in the map.
    if (SUCCEEDED(hr) && object) *object = personality->Object.Detach();
    return hr;
}

/// A personality that fails on the way is dropped; its next use starts again with a new object.
HRESULT CPersonalityHost::CreatePersonality(PersonalityInfo& personality) {
    HRESULT hr = CreateInstance(personality.Clsid, personality.Object);
    if (SUCCEEDED(hr)) hr = InitializePersonality(personality);
    if (FAILED(hr)) return hr;
    // In simulation the instrument's objects are left out, and put_Simulate hands them over when
    // simulation ends. Otherwise they have to arrive between the two initialization calls.
    if (!flags.Simulate) InitializePersonalityIOProvider(personality);
    const std::array reserved = {Variant(uint32_t{0}), Variant("")};
    hr = InvokeByName(personality.Object.Get(), "FinalInitializePersonality", reserved);
    // Stored last, so that CreatedPersonalities never lists an object that is still being
    // initialized and no setting is sent to it.
    if (SUCCEEDED(hr)) StorePersonality(personality);
    return hr;
}

HRESULT CPersonalityHost::InitializePersonality(const PersonalityInfo& personality) {
    ComPtr<IIviDriverSession> session;
    // A driver opened without a logical name has no configuration session, and the personality
    // gets null in its place. A name that cannot be looked up stops the creation.
    if (!logicalName.empty()) {
        const HRESULT hr = LookupDriverSession(logicalName, session);
        if (FAILED(hr)) return hr;
    }
    // The positions are the protocol: a personality reads its arguments by index, so each one is
    // placed by its enumerator and not by the order of these lines.
    std::array<Variant, kInitializePersonalityCount> arguments;
    arguments[kHostObject] = Variant(&callbacks_);
    arguments[kHostDriverName] = Variant(ThisDeliverable().name);
    arguments[kPersonalityName] = Variant(personality.PersonalityName);
    arguments[kIoLibraryName] = Variant(GetIoLibraryName());
    arguments[kReservedObject] = Variant(static_cast<IUnknown*>(nullptr));
    arguments[kReservedLong1] = Variant(0);
    arguments[kReservedLong2] = Variant(0);
    arguments[kReservedUnsigned] = Variant(uint32_t{0});
    arguments[kReservedText] = Variant("");
    arguments[kIoResourceDescriptor] = Variant(GetIoResourceDescriptor());
    arguments[kInstrumentModel] = Variant(Model());
    arguments[kConfigurationSession] = Variant(session.Get());
    arguments[kCache] = Variant(flags.Cache.load());
    arguments[kInterchangeCheck] = Variant(flags.InterchangeCheck.load());
    arguments[kQueryInstrumentStatus] = Variant(flags.QueryInstrumentStatus.load());
    arguments[kRecordCoercions] = Variant(flags.RecordCoercions.load());
    arguments[kRangeCheck] = Variant(flags.RangeCheck.load());
    arguments[kSimulate] = Variant(flags.Simulate.load());
    // The tracer's values fill positions 18 to 24 of the 25. They must not be more than seven, or
    // the move would run past the array.
    std::ranges::move(Tracer().GetValues(), arguments.begin() + kTracerState);
    return InvokeByName(personality.Object.Get(), "InitializePersonality", arguments);
}

/// A personality that cannot take the session still works in simulation, so its answer does not matter here.
void CPersonalityHost::InitializePersonalityIOProvider(PersonalityInfo& personality) {
    ComPtr<IVisaSession> session;
    ComPtr<IMessage> message;
    ComPtr<IFormattedIO488> formattedIO;
    // The three results are not looked at: whatever the provider cannot give is passed on as a
    // null object.
    Provider().GetVisaSession(session.Out());
    Provider().GetMessage(message.Out());
    Provider().GetFormattedIO(formattedIO.Out());
    const std::array objects = {Variant(session.Get()), Variant(message.Get()), Variant(formattedIO.Get())};
    InvokeByName(personality.Object.Get(), "InitializePersonalityVisaComIOProvider", objects);
    // Set whatever the personality answered, so the end of a later simulation does not offer the
    // objects to it again.
    personality.IOProviderInitialized = true;
}

HRESULT CPersonalityHost::SelectPersonality(const PersonalityInfo& chosen) {
    const HRESULT hr = InvokeByName(chosen.Object.Get(), "SelectPersonality");
    // The new personality is selected before the others are told to step back. If one of them
    // fails at that, the activation fails too, although the chosen one has accepted.
    if (SUCCEEDED(hr)) return DeSelectPersonalities(chosen.PersonalityName);
    DeSelectAllPersonalities();
    return hr;
}

void CPersonalityHost::DeSelectAllPersonalities() {
    // Has to stand before the calls, as they could replace the error that the client is to see.
    const PendingErrorScope reason;
    DeSelectPersonalities({});
}

/// One that fails is the result, but does not keep the others from hearing that the mode is not theirs.
HRESULT CPersonalityHost::DeSelectPersonalities(std::string_view spared) {
    HRESULT result = S_OK;
    for (const PersonalityInfo& personality : CreatedPersonalities()) {
        if (personality.PersonalityName == spared) continue;
        const HRESULT hr = InvokeByName(personality.Object.Get(), "DeSelectPersonality");
        // Keeps the first failure: results of S_OK, E_FAIL and S_OK give E_FAIL, and the third
        // personality is still called.
        if (SUCCEEDED(result)) result = hr;
    }
    return result;
}

// ---- The personalities that the host knows

std::optional<PersonalityInfo> CPersonalityHost::FindPersonality(std::string_view name) {
    const std::lock_guard guard(personalitiesLock_);
    const auto found = personalities_.find(name);
    // Returns a copy, so the caller works without the lock and has to store the entry again for a
    // change to last.
    return found == personalities_.end() ? std::nullopt : std::optional(found->second);
}

void CPersonalityHost::StorePersonality(const PersonalityInfo& personality) {
    const std::lock_guard guard(personalitiesLock_);
    // The name is the key. Storing replaces the whole entry, and if two installed classes share a
    // name, the one found later wins.
    personalities_.insert_or_assign(personality.PersonalityName, personality);
}

void CPersonalityHost::ForgetPersonalities() {
    const std::lock_guard guard(personalitiesLock_);
    personalities_.clear();
}

std::vector<std::string> CPersonalityHost::PersonalityNames() {
    const std::lock_guard guard(personalitiesLock_);
    std::vector<std::string> names;
    for (const auto& [name, personality] : personalities_) names.push_back(name);
    return names;
}

// Each copy holds a reference, so the objects stay alive for the caller's calls even if the map
// changes meanwhile. The lock is gone before the first of these calls, which lets a personality
// call back into the host.
std::vector<PersonalityInfo> CPersonalityHost::CreatedPersonalities() {
    const std::lock_guard guard(personalitiesLock_);
    std::vector<PersonalityInfo> created;
    for (const auto& [name, personality] : personalities_)
        if (personality.Object) created.push_back(personality);
    return created;
}

// ---- Keeping them in step

HRESULT CPersonalityHost::InvokeAllPersonalities(HRESULT own, std::string_view name,
                                                 std::span<const Variant> arguments) {
    if (FAILED(own)) return own;
    for (const PersonalityInfo& personality : CreatedPersonalities()) {
        const HRESULT hr = InvokeByName(personality.Object.Get(), name, arguments);
        // The personalities after the failing one are not called, and those before it are not put
        // back.
        if (FAILED(hr)) return hr;
    }
    // Returns the host's own code and not plain S_OK, so a success code with a meaning of its own
    // gets through.
    return own;
}

HRESULT CPersonalityHost::BroadcastToPersonalities(HRESULT own, std::string_view name, VARIANT_BOOL value) {
    if (FAILED(own)) return own;
    for (const PersonalityInfo& personality : CreatedPersonalities()) {
        // Any value but VARIANT_FALSE is sent as true, so a client's 1 arrives like VARIANT_TRUE.
        const HRESULT hr = PutByName(personality.Object.Get(), name, Variant(value != VARIANT_FALSE));
        if (FAILED(hr)) return hr;
    }
    return own;
}

HRESULT CPersonalityHost::Disable() {
    // The host's own step is an argument of the call and thus complete before the first
    // personality hears of it. The other members of this kind rely on the same order.
    return InvokeAllPersonalities(CDriver::Disable(), "Disable");
}

HRESULT CPersonalityHost::Reset() {
    return InvokeAllPersonalities(CDriver::Reset(), "Reset");
}

HRESULT CPersonalityHost::ResetWithDefaults() {
    return InvokeAllPersonalities(CDriver::ResetWithDefaults(), "ResetWithDefaults");
}

HRESULT CPersonalityHost::InvalidateAllAttributes() {
    return InvokeAllPersonalities(CDriver::InvalidateAllAttributes(), "InvalidateAllAttributes");
}

HRESULT CPersonalityHost::put_Cache(VARIANT_BOOL on) {
    return BroadcastToPersonalities(CDriver::put_Cache(on), "Cache", on);
}

HRESULT CPersonalityHost::put_InterchangeCheck(VARIANT_BOOL on) {
    return BroadcastToPersonalities(CDriver::put_InterchangeCheck(on), "InterchangeCheck", on);
}

HRESULT CPersonalityHost::put_QueryInstrumentStatus(VARIANT_BOOL on) {
    return BroadcastToPersonalities(CDriver::put_QueryInstrumentStatus(on), "QueryInstrumentStatus", on);
}

HRESULT CPersonalityHost::put_RangeCheck(VARIANT_BOOL on) {
    return BroadcastToPersonalities(CDriver::put_RangeCheck(on), "RangeCheck", on);
}

HRESULT CPersonalityHost::put_RecordCoercions(VARIANT_BOOL on) {
    return BroadcastToPersonalities(CDriver::put_RecordCoercions(on), "RecordCoercions", on);
}

HRESULT CPersonalityHost::put_Simulate(VARIANT_BOOL on) {
    // Read before the host's own step, which may change the flag; afterwards the end of simulation
    // could not be told from a repeated "off".
    const bool simulated = flags.Simulate;
    const HRESULT own = CDriver::put_Simulate(on);
    // Personalities that were created in simulation need the instrument from now on.
    if (SUCCEEDED(own) && simulated && !on)
        for (PersonalityInfo& personality : CreatedPersonalities())
            if (!personality.IOProviderInitialized) {
                // Comes before the broadcast, so that a personality has the instrument's objects
                // by the time it is told to leave simulation. The loop changes copies, hence the
                // store that follows.
                InitializePersonalityIOProvider(personality);
                StorePersonality(personality);
            }
    return BroadcastToPersonalities(own, "Simulate", on);
}

HRESULT CPersonalityHost::SetTracerState(VARIANT_BOOL on) {
    // Runs first, in a statement of its own, so that the values sent below are read from the
    // tracer after the change.
    const HRESULT own = CDriver::SetTracerState(on);
    return InvokeAllPersonalities(own, "SetTracerState", Tracer().GetValues());
}

HRESULT CPersonalityHost::Close() {
    for (PersonalityInfo& personality : CreatedPersonalities()) {
        const HRESULT hr = InvokeByName(personality.Object.Get(), "Close");
        // Personalities closed so far are already stored without an object. The next Close
        // therefore skips them and starts with this one.
        if (FAILED(hr)) return hr;
        // Holds the object while StorePersonality overwrites the map's reference under the lock.
        // This reference goes at the end of the loop body, with the lock released, so a last
        // release cannot call back into a locked map.
        const ComPtr<IUnknown> closed = std::move(personality.Object);
        personality.IOProviderInitialized = false;
        StorePersonality(personality);
    }
    ForgetPersonalities();
    return CDriver::Close();
}

}  // namespace mervon
