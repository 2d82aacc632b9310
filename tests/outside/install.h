#pragma once

#include <dlfcn.h>

#include "platform/registry/module.h"
#include "tests/bench.h"
#include "tests/outside/imitation.h"

/// Installs an imitated personality beside the drivers, and forgets what earlier tests did with it.
inline mervon::Imitation& InstallImitation(const char* library) {
    InstallDrivers();
    static std::map<std::string, mervon::Imitation*> installed;
    mervon::Imitation*& imitation = installed[library];
    if (!imitation) {
        Module module;
        EXPECT_EQ(module.Load(library), S_OK);
        EXPECT_EQ(module.Register(), S_OK);
        imitation = static_cast<mervon::Imitation*>(dlsym(dlopen(library, RTLD_NOW), "imitation"));
    }
    return *imitation = {};
}
