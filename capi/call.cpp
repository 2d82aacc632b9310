/*
 * Finds the object that has a member, runs the caller's work on it and turns the outcome into a
 * ViStatus. Run goes from the session to the owner, then to the wanted interface and, if the
 * target has an item getter, to the item that the selector names. A step that fails ends the call
 * with its status. CallOnce goes the same way, but keeps the text in the session until a buffer
 * has taken it or its source is cleared.
 */
#include "capi/call.h"

#include "capi/session.h"
#include "framework/hosting/interruption.h"
#include "host/clearings.h"
#include "mervon/host.h"
#include "platform/ivi/ivi_session.h"

namespace mervon::capi {

namespace {

constexpr ViStatus kBadlyFormedSelector = Status(0xBFFA0066);

/// Colons part the levels of a selector; only the first level counts here. Empty levels are skipped, but an
/// empty selector names the item with the empty name. Nothing for a selector that is all colons.
std::optional<std::string> FirstName(ViConstString selector) {
    // "::EVMError:x" gives "EVMError": the name starts at 2 and the next colon is at 10, so 8
    // characters are taken. Without a further colon the length is too large, and substr stops at
    // the end.
    const std::string_view text = selector ? selector : "";
    if (text.empty()) return "";
    const size_t start = text.find_first_not_of(':');
    if (start == text.npos) return std::nullopt;
    return std::string(text.substr(start, text.find(':', start) - start));
}

HRESULT Select(const CSession& session, BSTR name, ComPtr<IUnknown>& personality) {
    ComPtr<IMervonPersonality> personalities;
    const HRESULT hr = session.driver->QueryInterface(IMervonPersonality::Iid, personalities.OutVoid());
    return FAILED(hr) ? hr : personalities->Select(name, personality.Out());
}

HRESULT GetForAbort(const CSession& session, BSTR name, ComPtr<IUnknown>& personality) {
    const auto host = session.driver.As<IInterruption>();
    // Without IInterruption, or when it succeeds but gives no personality, the empty pointer sends
    // the call on to Select.
    const HRESULT hr = host ? host->get_Personality(name, personality.Out()) : S_OK;
    if (FAILED(hr)) return hr;
    SetErrorInfo(0, nullptr);  // as Select does: an old text is not this call's
    return personality ? hr : Select(session, name, personality);
}

/// The object whose interfaces have the members: the driver itself, or the personality, which is selected
/// every time but for Abort.
HRESULT GetOwner(const CSession& session, const Target& target, ComPtr<IUnknown>& owner) {
    if (!target.owner.personality) {
        owner = session.driver;
        return S_OK;
    }
    const Bstr name(std::string_view(target.owner.personality));
    return target.aborts ? GetForAbort(session, name.Get(), owner) : Select(session, name.Get(), owner);
}

ViStatus RunOn(const ComPtr<IUnknown>& owner, ViSession session, const Target& target, Work work) {
    MemberCall call(session, target.hostStatuses ? kHost : target.owner);
    ComPtr<IUnknown> found;
    if (!call.Succeeded(owner->QueryInterface(target.iid, found.OutVoid()))) return call.Status();
    if (!target.item) {
        work(call, found.Get());
        return call.Status();
    }

    const std::optional<std::string> name = FirstName(target.selector);
    if (!name)
        return Refuse(session, kBadlyFormedSelector, "The repeated capability selector is badly-formed.");
    ComPtr<IUnknown> item;
    // GetItem turns a missing item into E_POINTER, so after a success `work` gets a real object.
    if (call.Succeeded(target.item(found.Get(), Bstr(std::string_view(*name)).Get(), item.Out())))
        work(call, item.Get());
    return call.Status();
}

ViStatus RunInSession(ViSession handle, const Target& target, Work work) {
    ComPtr<CSession> session;
    if (const ViStatus status = GetSession(handle, session); status != VI_SUCCESS) return status;
    ComPtr<IUnknown> owner;
    const HRESULT hr = GetOwner(*session.Get(), target, owner);
    // Selecting a personality is the host's business, so its result is mapped with kHost and not
    // with the target's owner. Anything but VI_SUCCESS ends the call before the member runs.
    const ViStatus status = target.owner.personality ? MapStatus(kHost, handle, hr) : VI_SUCCESS;
    return status != VI_SUCCESS ? status : RunOn(owner, handle, target, work);
}

ViStatus RunWithoutSession(const Target& target, Work work) {
    ComPtr<IUnknown> driver;
    const HRESULT hr = CreateDriverObject(driver);
    return FAILED(hr) ? MapStatus(kHost, VI_NULL, hr) : RunOn(driver, VI_NULL, target, work);
}

uint32_t TimesCleared(const CSession& session, const IID& source) {
    const auto clearings = session.driver.As<IClearings>();
    return clearings ? clearings->TimesCleared(source) : 0;
}

/// Keeps what the member gives.
struct KeptText {
    std::optional<std::string>& kept;
    Bstr text = {};

    operator BSTR*() { return text.Out(); }
    // CallOn copies outputs only after the member succeeded, so `kept` stays empty after a
    // failure. CallOnce relies on that.
    ViStatus CopyOut() const {
        kept = text.Utf8();
        return VI_SUCCESS;
    }
};

}  // namespace

ViStatus Run(ViSession session, const Target& target, Work work) noexcept {
    return GuardedCall(session, [&] {
        // These two exceptions have messages of their own, so they are caught before they reach
        // GuardedCall.
        try {
            if (session == VI_NULL && target.sessionless) return RunWithoutSession(target, work);
            return RunInSession(session, target, work);
        } catch (const MissingArray&) {
            return Refuse(session, kNullPointer, "An array argument is a null pointer.");
        } catch (const WrongArray&) {
            return Refuse(session, kFailure,
                          "The personality returned an array of another kind than this function has.");
        }
    });
}

ViStatus CallOnce(ViSession handle, const IID& iid, NextText next, ViInt32 bufferSize, ViChar* buffer) {
    return GuardedCall(handle, [&] {
        ComPtr<CSession> session;
        ViStatus status = GetSession(handle, session);
        if (status != VI_SUCCESS) return status;
        // Held during the member's call too, so that a second thread waits and cannot fetch
        // another text over one that is still untaken.
        const std::lock_guard lock(session->untakenLock);
        auto& [text, timesCleared] = session->untaken[iid];
        if (timesCleared != TimesCleared(*session.Get(), iid)) text.reset();
        if (!text) {
            KeptText kept{text};
            status = CallOn(handle, {kHost, iid}, next, kept);
            // A warning still brings a text, so the text is tested and not the status.
            if (!text) return status;
            timesCleared = TimesCleared(*session.Get(), iid);
        }
        const ViStatus copied = CopyText(text->c_str(), bufferSize, buffer);
        // Any other result of the copy leaves the text for the next call. An empty text is dropped
        // regardless, or it would be given again in place of the next one.
        if (copied == VI_SUCCESS || text->empty()) text.reset();
        return status != VI_SUCCESS ? status : copied;
    });
}

}  // namespace mervon::capi
