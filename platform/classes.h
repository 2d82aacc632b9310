#pragma once

#include "platform/com.h"
#include "platform/error.h"
#include "platform/object.h"

// The platform library's own classes. CoCreateInstance creates them without a registration, but a site can
// register a class of its own in the place of any of them.

using ClassCreator = HRESULT (*)(const IID& iid, void** object);

/// Null when the class is none of the library's own.
ClassCreator FindBuiltInClass(const CLSID& clsid);

/// The usual creator: `return CreateObject<ResourceManager>(iid, object);`
template <class Object>
HRESULT CreateObject(const IID& iid, void** object) {
    return Guarded([&] { return MakeComObject<Object>()->QueryInterface(iid, object); });
}

HRESULT CreateCategoryManager(const IID& iid, void** object);
HRESULT CreateFormattedIO488(const IID& iid, void** object);
HRESULT CreateResourceManager(const IID& iid, void** object);
HRESULT CreateConfigStore(const IID& iid, void** object);
HRESULT CreateXmlDocument(const IID& iid, void** object);
