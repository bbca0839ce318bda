#include "platform/shared_files.h"

#include <cerrno>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

static FileStamp stamp_of(const struct stat& info) {
    if (!S_ISREG(info.st_mode)) return {};
    const auto ns = [](const timespec& time) { return time.tv_sec * 1'000'000'000ll + time.tv_nsec; };
    return {info.st_dev, info.st_ino, info.st_size, ns(info.st_ctim), ns(info.st_mtim)};
}

FileStamp file_stamp(const std::string& path) {
    struct stat info;
    return stat(path.c_str(), &info) == 0 ? stamp_of(info) : FileStamp();
}

// The system's own times stand still for some milliseconds, in which two of us may write.
static void set_exact_time(int file) {
    timespec times[2] = {{0, UTIME_OMIT}, {}};
    clock_gettime(CLOCK_REALTIME, &times[1]);
    futimens(file, times);
}

// The lock keeps two of us from both finding the file as they left it.
static bool patch(int file, u64 at, const void* data, size_t size, FileStamp& stamp) {
    struct stat info;
    if (flock(file, LOCK_EX) != 0 || fstat(file, &info) != 0) return false;
    if (stamp_of(info) != stamp || info.st_nlink != 1) return false;
    const bool written = pwrite(file, data, size, off_t(at)) == ssize_t(size);
    set_exact_time(file);
    if (fstat(file, &info) != 0) return false;
    stamp = stamp_of(info);
    return written && info.st_nlink == 1; // else another file took its place meanwhile
}

bool patch_file(const std::string& path, u64 at, const void* data, size_t size, FileStamp& stamp) {
    const int file = open(path.c_str(), O_WRONLY | O_CLOEXEC | O_NONBLOCK);
    if (file < 0) return false;
    const bool written = patch(file, at, data, size, stamp);
    return close(file) == 0 && written;
}

static bool flush(const std::string& path) {
    const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    const bool flushed = file >= 0 && fsync(file) == 0;
    const int reason = errno;
    if (file >= 0) close(file);
    errno = reason;
    return flushed;
}

bool flush_file(const std::string& path, std::string* error) {
    if (!flush(path)) {
        *error = path + ": " + strerror(errno);
        return false;
    }
    std::error_code ignored;
    flush(std::filesystem::canonical(path, ignored).parent_path()); // some file systems can't; the content is there
    return true;
}
