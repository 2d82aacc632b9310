#include "platform/registry/module.h"

#include <dlfcn.h>

#include <mutex>
#include <set>

#include "mervon/error.h"

namespace mervon {

namespace {

constexpr HRESULT kModuleNotFound = HResult(0x8007007E);
constexpr HRESULT kEntryNotFound = HResult(0x8007007F);
constexpr uint32_t kProcessAttach = 1;

using DllMain = int32_t(void* module, uint32_t reason, void* reserved);
using DllGetClassObject = HRESULT(const CLSID& clsid, const IID& iid, void** object);
using DllRegistration = HRESULT();

/// Runs a module's own start-up once. The table is never destroyed, since objects can be created until the
/// last moment of the process; the lock is re-entrant, since a start-up can create objects of other modules.
bool Start(void* module) {
    static auto& lock = *new std::recursive_mutex;
    static auto& started = *new std::set<void*>;
    const std::lock_guard guard(lock);
    if (started.contains(module)) return true;
    auto* start = reinterpret_cast<DllMain*>(dlsym(module, "DllMain"));
    if (start && !start(module, kProcessAttach, nullptr)) return false;
    started.insert(module);
    return true;
}

}  // namespace

HRESULT Module::Load(const std::string& path) {
    path_ = path;
    // Private, or the statics of two modules would merge.
    handle_ = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!handle_) return Fail(kModuleNotFound, std::string("Module does not load: ") + dlerror());
    if (!Start(handle_)) return Fail(E_FAIL, "Module " + path + " refuses to start");
    return S_OK;
}

template <class Function>
HRESULT Module::Find(const char* name, Function*& entry) const {
    entry = reinterpret_cast<Function*>(dlsym(handle_, name));
    return entry ? S_OK : Fail(kEntryNotFound, "Module " + path_ + " does not export " + name);
}

HRESULT Module::GetClassObject(const CLSID& clsid, const IID& iid, void** object) const {
    DllGetClassObject* getClassObject;
    const HRESULT hr = Find("DllGetClassObject", getClassObject);
    return FAILED(hr) ? hr : getClassObject(clsid, iid, object);
}

HRESULT Module::Register() const {
    DllRegistration* registerServer;
    const HRESULT hr = Find("DllRegisterServer", registerServer);
    return FAILED(hr) ? hr : registerServer();
}

HRESULT Module::Unregister() const {
    DllRegistration* unregisterServer;
    const HRESULT hr = Find("DllUnregisterServer", unregisterServer);
    return FAILED(hr) ? hr : unregisterServer();
}

}  // namespace mervon
