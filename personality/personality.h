#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "framework/dispatch.h"
#include "framework/root.h"

namespace mervon {

class CPersonality;
class CTraceUser;

/// The operations by which the host drives a personality. It takes no lock, so that the host can select a
/// personality that is just asking for it.
class IPersonalityDispatchImpl final : public NamedDispatch<CPersonality> {
public:
    explicit IPersonalityDispatchImpl(CPersonality& personality);
};

/// The root of a measurement personality. It works on the host's instrument session and with the host's
/// settings; the host creates it, selects it and closes it.
class CPersonality : public CObjectModelRootNodeBase {
public:
    explicit CPersonality(IUnknown* outer);
    ~CPersonality() override;

    // ---- What the host calls by name
    HRESULT InitializePersonality(const VARIANT* arguments);
    HRESULT InitializePersonalityVisaComIOProvider(IUnknown* session, IUnknown* message,
                                                   IUnknown* formattedIO);
    HRESULT FinalInitializePersonality();
    HRESULT SelectPersonality();
    HRESULT DeSelectPersonality();
    HRESULT Close();
    HRESULT Reset();
    HRESULT Cache(bool on);
    HRESULT InvalidateAllAttributes();
    HRESULT ResetInterchangeCheck();

    // ---- What the members need of the host
    bool IsSelected() override { return selected_; }
    HRESULT Select() override;
    CTracer& Tracer() override;
    void AddCoercionRecord(std::string_view record);

protected:
    /// The command that switches the instrument to this personality's mode; empty when none is to be sent.
    virtual std::string GetSelectCommand() = 0;
    /// Whether the instrument has this personality's mode. It is asked once, when the host is connected.
    virtual bool IsPersonalityInstalled() { return true; }

    IUnknown* FindOwnInterface(const IID& iid) override;

private:
    /// E_POINTER unless the personality has a host.
    HRESULT InvokeHostByName(std::string_view name, std::span<const Variant> arguments = {});

    IPersonalityDispatchImpl control_;
    std::unique_ptr<CTraceUser> tracer_;
    std::atomic<bool> installed_ = true;
    std::atomic<bool> selected_ = false;
    std::string personalityName_;

    /// Guards the pointer alone: members ask the host on their threads while it closes the personality.
    std::mutex hostLock_;
    ComPtr<IUnknown> host_;
};

}  // namespace mervon
