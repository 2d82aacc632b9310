#include "mervon/error.h"
#include "mervon/object.h"
#include "platform/base/per_thread.h"

using namespace mervon;

namespace {

HRESULT Store(Bstr& place, const char16_t* text) {
    *place.Out() = SysAllocString(text ? text : u"");
    return place.Get() ? S_OK : E_OUTOFMEMORY;
}

HRESULT HandOut(const Bstr& text, BSTR* out) {
    if (!out) return E_POINTER;
    *out = SysAllocStringLen(text.Get(), SysStringLen(text.Get()));
    return *out ? S_OK : E_OUTOFMEMORY;
}

class ErrorInfo final : public ComObject<ICreateErrorInfo, IErrorInfo> {
public:
    HRESULT SetGUID(const GUID& guid) override {
        guid_ = guid;
        return S_OK;
    }
    HRESULT SetSource(const char16_t* source) override { return Store(source_, source); }
    HRESULT SetDescription(const char16_t* description) override { return Store(description_, description); }
    HRESULT SetHelpFile(const char16_t* helpFile) override { return Store(helpFile_, helpFile); }
    HRESULT SetHelpContext(uint32_t helpContext) override {
        helpContext_ = helpContext;
        return S_OK;
    }

    HRESULT GetGUID(GUID* guid) override {
        if (!guid) return E_POINTER;
        *guid = guid_;
        return S_OK;
    }
    HRESULT GetSource(BSTR* source) override { return HandOut(source_, source); }
    HRESULT GetDescription(BSTR* description) override { return HandOut(description_, description); }
    HRESULT GetHelpFile(BSTR* helpFile) override { return HandOut(helpFile_, helpFile); }
    HRESULT GetHelpContext(uint32_t* helpContext) override {
        if (!helpContext) return E_POINTER;
        *helpContext = helpContext_;
        return S_OK;
    }

private:
    GUID guid_;
    Bstr source_;
    Bstr description_;
    Bstr helpFile_;
    uint32_t helpContext_ = 0;
};

ComPtr<IErrorInfo>& PendingError() {
    return OfThisThread<ComPtr<IErrorInfo>>();
}

}  // namespace

HRESULT CreateErrorInfo(ICreateErrorInfo** info) {
    if (!info) return E_POINTER;
    *info = new (std::nothrow) ErrorInfo;
    return *info ? S_OK : E_OUTOFMEMORY;
}

HRESULT SetErrorInfo(uint32_t, IErrorInfo* info) {
    PendingError() = info;
    return S_OK;
}

HRESULT GetErrorInfo(uint32_t, IErrorInfo** info) {
    if (!info) return E_POINTER;
    *info = PendingError().Detach();
    return *info ? S_OK : S_FALSE;
}

HRESULT mervon::Fail(HRESULT code, std::string_view description) noexcept try {
    ComPtr<ICreateErrorInfo> info;
    if (FAILED(CreateErrorInfo(info.Out()))) return code;
    info->SetDescription(Bstr(description).Get());
    SetErrorInfo(0, info.As<IErrorInfo>().Get());
    return code;
} catch (const std::bad_alloc&) {
    return code;
}

std::string mervon::TakeErrorText() {
    ComPtr<IErrorInfo> info;
    Bstr description;
    if (GetErrorInfo(0, info.Out()) == S_OK) info->GetDescription(description.Out());
    return description.Utf8();
}
