/*
 * Gives a test its own temporary directory and names it in MERVON_HOME. The variable belongs to
 * the whole process, so only one object should live at a time.
 */
#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

/// An empty state directory, as long as the object lives.
class FreshHome {
public:
    FreshHome() {
        // mkdtemp writes the final name over the X characters, so it needs a writable string.
        std::string name = std::filesystem::temp_directory_path() / "mervon-XXXXXX";
        path_ = mkdtemp(name.data());
        setenv("MERVON_HOME", path_.c_str(), 1);
    }
    FreshHome(const FreshHome&) = delete;
    FreshHome& operator=(const FreshHome&) = delete;
    ~FreshHome() {
        unsetenv("MERVON_HOME");
        std::error_code ignored;
        std::filesystem::remove_all(path_, ignored);
    }

    const std::filesystem::path& Path() const { return path_; }

private:
    std::filesystem::path path_;
};
