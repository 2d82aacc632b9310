/*
 * Records in the registry which file holds a class, and removes that record again; the file is
 * found from an address inside the module.
 */
#include "mervon/registration.h"

#include <dlfcn.h>

#include <filesystem>
#include <stdexcept>

#include "platform/registry/registry.h"

namespace mervon {

namespace {

std::string ServerKey(const CLSID& clsid) {
    return ClassKey(clsid) + "\\InprocServer32";
}

std::filesystem::path FileOf(const void* module) {
    Dl_info file{};
    if (!dladdr(module, &file))
        throw std::runtime_error("Cannot find out which file this module was loaded from");
    // The loader may know the file by a relative path, which would mean another file once the
    // working directory changes.
    return std::filesystem::absolute(file.dli_fname);
}

}  // namespace

HRESULT RegisterClass(const CLSID& clsid, const void* module) {
    return ChangeRegistry(
        [&](Registry& registry) { registry.SetValue(ServerKey(clsid), "", FileOf(module).string()); });
}

HRESULT UnregisterClass(const CLSID& clsid, const void* module) {
    return ChangeRegistry([&](Registry& registry) {
        // Without a registered file the name is empty and matches no module, so nothing is
        // deleted.
        const std::filesystem::path registered = registry.Value(ServerKey(clsid)).value_or("");
        // A module that has been moved, or is reached through a link, is still the same.
        if (registered.filename() == FileOf(module).filename()) registry.DeleteKey(ClassKey(clsid));
    });
}

}  // namespace mervon
