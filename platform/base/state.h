#pragma once

#include <filesystem>
#include <string_view>

namespace mervon {

/// Where everything lives that outlives a process, the registry and the configuration store: $MERVON_HOME,
/// else the folder "mervon" of the user's configuration directory. It need not exist yet.
std::filesystem::path StateDirectory();

/// The file to read: the one in the directory above, else the one that an administrator left for all users in
/// /etc/mervon. The latter is out of the question when $MERVON_HOME is set.
std::filesystem::path StateFile(std::string_view name);

}  // namespace mervon
