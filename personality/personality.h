#pragma once

#include <atomic>
#include <mutex>
#include <string>
#include <string_view>

#include "framework/hosting/dispatch.h"
#include "framework/hosting/selection.h"
#include "framework/object/class_info.h"
#include "framework/object/root.h"
#include "framework/trace/tracer.h"

namespace mervon {

class CPersonality;

/// The operations by which the host drives a personality. It takes no lock, so that the host can select a
/// personality that is just asking for it.
class IPersonalityDispatchImpl final : public NamedDispatch<CPersonality> {
public:
    explicit IPersonalityDispatchImpl(CPersonality& personality);
};

/// The root of a measurement personality. It works on the host's instrument session and with the host's
/// settings; the host creates it, selects it and closes it.
class CPersonality : public CObjectModelRootNodeBase, private PersonalityHostCallbacks {
public:
    explicit CPersonality(IUnknown* outer);
    ~CPersonality() override { SetHost(nullptr); }

    // ---- What the host calls by name. It may do so while a member is running on another thread: what
    // members use besides their flags is changed under the object's lock.
    HRESULT InitializePersonality(const VARIANT* arguments);
    HRESULT InitializePersonalityVisaComIOProvider(const VARIANT* arguments);
    HRESULT FinalInitializePersonality();
    HRESULT SelectPersonality();
    void DeSelectPersonality() { selection_.End(); }
    HRESULT Close();
    void Reset();
    void InvalidateAllAttributes();

    // ---- What the members need of the host
    bool IsSelected() override { return preparing_ || selection_.Holds(); }
    bool MaySend() override { return preparing_ || selection_.HasSetMode(); }
    HRESULT Select() override;
    CTracer& Tracer() override { return tracer_; }
    void AddCoercionRecord(std::string_view record);

protected:
    // Neither is asked while simulating.
    /// The command that switches the instrument to this personality's mode; empty when none is to be sent.
    virtual HRESULT GetSelectCommand(std::string& command) = 0;
    /// Whether the instrument has this personality's mode. A personality that cannot find out is not created,
    /// so that its next use asks again.
    virtual HRESULT IsPersonalityInstalled(bool& installed) {
        installed = true;
        return S_OK;
    }

    IUnknown* FindOwnInterface(const IID& iid) override;

private:
    class Preparation;

    HRESULT SetMode();

    ComPtr<IXMLDOMElement> GetCurrentTraceElement() override;
    void SetCurrentTraceElement(IXMLDOMElement* element) override;
    HRESULT CommitTraceData() override;

    // The host has the first reference to its personality. Only others, of clients, keep the host alive:
    // otherwise the two would keep each other for ever when nobody closes the session.
    uint32_t CountUp() override;
    uint32_t CountDown() override;
    /// Under the lock.
    bool KeepsHost() const { return host_ && (IsAggregated() || held_); }
    void SetHost(IUnknown* host);

    /// E_POINTER unless the personality has a host.
    HRESULT InvokeHostByName(std::string_view name, std::span<const Variant> arguments = {});

    IPersonalityDispatchImpl control_;
    ClassInfo classInfo_;
    CTraceUser tracer_;
    bool installed_ = true;
    Selection selection_{*this};
    std::atomic<bool> preparing_ = false;
    std::string personalityName_;

    /// Guards what follows alone: members ask the host on their threads while it closes the personality.
    std::mutex hostLock_;
    IUnknown* host_ = nullptr;
    bool held_ = false;  ///< by others than the host
};

}  // namespace mervon
