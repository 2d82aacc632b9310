#pragma once

#include <atomic>
#include <cstdint>

#include "mervon/com.h"

namespace mervon {

/// This shared library as a holder of COM classes: one object in each deliverable.
class CZorModule {
public:
    uint32_t Lock() { return ++locks_; }
    uint32_t Unlock() { return --locks_; }
    /// Live objects of this library and references to its class factory.
    uint32_t GetLockCount() const { return locks_; }

    /// Only the root class has a class object; items are made by their root.
    HRESULT GetClassObject(const CLSID& clsid, const IID& iid, void** object);

    HRESULT RegisterServer();
    HRESULT UnregisterServer();

private:
    std::atomic<uint32_t> locks_ = 0;
};

/// Defined beside the library's exported entry points, so that whoever links an object model gets them too.
extern CZorModule theModule;

/// Counts a COM object of this library for as long as it lives.
class ModuleLock {
public:
    ModuleLock() { theModule.Lock(); }
    ~ModuleLock() { theModule.Unlock(); }
    ModuleLock(const ModuleLock&) = delete;
    ModuleLock& operator=(const ModuleLock&) = delete;
};

}  // namespace mervon
