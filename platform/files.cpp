#include "platform/files.h"
#include "platform/environment.h"
#include <atomic>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <mutex>
#include <set>
#include <string_view>
#include <sys/stat.h>
#include <unistd.h>

static bool fail(std::string* error, const char* what, const std::string& path, const char* why) {
    if (error) *error = std::string(what) + " " + path + ": " + why;
    return false;
}

static std::string folder_of(const std::string& path) {
    const size_t slash = path.rfind('/');
    if (slash == std::string::npos) return ".";
    return slash == 0 ? "/" : path.substr(0, slash);
}

bool file_exists(const std::string& path) { return file_size(path) >= 0; }

i64 file_size(const std::string& path) {
    struct stat info;
    return stat(path.c_str(), &info) == 0 && S_ISREG(info.st_mode) ? info.st_size : -1;
}

bool is_file_or_drive(const std::string& path) {
    struct stat info;
    return stat(path.c_str(), &info) == 0 && (S_ISREG(info.st_mode) || S_ISBLK(info.st_mode));
}

i64 file_size_on_drive(const std::string& path) {
    const int file = is_file_or_drive(path) ? open(path.c_str(), O_RDONLY | O_CLOEXEC) : -1;
    if (file < 0) return -1;
    constexpr off_t FORGOTTEN = 1 << 20; // whole pages only
    const i64 size = lseek(file, 0, SEEK_END);
    char first;
    posix_fadvise(file, 0, FORGOTTEN, POSIX_FADV_DONTNEED);
    const bool is_there = pread(file, &first, 1, 0) == 1;
    close(file);
    return is_there ? size : -1;
}

bool folder_is_writable(const std::string& path) { return access(path.c_str(), W_OK | X_OK) == 0; }

// Reads into `out` from the open file. Gives the reason when that fails.
template <typename Buffer> static const char* read_all(int file, Buffer& out, u64 limit) {
    struct stat info;
    if (fstat(file, &info) != 0) return strerror(errno);
    if (!S_ISREG(info.st_mode)) return "not a regular file";
    if (static_cast<u64>(info.st_size) > limit) return "the file is too large";

    out.resize(info.st_size);
    size_t got = 0;
    while (got < out.size()) {
        const ssize_t count = read(file, out.data() + got, out.size() - got);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return strerror(errno);
        if (count == 0) return "the file became shorter while it was read";
        got += count;
    }
    return nullptr;
}

template <typename Buffer> static FileRead read_whole(const std::string& path, Buffer& out, u64 limit, std::string* error) {
    out.clear();
    const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK); // a named pipe mustn't hold us up
    if (file < 0) {
        const int reason = errno;
        fail(error, "can't read", path, strerror(reason));
        return reason == ENOENT || reason == ENOTDIR ? FileRead::missing : FileRead::failed;
    }
    const char* reason = read_all(file, out, limit);
    close(file);
    if (!reason) return FileRead::ok;
    out.clear();
    fail(error, "can't read", path, reason);
    return FileRead::failed;
}

FileRead read_file(const std::string& path, std::vector<u8>& out, u64 limit, std::string* error) {
    return read_whole(path, out, limit, error);
}

FileRead read_text_file(const std::string& path, std::string& out, u64 limit, std::string* error) {
    return read_whole(path, out, limit, error);
}

static bool write_all(int file, const void* data, size_t size) {
    const auto* from = static_cast<const u8*>(data);
    while (size > 0) {
        const ssize_t count = write(file, from, size);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return false;
        from += count;
        size -= count;
    }
    return true;
}

// A new, empty file that nobody else has. Its name doesn't depend on the target's, which may be as long as
// names get.
static int create_temporary(const std::string& folder, mode_t mode, std::string& path) {
    static std::atomic<u32> s_count;
    int file;
    do {
        path = folder + "/.psxtovel-" + std::to_string(getpid()) + "-" + std::to_string(s_count++) + ".tmp";
        file = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode);
    } while (file < 0 && errno == EEXIST);
    return file;
}

