#include "platform/base/state.h"

#include <cstdlib>
#include <string>

namespace mervon {

namespace {

constexpr char kForAllUsers[] = "/etc/mervon";

std::string Environment(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "";
}

}  // namespace

std::filesystem::path StateDirectory() {
    if (const std::string own = Environment("MERVON_HOME"); !own.empty())
        return std::filesystem::absolute(own);
    if (const std::filesystem::path config = Environment("XDG_CONFIG_HOME"); config.is_absolute())
        return config / "mervon";
    if (const std::filesystem::path home = Environment("HOME"); home.is_absolute())
        return home / ".config" / "mervon";
    return kForAllUsers;
}

std::filesystem::path StateFile(std::string_view name) {
    const auto own = StateDirectory() / name;
    const auto shared = std::filesystem::path(kForAllUsers) / name;
    const bool useShared = Environment("MERVON_HOME").empty() && !std::filesystem::exists(own) &&
                           std::filesystem::exists(shared);
    return useShared ? shared : own;
}

}  // namespace mervon
