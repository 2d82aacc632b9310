/*
 * Runs a personality's life between its host and the instrument. The host first passes in names,
 * model and flags, then the I/O objects, and then has the node initialized, which also asks a real
 * instrument whether the personality is installed; SelectPersonality relies on that answer. Close
 * undoes this and lets go of the host. The reference counting keeps the host alive while clients
 * hold this object, and the last methods call the host back by name.
 */
#include "personality/personality.h"

#include <array>

#include "framework/driver/configuration.h"
#include "framework/hosting/personality_protocol.h"
#include "framework/object/io_manager.h"
#include "framework/transport/visa_provider.h"

namespace mervon {

/// What asks for modes and sets one goes out in whichever mode the instrument is in. The exchange keeps the
/// commands of other threads out meanwhile.
class CPersonality::Preparation {
public:
    // The exchange is a member, so it begins before preparing_ is set and ends after the
    // destructor has cleared it. The flag is therefore changed only inside the exchange.
    explicit Preparation(CPersonality& personality) : personality_(personality), exchange_(personality.IO()) {
        personality_.preparing_ = true;
    }
    ~Preparation() { personality_.preparing_ = false; }

private:
    CPersonality& personality_;
    const CDriverIOManager::ExchangeScope exchange_;
};

CPersonality::CPersonality(IUnknown* outer)
    : CObjectModelRootNodeBase(outer), control_(*this), classInfo_(*this), tracer_(*this) {}

IUnknown* CPersonality::FindOwnInterface(const IID& iid) {
    if (iid == IDispatch::Iid) return &control_;
    if (iid == IProvideClassInfo::Iid) return &classInfo_;
    return CObjectModelRootNodeBase::FindOwnInterface(iid);
}

// ---- What the host calls by name

HRESULT CPersonality::InitializePersonality(const VARIANT* arguments) {
    ComPtr<IIviDriverSession> session;
    // The session is optional. It is queried before anything is stored, so a failure here leaves
    // the personality as it was.
    if (IUnknown* configuration = arguments[kConfigurationSession].punkVal) {
        const HRESULT hr = configuration->QueryInterface(IIviDriverSession::Iid, session.OutVoid());
        if (FAILED(hr)) return hr;
    }
    SetHost(arguments[kHostObject].punkVal);
    personalityName_ = Utf8(arguments[kPersonalityName].bstrVal);
    ioResourceDescriptor = Utf8(arguments[kIoResourceDescriptor].bstrVal);
    SetModel(Utf8(arguments[kInstrumentModel].bstrVal));
    flags.Cache = arguments[kCache].boolVal != VARIANT_FALSE;
    flags.InterchangeCheck = arguments[kInterchangeCheck].boolVal != VARIANT_FALSE;
    flags.QueryInstrumentStatus = arguments[kQueryInstrumentStatus].boolVal != VARIANT_FALSE;
    flags.RecordCoercions = arguments[kRecordCoercions].boolVal != VARIANT_FALSE;
    flags.RangeCheck = arguments[kRangeCheck].boolVal != VARIANT_FALSE;
    flags.Simulate = arguments[kSimulate].boolVal != VARIANT_FALSE;
    // The tracer's values are the tail of the arguments, laid out as SetTracerState receives them.
    tracer_.SetValues(arguments + kTracerState);
    return session ? ReadConfigStoreNames(*this, *session.Get()) : S_OK;
}

HRESULT CPersonality::InitializePersonalityVisaComIOProvider(const VARIANT* arguments) {
    const auto session = ComPtr(arguments[0].punkVal).As<IVisaSession>();
    const auto message = ComPtr(arguments[1].punkVal).As<IMessage>();
    const auto formattedIO = ComPtr(arguments[2].punkVal).As<IFormattedIO488>();
    return Provider().AdoptVisaComObjects(session.Get(), message.Get(), formattedIO.Get());
}

HRESULT CPersonality::FinalInitializePersonality() {
    initialized = true;
    const HRESULT hr = InitializeNode();
    // While simulating no instrument is asked, and installed_ keeps the value it had.
    if (FAILED(hr) || flags.Simulate) return hr;
    const Preparation preparation(*this);
    return IsPersonalityInstalled(installed_);
}

HRESULT CPersonality::SelectPersonality() {
    if (!installed_) return Errors().ReportError(Message::PersonalityNotInstalled);
    const Preparation preparation(*this);
    // The old selection ends before the mode is set, so a failure leaves none in force.
    selection_.End();
    // Read once, because the flag is atomic and may change meanwhile; SetMode and the selection
    // must go by the same value.
    const bool simulated = flags.Simulate;
    const HRESULT hr = simulated ? S_OK : SetMode();
    if (SUCCEEDED(hr)) selection_.Begin(simulated);
    return hr;
}

HRESULT CPersonality::SetMode() {
    std::string command;
    if (const HRESULT hr = GetSelectCommand(command); FAILED(hr)) return hr;
    // A command that is empty or blank means there is nothing to send, which counts as success.
    return Trim(command).empty() ? S_OK : IO().InstrPrintf(Trim(command));
}

HRESULT CPersonality::Close() {
    const std::lock_guard member(ObjectLock());
    // A second Close ends here, since the first one has cleared the flag.
    if (!initialized) return Errors().ReportError(Message::NotInitialized);
    Provider().Close();
    ReleaseChildObjects();
    Cache().RemoveAllCacheEntries();
    initialized = false;
    selection_.End();
    SetHost(nullptr);
    return S_OK;
}

void CPersonality::Reset() {
    const std::lock_guard member(ObjectLock());
    NotifyReset();
    InvalidateAllCacheEntries();
}

void CPersonality::InvalidateAllAttributes() {
    const std::lock_guard member(ObjectLock());
    InvalidateAllCacheEntries();
}

// ---- Who keeps whom

uint32_t CPersonality::CountUp() {
    // The lock covers the count, held_ and host_ together, so that a simultaneous CountDown or
    // SetHost cannot make the host's references go wrong. When the count goes from 1 to 2, held_
    // becomes true and the host may gain a reference; from 2 to 3 nothing changes.
    const std::lock_guard guard(hostLock_);
    const bool kept = KeepsHost();
    const uint32_t count = CObjectModelRootNodeBase::CountUp();
    held_ = count > 1;
    if (!kept && KeepsHost()) host_->AddRef();
    return count;
}

uint32_t CPersonality::CountDown() {
    std::unique_lock guard(hostLock_);
    const bool kept = KeepsHost();
    const uint32_t left = CObjectModelRootNodeBase::CountDown();
    held_ = left > 1;
    IUnknown* unused = kept && !KeepsHost() ? host_ : nullptr;
    // Unlocked first, because the release below may destroy this object and its lock. After it,
    // nothing but the local count is used.
    guard.unlock();
    if (unused) unused->Release();  // may destroy the host, and with it this object
    return left;
}

void CPersonality::SetHost(IUnknown* host) {
    std::unique_lock guard(hostLock_);
    IUnknown* unused = KeepsHost() ? host_ : nullptr;
    host_ = host;
    // The new host is referenced before the old one is released, so setting the same host again
    // cannot destroy it in between.
    if (KeepsHost()) host_->AddRef();
    guard.unlock();
    if (unused) unused->Release();
}

// ---- What the members need of the host

HRESULT CPersonality::InvokeHostByName(std::string_view name, std::span<const Variant> arguments) {
    std::unique_lock guard(hostLock_);
    // This reference keeps the host alive during the call even if SetHost replaces it. The call
    // runs without the lock, so the host is free to count references on this object meanwhile.
    const ComPtr<IUnknown> host = host_;
    guard.unlock();
    return InvokeByName(host.Get(), name, arguments);
}

HRESULT CPersonality::Select() {
    return InvokeHostByName("ActivatePersonality", std::array{Variant(personalityName_)});
}

void CPersonality::AddCoercionRecord(std::string_view record) {
    // The result is dropped: a record that the host does not take is no failure of the member that
    // caused it.
    InvokeHostByName("AddCoercionRecord", std::array{Variant(record)});
}

ComPtr<IXMLDOMElement> CPersonality::GetCurrentTraceElement() {
    // The host writes its answer through the by-reference argument into this pointer, which then
    // owns it. If it writes nothing, the pointer stays empty.
    ComPtr<IUnknown> element;
    std::array<Variant, 1> place;
    *place[0].Out() = {.vt = VT_BYREF | VT_UNKNOWN, .ppunkVal = element.Out()};
    InvokeHostByName("GetCurrentTraceElement", place);
    return element.As<IXMLDOMElement>();
}

void CPersonality::SetCurrentTraceElement(IXMLDOMElement* element) {
    InvokeHostByName("SetCurrentTraceElement", std::array{Variant(element)});
}

HRESULT CPersonality::CommitTraceData() {
    return InvokeHostByName("CommitTraceData");
}

}  // namespace mervon
