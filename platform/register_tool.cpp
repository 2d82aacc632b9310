#include <filesystem>
#include <iostream>
#include <string>
#include <vector>

#include "platform/error.h"
#include "platform/module.h"
#include "platform/store.h"

namespace {

constexpr int kUsageError = 2;

SoftwareModuleEntry Personality(const char* module, const char* name) {
    return {module,
            {{"PersonalityID", module}, {"PersonalityName", name}, {"SupportedPersonalityHosts", "Mervon"}}};
}

std::string Describe(HRESULT hr) {
    if (const std::string text = TakeErrorText(); !text.empty()) return text;
    constexpr char digits[] = "0123456789ABCDEF";
    std::string code = "error 0x";
    for (int shift = 28; shift >= 0; shift -= 4) code += digits[static_cast<uint32_t>(hr) >> shift & 0xF];
    return code;
}

bool Apply(const std::string& path, bool unregister) {
    SetErrorInfo(0, nullptr);
    Module module;
    // Absolute, because the module registers the path that it was loaded from.
    HRESULT hr = module.Load(std::filesystem::absolute(path).lexically_normal());
    if (SUCCEEDED(hr)) hr = unregister ? module.Unregister() : module.Register();
    if (SUCCEEDED(hr)) return true;
    std::cerr << "mervon-register: " << path << ": " << Describe(hr) << "\n";
    return false;
}

/// The host finds its settings and its personalities through the store.
bool ListDrivers() {
    SetErrorInfo(0, nullptr);
    const SoftwareModuleEntry drivers[] = {
        {"Mvr", {}}, Personality("MervonWCDMA", "WCDMA"), Personality("MervonEdgeGSM", "EdgeGSM")};
    const HRESULT hr = AddSoftwareModules(drivers);
    if (SUCCEEDED(hr)) return true;
    std::cerr << "mervon-register: " << Describe(hr) << "\n";
    return false;
}

}  // namespace

int main(int count, char** arguments) {
    std::vector<std::string> modules(arguments + 1, arguments + count);
    const bool unregister = !modules.empty() && modules.front() == "-u";
    if (unregister) modules.erase(modules.begin());
    if (modules.empty() || modules.front().starts_with('-')) {
        std::cerr << "usage: mervon-register [-u] module.so...\n"
                     "Registers the modules for the drivers to find; -u removes them again.\n";
        return kUsageError;
    }
    bool allDone = true;
    for (const std::string& module : modules) allDone = Apply(module, unregister) && allDone;
    if (allDone && !unregister) allDone = ListDrivers();
    return allDone ? 0 : 1;
}
