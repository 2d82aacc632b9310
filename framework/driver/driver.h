#pragma once

#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "framework/object/root.h"
#include "platform/store/store.h"

namespace mervon {

class CTraceOwner;
struct Option;

/// What every IVI driver answers: its flags, its session, its identity and its utility operations.
///
/// An operation takes the arguments of the interface member that it stands behind. The road has taken the
/// lock and tested the connection and the pointers before. The virtual ones are those that a host passes on
/// to its personalities.
class IIviDriverImpl : public CObjectModelRootNodeBase {
public:
    using CObjectModelRootNodeBase::CObjectModelRootNodeBase;

    // ---- IIviDriver
    virtual HRESULT Initialize(BSTR resourceName, VARIANT_BOOL idQuery, VARIANT_BOOL reset,
                               BSTR optionString) = 0;
    virtual HRESULT Close() = 0;
    HRESULT get_Initialized(VARIANT_BOOL* on);

    // ---- IIviDriverOperation
    HRESULT get_Cache(VARIANT_BOOL* on);
    virtual HRESULT put_Cache(VARIANT_BOOL on);
    HRESULT get_InterchangeCheck(VARIANT_BOOL* on);
    virtual HRESULT put_InterchangeCheck(VARIANT_BOOL on);
    HRESULT get_QueryInstrumentStatus(VARIANT_BOOL* on);
    virtual HRESULT put_QueryInstrumentStatus(VARIANT_BOOL on);
    HRESULT get_RangeCheck(VARIANT_BOOL* on);
    virtual HRESULT put_RangeCheck(VARIANT_BOOL on);
    HRESULT get_RecordCoercions(VARIANT_BOOL* on);
    virtual HRESULT put_RecordCoercions(VARIANT_BOOL on);
    HRESULT get_Simulate(VARIANT_BOOL* on);
    virtual HRESULT put_Simulate(VARIANT_BOOL on);
    HRESULT get_LogicalName(BSTR* name);
    HRESULT get_IoResourceDescriptor(BSTR* descriptor);
    HRESULT get_DriverSetup(BSTR* setup);
    virtual HRESULT InvalidateAllAttributes();
    HRESULT ClearInterchangeWarnings();
    HRESULT GetNextInterchangeWarning(BSTR* warning);
    virtual HRESULT ResetInterchangeCheck();
    HRESULT GetNextCoercionRecord(BSTR* record);
    /// Keeps the latest 1000 records. Personalities call it while another member holds the driver's lock.
    void AddCoercionRecord(std::string_view record);

    // ---- IIviComponentIdentity, IIviDriverIdentity
    HRESULT get_Description(BSTR* text);
    HRESULT get_Revision(BSTR* text);
    HRESULT get_Vendor(BSTR* text);
    HRESULT get_Identifier(BSTR* text);
    HRESULT get_GroupCapabilities(BSTR* text);
    HRESULT get_InstrumentManufacturer(BSTR* text);
    HRESULT get_InstrumentModel(BSTR* text);
    HRESULT get_InstrumentFirmwareRevision(BSTR* text);
    HRESULT get_SupportedInstrumentModels(BSTR* text);
    HRESULT get_SpecificationMajorVersion(int32_t* version);
    HRESULT get_SpecificationMinorVersion(int32_t* version);

    // ---- IIviDriverUtility
    virtual HRESULT Disable();
    HRESULT ErrorQuery(int32_t* code, BSTR* message);
    virtual HRESULT LockObject();
    virtual HRESULT Reset();
    virtual HRESULT ResetWithDefaults();
    HRESULT SelfTest(int32_t* result, BSTR* message);
    virtual HRESULT UnlockObject();

    // ---- IIviClassWrapper: no driver of this family wraps a C session
    HRESULT AttachToExistingCSession(int32_t handle);
    HRESULT get_NativeCHandle(int32_t* handle);

protected:
    /// Asks the instrument once in each session who it is.
    HRESULT ReadInstrumentIdentity();

    // In milliseconds
    virtual int32_t GetDisableTimeout() const { return 30000; }
    virtual int32_t GetResetTimeout() const { return 30000; }
    virtual int32_t GetSelfTestTimeout() const { return 30000; }

private:
    HRESULT ApplyInitialFlags();

    std::mutex coercionLock_;
    std::deque<std::string> coercionRecords_;
};

/// A driver that opens instruments: by an address or by a name of the configuration store, and with an option
/// string.
class CDriver : public IIviDriverImpl {
public:
    explicit CDriver(IUnknown* outer);
    ~CDriver() override;

    HRESULT Initialize(BSTR resourceName, VARIANT_BOOL idQuery, VARIANT_BOOL reset,
                       BSTR optionString) override;
    HRESULT Close() override;

    CTracer& Tracer() override;
    HRESULT GetTracerState(VARIANT_BOOL* on);
    /// Switches tracing while the driver runs: a trace that was switched off goes on in the same file.
    virtual HRESULT SetTracerState(VARIANT_BOOL on);

protected:
    /// Whether the connected instrument has the options that the driver cannot do without. A failure ends
    /// Initialize.
    virtual HRESULT CheckInstrumentOptions() { return S_OK; }
    /// The last step of Initialize, on the open session. A failure ends it too.
    virtual HRESULT FinishInitialize() { return S_OK; }
    /// May refuse an option string before any of it is applied.
    virtual HRESULT ValidateOptionString(std::string_view) { return S_OK; }

private:
    // ---- Initialize
    void ForgetSettings();
    HRESULT EstablishSettings(const std::string& resource, const std::string& optionString);
    HRESULT OpenInstrumentSession();
    HRESULT CheckModel();
    HRESULT ResetThroughMember();
    HRESULT CheckInterchange();
    void EndSession();

    // ---- What the configuration store says
    HRESULT LoadConfiguration(const std::string& resource);
    HRESULT LoadDriverConfiguration(IIviDriverSession& session);
    /// `Owner` is a driver session or a software module.
    template <class Owner>
    HRESULT LoadConfigurableInitialSettings(Owner& owner);

    // ---- What the option string says
    HRESULT ProcessOptionString(std::string_view text);
    HRESULT ProcessInitOption(const Option& option);
    HRESULT ParseDriverSetup(std::string_view text);
    HRESULT ApplyDriverSetupOption(const Option& option);
    HRESULT BadValue(const Option& option);

    std::unique_ptr<CTraceOwner> tracer_;
    std::string storeFault_;  ///< why the configuration store could not be read
};

}  // namespace mervon
