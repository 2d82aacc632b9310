#pragma once

#include <filesystem>
#include <string>
#include <string_view>

// Whole files in and out. Failures throw std::system_error with a text that names the file and the reason.

namespace mervon {

std::string ReadFile(const std::filesystem::path& path);

/// The old file stays whole until the new one is: also when the disk is full, the process dies, or somebody
/// reads at this moment. Access rights and links stay as they are.
void ReplaceFile(const std::filesystem::path& path, std::string_view content);

/// One holder at a time, whichever thread or process it is. The file that stands for the lock stays empty.
class FileLock {
public:
    explicit FileLock(const std::filesystem::path& path);
    FileLock(const FileLock&) = delete;
    FileLock& operator=(const FileLock&) = delete;
    ~FileLock();

private:
    int file_;
};

}  // namespace mervon
