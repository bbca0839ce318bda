#include "platform/shared_files.h"

#include "platform/clock.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

static i64 in_ns(const timespec& time) { return time.tv_sec * 1'000'000'000ll + time.tv_nsec; }

// --- Looking ---

static i64 now_ns() {
    timespec now = {};
    clock_gettime(CLOCK_REALTIME, &now);
    return in_ns(now);
}

static bool is_as_known(const SharedFile& file, const struct stat& info) {
    return file.device == info.st_dev && file.inode == info.st_ino && file.size == info.st_size &&
           file.changed_ns == in_ns(info.st_ctim) && file.written_ns == in_ns(info.st_mtim);
}

static FolderId folder_around(const std::string& path) {
    const std::string folder = std::filesystem::path(path).parent_path();
    return folder_id(folder.empty() ? "." : folder);
}

// Stores the file's identity and dates, to notice later changes. Call before reading the content, so that a write in between is
// noticed, too.
static void remember(SharedFile& file, const struct stat& info) {
    constexpr i64 COARSEST = 3'000'000'000; // some file systems round times to two seconds
    file.device = info.st_dev;
    file.inode = info.st_ino;
    file.size = S_ISREG(info.st_mode) ? info.st_size : -1;
    file.folder = folder_around(file.path);
    file.changed_ns = in_ns(info.st_ctim);
    file.written_ns = in_ns(info.st_mtim);
    file.settled = now_ns() - std::max(file.changed_ns, file.written_ns) > COARSEST;
}

FileRead read_shared_file(SharedFile& file, u64 limit, std::string* error) {
    struct stat info = {};
    stat(file.path.c_str(), &info);
    remember(file, info);
    return read_file(file.path, file.content, limit, error);
}

// Returns whether the file has this content. Compares piece by piece: this runs for each frame of a memory card, and a large
// buffer would cost more than the reading.
static bool has_content(int descriptor, const std::vector<u8>& content) {
    struct stat info;
    if (fstat(descriptor, &info) != 0 || !S_ISREG(info.st_mode) || info.st_size != i64(content.size())) return false;
    u8 now[16384];
    for (size_t at = 0; at < content.size(); at += sizeof now) {
        const size_t size = std::min(content.size() - at, sizeof now);
        if (pread(descriptor, now, size, off_t(at)) != ssize_t(size) || memcmp(now, &content[at], size) != 0) return false;
    }
    return true;
}

bool is_shared_file_changed(SharedFile& file) {
    struct stat info;
    if (stat(file.path.c_str(), &info) != 0 || !S_ISREG(info.st_mode)) return false;
    if (!is_as_known(file, info)) return true;
    if (file.settled) return false;
    const int descriptor = open(file.path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    if (descriptor < 0) return !file.content.empty(); // an unreadable file counts as empty
    const bool is_same = has_content(descriptor, file.content);
    close(descriptor);
    if (is_same) remember(file, info);
    return !is_same;
}

// --- Writing ---

// Waits at most 100 ms for the lock, because another program may hold it for hours while the game waits. After one timeout,
// later calls only try once.
static bool lock(SharedFile& file, int descriptor) {
    constexpr u64 PAUSE_NS = 1'000'000;
    int tries = file.was_held ? 1 : 100;
    // Any other error means that the file system has no locks.
    while (flock(descriptor, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) {
        file.was_held = --tries == 0;
        if (file.was_held) return false;
        sleep_ns(PAUSE_NS);
    }
    file.was_held = false;
    return true;
}

// Returns whether the path now leads to another file, or to none. Returns false if the drive reports an error.
static bool is_replaced(const std::string& path, int descriptor) {
    struct stat there, ours;
    if (stat(path.c_str(), &there) != 0) return errno == ENOENT;
    return fstat(descriptor, &ours) == 0 && (there.st_dev != ours.st_dev || there.st_ino != ours.st_ino);
}

// Changes the file in place. Returns false if the change extends over several pages, or if the file has other hard links, which
// should keep the old content.
static bool patch(int descriptor, const std::vector<u8>& before, const std::vector<u8>& after) {
    // Another program may read half of a change. Within one page, that can only happen in the moment in which it is copied.
    constexpr size_t PAGE = 4096;
    struct stat info;
    if (before.size() != after.size() || fstat(descriptor, &info) != 0 || info.st_nlink != 1) return false;
    const size_t begin = size_t(std::ranges::mismatch(before, after).in1 - before.begin());
    if (begin == after.size()) return true;
    size_t end = after.size();
    while (before[end - 1] == after[end - 1]) end--;
    if (begin / PAGE != (end - 1) / PAGE) return false;
    return pwrite(descriptor, &after[begin], end - begin, off_t(begin)) == ssize_t(end - begin);
}

// Writes the content if the file is unchanged. If the file exists, the caller must hold its lock: otherwise two instances of
// this program could both find it unchanged, and both write.
static SharedWrite write_locked(const SharedFile& file, int descriptor, const std::vector<u8>& content, std::string* error) {
    if (descriptor >= 0) {
        if (is_replaced(file.path, descriptor) || !has_content(descriptor, file.content)) return SharedWrite::changed;
        if (patch(descriptor, file.content, content))
            return is_replaced(file.path, descriptor) ? SharedWrite::changed : SharedWrite::ok;
    }
    return write_file_atomic(file.path, content.data(), content.size(), error) ? SharedWrite::ok : SharedWrite::failed;
}

SharedWrite write_shared_file(SharedFile& file, const std::vector<u8>& content, std::string* error) {
    int descriptor = open(file.path.c_str(), O_RDWR | O_CLOEXEC | O_NONBLOCK);
    if (descriptor < 0) descriptor = open(file.path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    if (descriptor >= 0 && !lock(file, descriptor)) {
        close(descriptor);
        if (error) *error = "another program has locked " + file.path;
        return SharedWrite::failed;
    }
    if (descriptor < 0 && errno != ENOENT) { // the file may still be there, with changes by another program
        if (error) *error = "can't open " + file.path + ": " + strerror(errno);
        return SharedWrite::failed;
    }
    // The folder may be another one by now: an unmounted drive leaves an empty folder behind, and a renamed folder may have
    // been replaced by a new one. Nobody would look for the file there.
    if (descriptor < 0 && file.size >= 0 && folder_around(file.path) != file.folder) {
        if (error) *error = "the folder of " + file.path + " no longer exists";
        return SharedWrite::failed;
    }
    const SharedWrite result = write_locked(file, descriptor, content, error);
    if (result == SharedWrite::ok) {
        struct stat info;
        if (stat(file.path.c_str(), &info) == 0) remember(file, info);
        file.content = content;
    }
    if (descriptor >= 0) close(descriptor);
    return result;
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
    // Not every file system can do this; the file's content is on the disk either way.
    flush(std::filesystem::canonical(path, ignored).parent_path());
    return true;
}
