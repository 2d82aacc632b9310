#pragma once

#include <atomic>

#include "framework/hosting/personality_host.h"
#include "framework/hosting/selection.h"
#include "framework/road/bodies.h"
#include "host/clearings.h"
#include "mervon/host.h"
#include "mervon/visa.h"

namespace mervon {

/// The analyzer driver. Its operations stand behind the members that are more than data, and take their
/// arguments.
class Mervon final : public CPersonalityHost {
public:
    using CPersonalityHost::CPersonalityHost;

    HRESULT Close() override;
    /// For a command that may change the instrument's mode, within the exchange that sends it.
    void ForgetMode();
    /// Whether the instrument has what the LXI members need.
    bool LxiOptionPresent() const { return lxiOptionPresent_; }
    void NoteEventLogCleared() { ++eventLogClearings_; }
    /// Waits as a client would do it, so that the trace and errors show the wait.
    HRESULT WaitAsClient(int32_t maxTimeMilliseconds);

    // ---- IMervonPersonality
    HRESULT Personality_Select(BSTR name, IUnknown** personality);
    HRESULT Personality_GetPersonalityNames(SAFEARRAY** names);

    // ---- IMervonStatus
    HRESULT ConfigureServiceRequest(MervonSRQReasonEnum reason);
    HRESULT QueryStatusRegister(MervonStatusRegisterEnum which, MervonStatusSubRegisterEnum part,
                                int32_t* value);
    HRESULT PrintStatusRegister(MervonStatusRegisterEnum which, MervonStatusSubRegisterEnum part,
                                int32_t value);
    HRESULT QuerySerialPoll(int32_t* status);

    // ---- IMervonSystem, IMervonCatalog
    HRESULT DisableLocalControls();
    HRESULT EnableLocalControls();
    HRESULT GetScreenImage(SAFEARRAY** image);
    HRESULT GetState(SAFEARRAY** state);
    HRESULT PutState(SAFEARRAY** state);
    HRESULT WaitForOperationComplete(int32_t maxTimeMilliseconds);
    HRESULT QuerySerialNumber(BSTR* number);
    HRESULT QueryTimeoutMilliseconds(int32_t* timeout);
    HRESULT ApplyTimeoutMilliseconds(int32_t timeout);
    HRESULT get_DirectIO(IFormattedIO488** io);
    HRESULT GetInstrPersonalityNames(SAFEARRAY** names);

protected:
    IUnknown* FindOwnInterface(const IID& iid) override;
    void OnReset() override { saSelection_.End(); }
    HRESULT CheckInstrumentOptions() override;
    HRESULT CheckModelHas(std::string_view personality) override;
    HRESULT GetRepCapNames(const ItemClassRecord& itemClass, std::vector<ItemName>& names) override;
    int32_t GetDisableTimeout() const override { return 20000; }
    int32_t GetResetTimeout() const override { return 20000; }
    int32_t GetSelfTestTimeout() const override { return 60000; }

private:
    class Clearings final : public Facet<IClearings> {
    public:
        using Facet::Facet;
        uint32_t TimesCleared(const IID& source) override;
    };

    /// The driver as its clients see it: a call through it is traced and reported as a member of its own.
    template <class Interface>
    ComPtr<Interface> AsClient() {
        ComPtr<Interface> self;
        QueryInterface(Interface::Iid, self.OutVoid());
        return self;
    }

    /// `refusal` goes into the error where the connection is no GPIB.
    HRESULT FindGpib(std::string_view refusal, ComPtr<IGpib>& gpib);
    HRESULT ReadScreenImage(std::string_view query, SAFEARRAY** image);

    /// The personality named "SA", for as long as its selection holds: it is asked for with every call of the
    /// class interfaces. No reference: a second one of the host's would count as a client's.
    IUnknown* saPersonality_ = nullptr;
    Selection saSelection_{*this};
    bool lxiOptionPresent_ = false;
    std::atomic<uint32_t> eventLogClearings_ = 0;
    Clearings clearings_{*this};
};

}  // namespace mervon
