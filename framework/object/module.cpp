#include "framework/object/module.h"

#include <dlfcn.h>

#include <filesystem>
#include <string>

#include "framework/object/root.h"
#include "framework/tables/deliverable.h"
#include "mervon/error.h"
#include "mervon/object.h"
#include "platform/registry/categories.h"
#include "platform/registry/registry.h"

#define EXPORT extern "C" __attribute__((visibility("default")))

namespace mervon {

CZorModule theModule;

namespace {

/// Makes the deliverable's root. There is one for the life of the library, and every reference to it keeps
/// the library in use.
class RootFactory final : public ComObject<IClassFactory> {
public:
    uint32_t AddRef() override { return theModule.Lock(); }
    uint32_t Release() override { return theModule.Unlock(); }

    HRESULT CreateInstance(IUnknown* outer, const IID& iid, void** object) override {
        if (!object) return E_POINTER;
        *object = nullptr;
        if (outer && iid != IUnknown::Iid) return CLASS_E_NOAGGREGATION;
        return Guarded([&] {
            CObjectModelRootNodeBase* root = CreateRoot(outer);
            const auto reference = ComPtr<IUnknown>::Attach(root->InnerUnknown());
            return outer ? reference->QueryInterface(iid, object) : root->QueryInterface(iid, object);
        });
    }
    HRESULT LockServer(int32_t lock) override {
        lock ? theModule.Lock() : theModule.Unlock();
        return S_OK;
    }
};

/// The deliverable's entries in the registry.
struct Registration {
    const Deliverable& deliverable = ThisDeliverable();
    const std::string name{deliverable.name};
    const std::string root = "HKEY_CLASSES_ROOT\\";
    const std::string progId = name + "." + name;
    const std::string versionedProgId = progId + ".1";
    const std::string clsid = GuidToText(deliverable.ClassId());
    const std::string appId = GuidToText(GuidFromName(deliverable.moduleFile));
    const std::string library = GuidToText(GuidFromName(name + "Lib"));

    const std::string classKey = ClassKey(deliverable.ClassId());
    const std::string appIdKey = root + "AppID\\" + appId;
    const std::string moduleKey = root + "AppID\\" + std::string(deliverable.moduleFile);
    const std::string libraryKey = root + "TypeLib\\" + library;

    void Add(Registry& registry, const std::filesystem::path& module) const {
        const std::string friendlyName = name + " Object";
        registry.SetValue(appIdKey, "", name);
        registry.SetValue(moduleKey, "AppID", appId);

        registry.SetValue(root + versionedProgId, "", friendlyName);
        registry.SetValue(root + versionedProgId + "\\CLSID", "", clsid);
        registry.SetValue(root + progId, "", friendlyName);
        registry.SetValue(root + progId + "\\CLSID", "", clsid);
        registry.SetValue(root + progId + "\\CurVer", "", versionedProgId);

        registry.DeleteKey(classKey);
        registry.SetValue(classKey, "", friendlyName);
        registry.SetValue(classKey, "AppID", appId);
        registry.SetValue(classKey + "\\ProgID", "", versionedProgId);
        registry.SetValue(classKey + "\\VersionIndependentProgID", "", progId);
        registry.CreateKey(classKey + "\\Programmable");
        registry.SetValue(classKey + "\\InprocServer32", "", module.string());
        registry.SetValue(classKey + "\\InprocServer32", "ThreadingModel", "both");
        registry.SetValue(classKey + "\\TypeLib", "", library);

        // The interface description is installed beside the library.
        registry.SetValue(libraryKey, "", (module.parent_path() / (name + ".interfaces")).string());
    }

    void Remove(Registry& registry) const {
        for (const std::string& key :
             {root + versionedProgId, root + progId, classKey, appIdKey, moduleKey, libraryKey})
            registry.DeleteKey(key);
        for (const ItemClassRecord* item : deliverable.itemClasses)
            registry.DeleteKey(ClassKey(GuidFromName(item->name)));
    }
};

HRESULT AddCategories(ICatRegister& manager, const CLSID& clsid, std::span<const GUID> categories) {
    return manager.RegisterClassImplCategories(clsid, static_cast<uint32_t>(categories.size()),
                                               categories.data());
}

HRESULT AddAllCategories(const Deliverable& deliverable) {
    ComPtr<ICatRegister> manager;
    // Without a category manager the classes can be created all the same.
    if (FAILED(CreateInstance(CLSID_StdComponentCategoriesMgr, manager))) return S_OK;
    HRESULT hr = AddCategories(*manager.Get(), deliverable.ClassId(), deliverable.categories);
    for (const ItemClassRecord* item : deliverable.itemClasses)
        if (SUCCEEDED(hr) && !item->categories.empty())
            hr = AddCategories(*manager.Get(), GuidFromName(item->name), item->categories);
    return hr;
}

}  // namespace

HRESULT CZorModule::GetClassObject(const CLSID& clsid, const IID& iid, void** object) {
    if (!object) return E_POINTER;
    *object = nullptr;
    if (clsid != ThisDeliverable().ClassId()) return CLASS_E_CLASSNOTAVAILABLE;
    static RootFactory& factory = *new RootFactory;  // a program may create a driver while it exits
    return factory.QueryInterface(iid, object);
}

HRESULT CZorModule::RegisterServer() {
    Dl_info file{};
    if (!dladdr(this, &file)) return Fail(E_FAIL, "Cannot find out which file this module was loaded from");
    return Guarded([&] {
        const Registration registration;
        const std::filesystem::path path = std::filesystem::absolute(file.dli_fname);
        HRESULT hr = ChangeRegistry([&](Registry& registry) { registration.Add(registry, path); });
        if (SUCCEEDED(hr)) hr = AddAllCategories(registration.deliverable);
        if (FAILED(hr) || registration.deliverable.softwareModules.empty()) return hr;
        return AddSoftwareModules(registration.deliverable.softwareModules);
    });
}

HRESULT CZorModule::UnregisterServer() {
    return Guarded([] {
        return ChangeRegistry(
            [registration = Registration()](Registry& registry) { registration.Remove(registry); });
    });
}

}  // namespace mervon

EXPORT HRESULT DllGetClassObject(const CLSID& clsid, const IID& iid, void** object) {
    return mervon::theModule.GetClassObject(clsid, iid, object);
}

EXPORT HRESULT DllCanUnloadNow() {
    return mervon::theModule.GetLockCount() == 0 ? S_OK : S_FALSE;
}

EXPORT HRESULT DllRegisterServer() {
    return mervon::theModule.RegisterServer();
}

EXPORT HRESULT DllUnregisterServer() {
    return mervon::theModule.UnregisterServer();
}
