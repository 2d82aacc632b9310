#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "framework/driver/driver.h"
#include "framework/hosting/dispatch.h"
#include "framework/hosting/interruption.h"
#include "framework/object/class_info.h"
#include "platform/store/store.h"

namespace mervon {

class CPersonalityHost;

/// A personality that is installed for this host.
struct PersonalityInfo {
    CLSID Clsid{};
    std::string PersonalityID;
    std::string PersonalityName;
    bool IOProviderInitialized = false;  ///< it has the host's instrument session
    ComPtr<IUnknown> Object{};           ///< null until its first use
};

/// What personalities ask of their host: to be selected, and to share its coercion records and its trace.
/// It takes no lock, because a personality calls while the host may be calling it.
class IPersonalityHostDispatchImpl final : public NamedDispatch<CPersonalityHost> {
public:
    explicit IPersonalityHostDispatchImpl(CPersonalityHost& host);
};

/// A driver that finds measurement personalities, shares its instrument session with them and keeps them in
/// step with itself. Each lives in a library of its own and is created on its first use.
class CPersonalityHost : public CDriver {
public:
    explicit CPersonalityHost(IUnknown* outer);

    /// Makes the personality the selected one, in one exchange with the instrument. The caller may ask for
    /// the object with a reference of its own.
    HRESULT ActivatePersonality(std::string_view name, IUnknown** personality = nullptr);
    /// The names that can be activated, whether the personalities are created yet or not.
    std::vector<std::string> PersonalityNames();

    // Each of these acts on the host first and then on every created personality, up to the first failure.
    HRESULT Disable() override;
    HRESULT Reset() override;
    HRESULT ResetWithDefaults() override;
    HRESULT InvalidateAllAttributes() override;
    HRESULT put_Cache(VARIANT_BOOL on) override;
    HRESULT put_InterchangeCheck(VARIANT_BOOL on) override;
    HRESULT put_QueryInstrumentStatus(VARIANT_BOOL on) override;
    HRESULT put_RangeCheck(VARIANT_BOOL on) override;
    HRESULT put_RecordCoercions(VARIANT_BOOL on) override;
    HRESULT put_Simulate(VARIANT_BOOL on) override;
    HRESULT SetTracerState(VARIANT_BOOL on) override;

    /// Closes the personalities before the host. One that fails keeps the host open; the next Close goes on
    /// with it.
    HRESULT Close() override;

protected:
    HRESULT FinishInitialize() override { return DiscoverPersonalities(); }
    /// Refuses a personality that the connected model cannot have.
    virtual HRESULT CheckModelHas(std::string_view) { return S_OK; }
    /// After a selection that failed nobody knows the instrument's mode. Leaves the reason for the client.
    void DeSelectAllPersonalities();

    IUnknown* FindOwnInterface(const IID& iid) override;
    bool OwnInterfaceSupportsErrorInfo(const IID& iid) override;

private:
    class Interruption final : public Facet<IInterruption> {
    public:
        using Facet::Facet;
        HRESULT get_Personality(BSTR name, IUnknown** personality) override;
    };

    HRESULT DiscoverPersonalities();
    HRESULT AddDiscoveredPersonality(IIviConfigStore& store, const CLSID& clsid);

    HRESULT CreatePersonality(PersonalityInfo& personality);
    HRESULT InitializePersonality(const PersonalityInfo& personality);
    void InitializePersonalityIOProvider(PersonalityInfo& personality);
    HRESULT SelectPersonality(const PersonalityInfo& chosen);
    HRESULT DeSelectPersonalities(std::string_view spared);

    std::optional<PersonalityInfo> FindPersonality(std::string_view name);
    void StorePersonality(const PersonalityInfo& personality);
    void ForgetPersonalities();
    std::vector<PersonalityInfo> CreatedPersonalities();
    // `own` is the result of the host's own step: what the host refuses, the personalities never hear of.
    HRESULT InvokeAllPersonalities(HRESULT own, std::string_view name,
                                   std::span<const Variant> arguments = {});
    HRESULT BroadcastToPersonalities(HRESULT own, std::string_view name, VARIANT_BOOL value);

    IPersonalityHostDispatchImpl callbacks_;
    Interruption interruption_{*this};
    ClassInfo classInfo_;
    /// Guards the map alone and is never held during a call, since a personality may call back on any thread.
    std::mutex personalitiesLock_;
    std::map<std::string, PersonalityInfo, std::less<>> personalities_;
};

}  // namespace mervon
