#include <filesystem>
#include <iostream>
#include <string>
#include <vector>

#include "mervon/error.h"
#include "platform/registry/module.h"

using namespace mervon;

namespace {

constexpr int kUsageError = 2;

std::string Describe(HRESULT hr) {
    if (const std::string text = TakeErrorText(); !text.empty()) return text;
    return "error 0x" + HexText(static_cast<uint32_t>(hr), 8);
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
    return allDone ? 0 : 1;
}
