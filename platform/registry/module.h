#pragma once

#include <string>

#include "mervon/com.h"

namespace mervon {

/// A file that holds COM classes.
class Module {
public:
    /// Loads the module unless this process has it already. It stays for the life of the process: objects and
    /// thread-local data of an unloaded module would take the process down.
    HRESULT Load(const std::string& path);

    HRESULT GetClassObject(const CLSID& clsid, const IID& iid, void** object) const;
    HRESULT Register() const;
    HRESULT Unregister() const;

private:
    template <class Function>
    HRESULT Find(const char* name, Function*& entry) const;

    std::string path_;
    void* handle_ = nullptr;
};

}  // namespace mervon
