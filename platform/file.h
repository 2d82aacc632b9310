#pragma once

#include <filesystem>
#include <string>
#include <string_view>

// Whole files in and out. Failures throw std::system_error with a text that names the file and the reason.

std::string ReadFile(const std::filesystem::path& path);

/// The old file stays whole until the new one is: also when the disk is full, the process dies, or somebody
/// reads at this moment. Access rights and links stay as they are.
void ReplaceFile(const std::filesystem::path& path, std::string_view content);