// What a program that was killed left behind. Once for each folder.
static void clean_up_after_others(const std::string& folder) {
    static std::mutex s_lock;
    static std::set<std::string>& s_clean = *new std::set<std::string>; // threads write until the very end
    {
        std::lock_guard guard(s_lock);
        if (!s_clean.insert(folder).second) return;
    }
    std::error_code error;
    for (std::filesystem::directory_iterator at(folder, error), end; !error && at != end; at.increment(error)) {
        int process = 0, length = 0;
        const std::string name = at->path().filename();
        sscanf(name.c_str(), ".psxtovel-%d-%*u.tmp%n", &process, &length);
        if (length == int(name.size()) && kill(process, 0) != 0 && errno == ESRCH) unlink(at->path().c_str());
    }
}

static void flush_folder(const std::string& folder) {
    const int file = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (file < 0) return;
    fsync(file); // some file systems can't; the new content is in place either way
    close(file);
}

static bool rename_over(const char* from, const char* to) { return rename(from, to) == 0; }
static bool rename_to_new(const char* from, const char* to) {
    if (renameat2(AT_FDCWD, from, AT_FDCWD, to, RENAME_NOREPLACE) == 0) return true;
    if (errno != EINVAL) return false;
    return link(from, to) == 0 && unlink(from) == 0; // where the file system doesn't know the flag
}

static bool replace_file(const std::string& path, const void* data, size_t size, bool wait_for_disk, std::string* error,
                         bool (*put_in_place)(const char*, const char*) = rename_over) {
    // A player's symbolic link stays one: the file behind it is replaced.
    char resolved[PATH_MAX];
    const std::string target = realpath(path.c_str(), resolved) ? resolved : path;

    struct stat old;
    const bool exists = stat(target.c_str(), &old) == 0;
    if (exists && !S_ISREG(old.st_mode)) return fail(error, "can't write", path, "not a regular file");
    if (exists && access(target.c_str(), W_OK) != 0) return fail(error, "can't write", path, strerror(errno));

    const std::string folder = folder_of(target);
    clean_up_after_others(folder);
    std::string temporary;
    const int file = create_temporary(folder, 0666, temporary);
    if (file < 0) return fail(error, "can't write", path, strerror(errno));

    bool written = write_all(file, data, size);
    if (written && exists) written = fchmod(file, old.st_mode & 07777) == 0;
    if (written && wait_for_disk) written = fsync(file) == 0;
    int reason = errno;
    if (close(file) != 0 && written) {
        written = false;
        reason = errno;
    }
    if (written && !put_in_place(temporary.c_str(), target.c_str())) {
        written = false;
        reason = errno;
    }
    if (!written) {
        unlink(temporary.c_str());
        return fail(error, "can't write", path, strerror(reason));
    }
    if (wait_for_disk) flush_folder(folder);
    return true;
}

bool write_file_atomic(const std::string& path, const void* data, size_t size, std::string* error) {
    return replace_file(path, data, size, true, error);
}

bool create_file_atomic(const std::string& path, const void* data, size_t size, std::string* error) {
    return replace_file(path, data, size, true, error, rename_to_new);
}

bool write_file_fast(const std::string& path, const void* data, size_t size, std::string* error) {
    return replace_file(path, data, size, false, error);
}

bool create_file_fast(const std::string& path, const void* data, size_t size, std::string* error) {
    return replace_file(path, data, size, false, error, rename_to_new);
}

std::string program_path() {
    char text[PATH_MAX];
    const ssize_t length = readlink("/proc/self/exe", text, sizeof text);
    std::string program = length > 0 ? std::string(text, length) : std::string();

    // An update that came while we run has put a new program in our place, and the system marks the old one's name.
    constexpr std::string_view REPLACED = " (deleted)";
    if (program.ends_with(REPLACED) && !file_exists(program)) program.resize(program.size() - REPLACED.size());

    // An image hands these to everything it starts. Only if we lie inside its mount is it ours.
    const std::string image = env_text("APPIMAGE"), mount = env_text("APPDIR");
    const bool is_ours = !image.empty() && (mount.empty() || program.starts_with(mount + "/"));
    return is_ours ? image : program;
}

std::string program_folder() { return folder_of(program_path()); }
