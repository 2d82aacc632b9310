#include "capi/call.h"

#include "capi/session.h"
#include "platform/ivi/ivi_session.h"

namespace mervon::capi {

namespace {

constexpr ViStatus kBadlyFormedSelector = Status(0xBFFA0066);

/// Colons part the levels of a selector; only the first level counts here. Empty levels are skipped, but an
/// empty selector names the item with the empty name. Nothing for a selector that is all colons.
std::optional<std::string> FirstName(ViConstString selector) {
    const std::string_view text = selector ? selector : "";
    if (text.empty()) return "";
    const size_t start = text.find_first_not_of(':');
    if (start == text.npos) return std::nullopt;
    return std::string(text.substr(start, text.find(':', start) - start));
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
    if (call.Succeeded(target.item(found.Get(), Bstr(std::string_view(*name)).Get(), item.Out())))
        work(call, item.Get());
    return call.Status();
}

/// Keeps what the member gives.
struct KeptText {
    std::optional<std::string>& kept;
    Bstr text = {};

    operator BSTR*() { return text.Out(); }
    ViStatus CopyOut() const {
        kept = text.Utf8();
        return VI_SUCCESS;
    }
};

}  // namespace

ViStatus Run(ViSession session, const Target& target, Work work) noexcept {
    return GuardedCall(session, [&] {
        ComPtr<IUnknown> owner;
        if (session == VI_NULL && target.sessionless) {
            if (const HRESULT hr = CreateDriverObject(owner); FAILED(hr))
                return MapStatus(kHost, session, hr);
        } else if (const ViStatus status = GetOwner(session, target.owner, owner); status != VI_SUCCESS) {
            return status;
        }
        try {
            return RunOn(owner, session, target, work);
        } catch (const MissingArray&) {
            return Refuse(session, kNullPointer, "An array argument is a null pointer.");
        }
    });
}

ViStatus CallOnce(ViSession handle, const IID& iid, NextText next, ViInt32 bufferSize, ViChar* buffer) {
    return GuardedCall(handle, [&] {
        ComPtr<CSession> session;
        ViStatus status = GetSession(handle, session);
        if (status != VI_SUCCESS) return status;
        const std::lock_guard lock(session->untakenLock);
        std::optional<std::string>& text = session->untaken[iid];
        if (!text) {
            KeptText kept{text};
            status = CallOn(handle, {kHost, iid}, next, kept);
            if (!text) return status;
        }
        const ViStatus copied = CopyText(text->c_str(), bufferSize, buffer);
        if (copied == VI_SUCCESS || text->empty()) text.reset();
        return status != VI_SUCCESS ? status : copied;
    });
}

}  // namespace mervon::capi
