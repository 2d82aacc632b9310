#include "mervon/error.h"
#include "platform/activation/classes.h"
#include "platform/registry/module.h"
#include "platform/registry/registry.h"

using namespace mervon;

namespace {

HRESULT CreateFromModule(const std::string& path, const CLSID& clsid, IUnknown* outer, const IID& iid,
                         void** object) {
    Module module;
    HRESULT hr = module.Load(path);
    if (FAILED(hr)) return hr;
    ComPtr<IClassFactory> factory;
    hr = module.GetClassObject(clsid, IClassFactory::Iid, factory.OutVoid());
    if (FAILED(hr)) return hr;
    return factory->CreateInstance(outer, iid, object);
}

struct Apartment {
    uint32_t starts = 0;
    uint32_t threading = 0;
};
thread_local Apartment apartment;

}  // namespace

HRESULT CoCreateInstance(const CLSID& clsid, IUnknown* outer, uint32_t context, const IID& iid,
                         void** object) {
    if (!object) return E_POINTER;
    *object = nullptr;
    if (!(context & CLSCTX_INPROC_SERVER)) return REGDB_E_CLASSNOTREG;
    return Guarded([&] {
        Registry registry;
        const HRESULT hr = ReadRegistry(registry);
        if (FAILED(hr)) return hr;
        if (const auto path = registry.Value(ClassKey(clsid) + "\\InprocServer32"))
            return CreateFromModule(*path, clsid, outer, iid, object);
        const ClassCreator create = FindBuiltInClass(clsid);
        if (!create)
            return Fail(REGDB_E_CLASSNOTREG, "No module is registered for the class " + GuidToText(clsid) +
                                                 ": register it with mervon-register");
        return outer ? CLASS_E_NOAGGREGATION : create(iid, object);
    });
}

HRESULT CLSIDFromProgID(const char16_t* progId, CLSID* clsid) {
    if (!progId || !clsid) return E_POINTER;
    return Guarded([&] {
        Registry registry;
        const HRESULT hr = ReadRegistry(registry);
        if (FAILED(hr)) return hr;
        const auto text = registry.Value("HKEY_CLASSES_ROOT\\" + ToUtf8(progId) + "\\CLSID");
        return text && GuidFromText(*text, *clsid) ? S_OK : REGDB_E_CLASSNOTREG;
    });
}

HRESULT ProgIDFromCLSID(const CLSID& clsid, BSTR* progId) {
    if (!progId) return E_POINTER;
    *progId = nullptr;
    return Guarded([&] {
        Registry registry;
        const HRESULT hr = ReadRegistry(registry);
        if (FAILED(hr)) return hr;
        const auto text = registry.Value(ClassKey(clsid) + "\\ProgID");
        if (!text) return REGDB_E_CLASSNOTREG;
        *progId = Bstr(*text).Detach();
        return S_OK;
    });
}

HRESULT CoInitializeEx(void*, uint32_t threading) {
    threading &= COINIT_APARTMENTTHREADED;
    if (apartment.starts > 0 && apartment.threading != threading) return RPC_E_CHANGED_MODE;
    apartment.threading = threading;
    return ++apartment.starts == 1 ? S_OK : S_FALSE;
}

void CoUninitialize() {
    if (apartment.starts > 0) --apartment.starts;
}
