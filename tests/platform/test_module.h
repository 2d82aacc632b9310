#pragma once

#include <string>

#include "platform/registry/categories.h"
#include "platform/registry/registry.h"

using namespace mervon;

/// What the test modules' class offers.
struct ITestObject : IUnknown {
    static constexpr GUID Iid = GuidFromName("ITestObject");

    /// The module's name, from a static that all test modules declare alike.
    virtual const char* ModuleName() = 0;
    virtual int Starts() = 0;
};

inline constexpr CATID CATID_TestPersonality = GuidFromName("CATID_TestPersonality");

inline CLSID TestClass(const std::string& module) {
    return GuidFromName("class of " + module);
}
