// A module with one class, built several times under different names.
#include "tests/platform/test_module.h"

#include <dlfcn.h>

#include "mervon/object.h"

#define EXPORT extern "C" __attribute__((visibility("default")))

namespace {

const std::string kName = TEST_MODULE_NAME;
const std::string kClassKey = "HKEY_CLASSES_ROOT\\CLSID\\" + GuidToText(TestClass(kName));
const std::string kProgIdKey = "HKEY_CLASSES_ROOT\\" + kName + "." + kName + ".1";

int starts = 0;

std::string ModulePath() {
    Dl_info info{};
    dladdr(&starts, &info);
    return info.dli_fname;
}

}  // namespace

inline const std::string sharedByName = kName;

namespace {

class TestObject final : public ComObject<ITestObject> {
public:
    const char* ModuleName() override { return sharedByName.c_str(); }
    int Starts() override { return starts; }
};

class Factory final : public ComObject<IClassFactory> {
public:
    HRESULT CreateInstance(IUnknown* outer, const IID& iid, void** object) override {
        return outer ? CLASS_E_NOAGGREGATION : CreateObject<TestObject>(iid, object);
    }
    HRESULT LockServer(int32_t) override { return S_OK; }
};

template <class Change>
HRESULT ChangeCategory(Change change) {
    ComPtr<ICatRegister> manager;
    const HRESULT hr = CreateInstance(CLSID_StdComponentCategoriesMgr, manager);
    return FAILED(hr) ? hr : change(*manager.Get());
}

}  // namespace

EXPORT int32_t DllMain(void*, uint32_t, void*) {
    return ++starts;
}

EXPORT HRESULT DllGetClassObject(const CLSID& clsid, const IID& iid, void** object) {
    if (clsid != TestClass(kName)) return CLASS_E_CLASSNOTAVAILABLE;
    return CreateObject<Factory>(iid, object);
}

EXPORT HRESULT DllRegisterServer() {
    const HRESULT hr = ChangeRegistry([](Registry& registry) {
        registry.SetValue(kProgIdKey, "", kName + " Object");
        registry.SetValue(kProgIdKey + "\\CLSID", "", GuidToText(TestClass(kName)));
        registry.SetValue(kClassKey + "\\ProgID", "", kName + "." + kName + ".1");
        registry.SetValue(kClassKey + "\\InprocServer32", "", ModulePath());
        registry.SetValue(kClassKey + "\\InprocServer32", "ThreadingModel", "both");
    });
    if (FAILED(hr)) return hr;
    return ChangeCategory([](ICatRegister& manager) {
        return manager.RegisterClassImplCategories(TestClass(kName), 1, &CATID_TestPersonality);
    });
}

EXPORT HRESULT DllUnregisterServer() {
    const HRESULT hr = ChangeCategory([](ICatRegister& manager) {
        return manager.UnRegisterClassImplCategories(TestClass(kName), 1, &CATID_TestPersonality);
    });
    if (FAILED(hr)) return hr;
    return ChangeRegistry([](Registry& registry) {
        registry.DeleteKey(kProgIdKey);
        registry.DeleteKey(kClassKey);
    });
}
