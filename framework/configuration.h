#pragma once

#include <string_view>

#include "framework/root.h"
#include "platform/owned.h"
#include "platform/store.h"

// What a driver reads from the configuration store. A failure of the store comes back as its result code,
// with the store's own error object.

namespace mervon {

/// The store of this process or else of this machine. Without a store file it fails with
/// IVI_E_STORE_NOT_FOUND.
HRESULT CreateConfigStore(ComPtr<IIviConfigStore>& store);

/// By logical name or by the session's own name. An unknown name is no failure and gives no session.
HRESULT FindDriverSession(IIviConfigStore& store, std::string_view name, ComPtr<IIviDriverSession>& session);

/// The same in a store of its own.
HRESULT LookupDriverSession(std::string_view name, ComPtr<IIviDriverSession>& session);

/// Null when the store does not list the module.
ComPtr<IIviSoftwareModule> FindSoftwareModule(IIviConfigStore& store, std::string_view name);

/// Gives the root the names under which the session's users know its repeated capabilities.
HRESULT ReadConfigStoreNames(CObjectModelRootNodeBase& root, IIviDriverSession& session);

}  // namespace mervon
