#pragma once

#include "mervon/com.h"

// The platform library's own classes. CoCreateInstance creates them without a registration, but a site can
// register a class of its own in the place of any of them.

namespace mervon {

using ClassCreator = HRESULT (*)(const IID& iid, void** object);

/// Null when the class is none of the library's own.
ClassCreator FindBuiltInClass(const CLSID& clsid);

}  // namespace mervon
