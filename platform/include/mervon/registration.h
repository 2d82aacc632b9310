#pragma once

#include "mervon/com.h"

// For a module's DllRegisterServer and DllUnregisterServer, which mervon-register calls.

namespace mervon {

/// Every module that includes this header has one of its own, and is known by it.
static const char kThisModule = 0;

/// From now on the calling module's DllGetClassObject is asked for objects of the class, also when the class
/// is a built-in one. What is registered is the file where it lies now.
HRESULT RegisterClass(const CLSID& clsid, const void* module = &kThisModule);

/// Takes that back. A class that another module has registered since stays with that one.
HRESULT UnregisterClass(const CLSID& clsid, const void* module = &kThisModule);

}  // namespace mervon
