#include "framework/driver/driver.h"

#include <utility>

#include "framework/object/io_manager.h"
#include "framework/support/reply.h"
#include "framework/tables/deliverable.h"

namespace mervon {
namespace {

constexpr std::string_view kErrorQueryCommand = "SYST:ERR?";
constexpr std::string_view kClearStatusCommand = "*CLS";
constexpr std::string_view kResetCommand = "*RST;*OPC?";
constexpr std::string_view kSelfTestCommand = "*TST?";

constexpr size_t kMostCoercionRecords = 1000;

HRESULT Give(VARIANT_BOOL* out, bool on) {
    *out = VariantBool(on);
    return S_OK;
}

HRESULT Give(int32_t* out, int32_t number) {
    *out = number;
    return S_OK;
}

HRESULT Give(BSTR* out, std::string_view text) {
    *out = Bstr(text).Detach();
    return S_OK;
}

/// A message parameter goes in and out: what the client left in it is freed.
void Clear(BSTR* text) {
    SysFreeString(std::exchange(*text, nullptr));
}

std::optional<int32_t> ParseCode(std::string_view reply) {
    const std::optional<int64_t> number = ParseWhole(reply);
    if (!number || !std::in_range<int32_t>(*number)) return std::nullopt;
    return static_cast<int32_t>(*number);
}

/// The quoted text that follows the code and its comma at once.
std::string ErrorText(std::string_view reply) {
    const size_t comma = reply.find(',');
    const std::string_view rest = comma == reply.npos ? "" : reply.substr(comma + 1);
    return rest.starts_with('"') ? FirstField(rest) : "";
}

}  // namespace

// ---- Flags

HRESULT IIviDriverImpl::get_Initialized(VARIANT_BOOL* on) {
    return Give(on, initialized);
}

HRESULT IIviDriverImpl::get_Cache(VARIANT_BOOL* on) {
    return Give(on, flags.Cache);
}

HRESULT IIviDriverImpl::put_Cache(VARIANT_BOOL on) {
    flags.Cache = on != VARIANT_FALSE;
    if (!on) InvalidateAllAttributes();
    return S_OK;
}

HRESULT IIviDriverImpl::get_InterchangeCheck(VARIANT_BOOL* on) {
    return Give(on, flags.InterchangeCheck);
}

HRESULT IIviDriverImpl::put_InterchangeCheck(VARIANT_BOOL on) {
    if (on)
        return Errors().ReportError(Message::ValueNotSupported,
                                    {"VARIANT_TRUE", "bInterchangeCheck", "put_InterchangeCheck"});
    flags.InterchangeCheck = false;
    return S_OK;
}

HRESULT IIviDriverImpl::get_QueryInstrumentStatus(VARIANT_BOOL* on) {
    return Give(on, flags.QueryInstrumentStatus);
}

HRESULT IIviDriverImpl::put_QueryInstrumentStatus(VARIANT_BOOL on) {
    flags.QueryInstrumentStatus = on != VARIANT_FALSE;
    return on && !flags.Simulate ? IO().InstrWrite(kClearStatusCommand) : S_OK;
}

HRESULT IIviDriverImpl::get_RangeCheck(VARIANT_BOOL* on) {
    return Give(on, flags.RangeCheck);
}

HRESULT IIviDriverImpl::put_RangeCheck(VARIANT_BOOL on) {
    flags.RangeCheck = on != VARIANT_FALSE;
    return S_OK;
}

HRESULT IIviDriverImpl::get_RecordCoercions(VARIANT_BOOL* on) {
    return Give(on, flags.RecordCoercions);
}

HRESULT IIviDriverImpl::put_RecordCoercions(VARIANT_BOOL on) {
    flags.RecordCoercions = on != VARIANT_FALSE;
    return S_OK;
}

HRESULT IIviDriverImpl::get_Simulate(VARIANT_BOOL* on) {
    return Give(on, flags.Simulate);
}

HRESULT IIviDriverImpl::put_Simulate(VARIANT_BOOL on) {
    if (!on && initialFlags.Simulate) return Errors().ReportError(Message::CannotChangeSimulationState);
    flags.Simulate = on != VARIANT_FALSE;
    return S_OK;
}

HRESULT IIviDriverImpl::ApplyInitialFlags() {
    struct Flag {
        HRESULT (IIviDriverImpl::*put)(VARIANT_BOOL on);
        std::atomic<bool> InherentFlags::*initial;
    };
    constexpr Flag all[] = {
        {&IIviDriverImpl::put_Cache, &InherentFlags::Cache},
        {&IIviDriverImpl::put_InterchangeCheck, &InherentFlags::InterchangeCheck},
        {&IIviDriverImpl::put_QueryInstrumentStatus, &InherentFlags::QueryInstrumentStatus},
        {&IIviDriverImpl::put_RangeCheck, &InherentFlags::RangeCheck},
        {&IIviDriverImpl::put_RecordCoercions, &InherentFlags::RecordCoercions},
        {&IIviDriverImpl::put_Simulate, &InherentFlags::Simulate},
    };
    for (const Flag& flag : all) {
        const HRESULT hr = (this->*flag.put)(VariantBool(initialFlags.*flag.initial));
        if (FAILED(hr)) return hr;
    }
    return S_OK;
}

// ---- The session

HRESULT IIviDriverImpl::get_LogicalName(BSTR* name) {
    return Give(name, logicalName);
}

HRESULT IIviDriverImpl::get_IoResourceDescriptor(BSTR* descriptor) {
    return Give(descriptor, ioResourceDescriptor);
}

HRESULT IIviDriverImpl::get_DriverSetup(BSTR* setup) {
    return Give(setup, driverSetup);
}

HRESULT IIviDriverImpl::InvalidateAllAttributes() {
    InvalidateAllCacheEntries();
    return S_OK;
}

// ---- Interchange checking

HRESULT IIviDriverImpl::ClearInterchangeWarnings() {
    return Errors().ReportError(Message::MethodNotSupported, {"ClearInterchangeWarnings"});
}

HRESULT IIviDriverImpl::GetNextInterchangeWarning(BSTR* warning) {
    *warning = nullptr;
    return Errors().ReportError(Message::MethodNotSupported, {"GetNextInterchangeWarning"});
}

HRESULT IIviDriverImpl::ResetInterchangeCheck() {
    return Errors().ReportError(Message::MethodNotSupported, {"ResetInterchangeCheck"});
}

// ---- Coercion records

HRESULT IIviDriverImpl::GetNextCoercionRecord(BSTR* record) {
    const std::lock_guard guard(coercionLock_);
    if (!flags.RecordCoercions || coercionRecords_.empty()) return Give(record, "");
    const HRESULT hr = Give(record, coercionRecords_.front());
    if (SUCCEEDED(hr)) coercionRecords_.pop_front();
    return hr;
}

void IIviDriverImpl::AddCoercionRecord(std::string_view record) {
    const std::lock_guard guard(coercionLock_);
    if (coercionRecords_.size() == kMostCoercionRecords) coercionRecords_.pop_front();
    coercionRecords_.emplace_back(record);
}

// ---- Identity

HRESULT IIviDriverImpl::get_Description(BSTR* text) {
    return Give(text, ThisDeliverable().description);
}

HRESULT IIviDriverImpl::get_Revision(BSTR* text) {
    return Give(text, ThisDeliverable().revision);
}

HRESULT IIviDriverImpl::get_Vendor(BSTR* text) {
    return Give(text, ThisDeliverable().vendor);
}

HRESULT IIviDriverImpl::get_Identifier(BSTR* text) {
    return Give(text, ThisDeliverable().name);
}

HRESULT IIviDriverImpl::get_GroupCapabilities(BSTR* text) {
    return Give(text, ThisDeliverable().groupCapabilities);
}

HRESULT IIviDriverImpl::get_InstrumentManufacturer(BSTR* text) {
    return Give(text, flags.Simulate ? ThisDeliverable().vendor : instrumentManufacturer);
}

HRESULT IIviDriverImpl::get_InstrumentModel(BSTR* text) {
    return Give(text, Model());
}

HRESULT IIviDriverImpl::get_InstrumentFirmwareRevision(BSTR* text) {
    return Give(text, flags.Simulate ? "Sim" + std::string(ThisDeliverable().revision) : firmwareRevision);
}

HRESULT IIviDriverImpl::get_SupportedInstrumentModels(BSTR* text) {
    std::string models;
    for (const SupportedModelEntry& entry : ThisDeliverable().models.Entries()) {
        if (!models.empty()) models += ',';
        models += entry.model;
    }
    return Give(text, models);
}

HRESULT IIviDriverImpl::get_SpecificationMajorVersion(int32_t* version) {
    return Give(version, 1);
}

HRESULT IIviDriverImpl::get_SpecificationMinorVersion(int32_t* version) {
    return Give(version, 0);
}

HRESULT IIviDriverImpl::ReadInstrumentIdentity() {
    if (flags.Simulate || identityRead) return S_OK;
    std::string reply;
    const HRESULT hr = IO().InstrQuery("*IDN?", &reply, 1024);
    if (FAILED(hr)) return hr;

    const std::vector<std::string> fields = Fields(reply, 4);
    instrumentManufacturer = Trim(fields[0]);
    SetModel(std::string(Trim(fields[1])));
    serialNumber = Trim(fields[2]);
    firmwareRevision = Trim(fields[3]);
    identificationReply = reply;
    identityRead = true;
    return hr;
}

// ---- Utility operations

HRESULT IIviDriverImpl::Disable() {
    int32_t complete = 0;
    return flags.Simulate ? S_OK : IO().InstrQuery(kResetCommand, &complete, GetDisableTimeout());
}

HRESULT IIviDriverImpl::Reset() {
    int32_t complete = 0;
    const HRESULT hr = flags.Simulate ? S_OK : IO().InstrQuery(kResetCommand, &complete, GetResetTimeout());
    // Nobody knows what a failed reset has changed in the instrument.
    NotifyReset();
    InvalidateAllCacheEntries();
    return hr;
}

HRESULT IIviDriverImpl::ResetWithDefaults() {
    const HRESULT hr = IIviDriverImpl::Reset();
    return FAILED(hr) ? hr : ApplyInitialFlags();
}

HRESULT IIviDriverImpl::SelfTest(int32_t* result, BSTR* message) {
    Clear(message);
    *result = 0;
    if (!flags.Simulate) {
        std::string reply;
        const HRESULT hr = IO().InstrQuery(kSelfTestCommand, &reply, 100, GetSelfTestTimeout());
        if (FAILED(hr)) return hr;
        const std::optional<int32_t> number = ParseCode(reply);
        if (!number) return Errors().ReportError(Message::UnexpectedResponse);
        *result = *number;
    }
    return Give(message, *result == 0 ? "Selftest passed" : "Selftest failed");
}

HRESULT IIviDriverImpl::ErrorQuery(int32_t* code, BSTR* message) {
    Clear(message);
    *code = 0;
    if (flags.Simulate) return Give(message, "No error.");

    std::string reply;
    const HRESULT hr = IO().InstrQuery(kErrorQueryCommand, &reply, 1023, kKeepTimeout, false);
    if (FAILED(hr)) return hr;
    const std::optional<int32_t> number = ParseCode(reply);
    *code = number.value_or(0);
    const std::string text = ErrorText(reply);
    if (!number || text.empty()) return Errors().ReportError(Message::UnexpectedResponse);
    return Give(message, text);
}

HRESULT IIviDriverImpl::LockObject() {
    return Errors().ReportError(Message::MethodNotSupported, {"LockObject"});
}

HRESULT IIviDriverImpl::UnlockObject() {
    return Errors().ReportError(Message::MethodNotSupported, {"UnlockObject"});
}

// ---- C sessions

HRESULT IIviDriverImpl::AttachToExistingCSession(int32_t) {
    return Errors().ReportError(Message::MethodNotSupported, {"AttachToExistingCSession"});
}

HRESULT IIviDriverImpl::get_NativeCHandle(int32_t* handle) {
    *handle = 0;
    return Errors().ReportError(Message::PropertyNotSupported, {"get_NativeCHandle"});
}

}  // namespace mervon
