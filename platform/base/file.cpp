#include "platform/base/file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <system_error>

namespace mervon {

namespace {

[[noreturn]] void Throw(const char* what, const std::filesystem::path& path) {
    throw std::system_error(errno, std::generic_category(), what + path.string());
}

class FileDescriptor {
public:
    explicit FileDescriptor(int number) : number_(number) {}
    FileDescriptor(const FileDescriptor&) = delete;
    FileDescriptor& operator=(const FileDescriptor&) = delete;
    ~FileDescriptor() { close(number_); }

    operator int() const { return number_; }

private:
    int number_;
};

/// Removed again unless it takes the place of the file it was written for.
class TemporaryFile {
public:
    explicit TemporaryFile(const std::filesystem::path& target) : path_(target) {
        static std::atomic<unsigned> count = 0;
        path_ += "." + std::to_string(getpid()) + "-" + std::to_string(++count) + ".new";
        unlink(path_.c_str());
    }
    TemporaryFile(const TemporaryFile&) = delete;
    TemporaryFile& operator=(const TemporaryFile&) = delete;
    ~TemporaryFile() { unlink(path_.c_str()); }

    const char* Path() const { return path_.c_str(); }

private:
    std::filesystem::path path_;
};

bool WriteAll(int file, std::string_view content) {
    while (!content.empty()) {
        const ssize_t written = write(file, content.data(), content.size());
        if (written < 0 && errno != EINTR) return false;
        if (written > 0) content.remove_prefix(static_cast<size_t>(written));
    }
    return true;
}

}  // namespace

std::string ReadFile(const std::filesystem::path& path) {
    const FileDescriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (file < 0) Throw("Cannot read ", path);
    std::string content;
    char buffer[65536];
    for (;;) {
        const ssize_t count = read(file, buffer, sizeof buffer);
        if (count == 0) return content;
        if (count < 0 && errno != EINTR) Throw("Cannot read ", path);
        if (count > 0) content.append(buffer, static_cast<size_t>(count));
    }
}

void ReplaceFile(const std::filesystem::path& path, std::string_view content) {
    const auto target = std::filesystem::weakly_canonical(path);
    const TemporaryFile temporary(target);
    const FileDescriptor file(open(temporary.Path(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
    if (file < 0) Throw("Cannot write ", path);
    struct stat old;
    if (stat(target.c_str(), &old) == 0) fchmod(file, old.st_mode & 07777);
    if (!WriteAll(file, content) || fsync(file) != 0 || rename(temporary.Path(), target.c_str()) != 0)
        Throw("Cannot write ", path);
}

FileLock::FileLock(const std::filesystem::path& path)
    : file_(open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666)) {
    if (file_ < 0) Throw("Cannot write ", path);
    while (flock(file_, LOCK_EX) != 0) {
        if (errno == EINTR) continue;
        const int reason = errno;
        close(file_);
        errno = reason;
        Throw("Cannot lock ", path);
    }
}

FileLock::~FileLock() {
    close(file_);
}

}  // namespace mervon
