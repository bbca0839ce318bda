#include "platform/files.h"
#include "platform/environment.h"
#include <algorithm>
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
#include <new>
#include <set>
#include <string_view>
#include <sys/stat.h>
#include <unistd.h>

// Opens /dev/null for standard streams that the parent process has closed. Otherwise the next file to be opened, or the
// connection to the display, would get their descriptors, and then receive what the program prints.
__attribute__((constructor)) static void fill_standard_streams() {
    int file;
    do {
        file = open("/dev/null", O_RDWR);
    } while (file >= 0 && file <= STDERR_FILENO);
    if (file >= 0) close(file);
}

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
    constexpr off_t DROPPED_BYTES = 1 << 20; // bytes to drop from the cache, which only drops whole pages
    const i64 size = lseek(file, 0, SEEK_END);
    char first;
    posix_fadvise(file, 0, DROPPED_BYTES, POSIX_FADV_DONTNEED);
    const bool is_there = pread(file, &first, 1, 0) == 1;
    close(file);
    return is_there ? size : -1;
}

bool folder_is_writable(const std::string& path) { return access(path.c_str(), W_OK | X_OK) == 0; }

u64 drive_of(const std::string& path) {
    struct stat info = {};
    if (stat(path.c_str(), &info) == 0 || path == "/" || path == ".") return info.st_dev;
    return drive_of(folder_of(path));
}

FolderId folder_id(const std::string& path) {
    struct stat info;
    if (stat(path.c_str(), &info) != 0) return {};
    return {info.st_dev, info.st_ino};
}

// Reads the open file into `out`. Returns null on success, else the reason.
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
    const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK); // opening a named pipe mustn't block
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
    const FileRead result = read_whole(path, out, limit, error);
    if (out.starts_with("\xEF\xBB\xBF")) out.erase(0, 3); // the byte-order mark that some editors begin files with
    return result;
}

static bool write_all(int file, std::string_view data) {
    while (!data.empty()) {
        const ssize_t count = write(file, data.data(), data.size());
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return false;
        data.remove_prefix(size_t(count));
    }
    return true;
}

// Creates an empty temporary file in the target's folder. Its name doesn't contain the target's name, which may already have
// the maximum length.
static int create_temporary(const char* target, char (&path)[PATH_MAX]) {
    static std::atomic<u32> s_count;
    const char* slash = strrchr(target, '/');
    const int folder = slash ? int(slash + 1 - target) : 0;
    int file;
    do {
        snprintf(path, sizeof path, "%.*s.psxtovel-%d-%u.tmp", folder, target, int(getpid()), s_count++);
        file = open(path, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    } while (file < 0 && errno == EEXIST);
    return file;
}

// Deletes the temporary files of killed programs, once per folder.
static void clean_up_after_others(const std::string& folder) {
    static std::mutex s_lock;
    static std::set<std::string>& s_clean = *new std::set<std::string>; // never freed, because threads write until the end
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
    fsync(file); // not every file system can do this; the new content is in place either way
    close(file);
}

static bool rename_over(const char* from, const char* to) { return rename(from, to) == 0; }
static bool rename_to_new(const char* from, const char* to) {
    if (renameat2(AT_FDCWD, from, AT_FDCWD, to, RENAME_NOREPLACE) == 0) return true;
    if (errno != EINVAL) return false;
    // Some file systems don't have RENAME_NOREPLACE, and some of these have no hard links either.
    if (link(from, to) == 0) return unlink(from) == 0;
    return errno != EEXIST && access(to, F_OK) != 0 && rename(from, to) == 0;
}

// Follows a player's symbolic link, so that the file that it points to is replaced, and not the link.
static const char* resolve(const char* path, char (&resolved)[PATH_MAX]) { return realpath(path, resolved) ? resolved : path; }

static constexpr int NOT_A_FILE = -1; // result of replace(); differs from all errno values

// Sets the file's mode, unless it is already right: setting it fails on file systems where all files have the same mode.
static bool set_mode(int file, mode_t mode) {
    struct stat info;
    return (fstat(file, &info) == 0 && info.st_mode == mode) || fchmod(file, mode & 07777) == 0;
}

// Writes a temporary file next to the target, then puts it in the target's place. Allocates nothing and takes no locks, because
// crash handlers use it, too. Returns 0 on success, else NOT_A_FILE or an errno value.
static int replace(const char* target, std::initializer_list<std::string_view> parts, bool wait_for_disk,
                   bool (*put_in_place)(const char*, const char*)) {
    struct stat old;
    const bool exists = stat(target, &old) == 0;
    if (exists && !S_ISREG(old.st_mode)) return NOT_A_FILE;
    if (exists && access(target, W_OK) != 0) return errno;
    if (!exists && lstat(target, &old) == 0) return ENOENT; // the target is a broken link, whose drive may come back
    char temporary[PATH_MAX];
    const int file = create_temporary(target, temporary);
    if (file < 0) return errno;

    bool written = std::ranges::all_of(parts, [file](std::string_view part) { return write_all(file, part); });
    if (written && exists) written = set_mode(file, old.st_mode);
    if (written && wait_for_disk) written = fsync(file) == 0;
    int reason = errno;
    if (close(file) != 0 && written) {
        written = false;
        reason = errno;
    }
    if (written && !put_in_place(temporary, target)) {
        written = false;
        reason = errno;
    }
    if (!written) unlink(temporary);
    return written ? 0 : reason;
}

static bool replace_file(const std::string& path, const void* data, size_t size, bool wait_for_disk, std::string* error,
                         bool (*put_in_place)(const char*, const char*) = rename_over) {
    char resolved[PATH_MAX];
    const char* target = resolve(path.c_str(), resolved);
    const std::string folder = folder_of(target);
    clean_up_after_others(folder);
    const int reason = replace(target, {{static_cast<const char*>(data), size}}, wait_for_disk, put_in_place);
    if (reason) return fail(error, "can't write", path, reason == NOT_A_FILE ? "not a regular file" : strerror(reason));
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

std::string set_file_aside(const std::string& path) {
    std::string aside = path + ".bad";
    std::error_code problem;
    for (int number = 2; std::filesystem::exists(aside, problem); number++) aside = path + ".bad" + std::to_string(number);
    std::filesystem::rename(path, aside, problem);
    return problem ? "" : aside;
}

bool copy_whole(const std::string& from, const std::string& to) {
    namespace fs = std::filesystem;
    const fs::path part = to + ".part";
    std::error_code error, ignored;
    const auto keep_date = [&](const fs::path& original, const fs::path& copy) {
        const fs::file_time_type date = fs::last_write_time(original, ignored);
        if (!ignored) fs::last_write_time(copy, date, ignored);
    };
    fs::remove_all(part, ignored);
    fs::copy(from, part, fs::copy_options::recursive, error);
    keep_date(from, part);
    // An error ends the loop. If `part` is a single file, that happens at once, because there are no entries to visit.
    std::error_code end_of_files;
    for (fs::recursive_directory_iterator at(part, end_of_files), end; !end_of_files && at != end; at.increment(end_of_files))
        keep_date(fs::path(from) / at->path().lexically_relative(part), at->path());
    if (!error) fs::rename(part, to, error);
    if (error) fs::remove_all(part, ignored);
    return !error;
}

bool write_report_file(const char* path, std::initializer_list<std::string_view> parts) {
    char resolved[PATH_MAX];
    return replace(resolve(path, resolved), parts, false, rename_over) == 0;
}

PrintedReport::PrintedReport() : stream_(open_memstream(&text_, &size_)) {
    if (!stream_) throw std::bad_alloc();
}

PrintedReport::~PrintedReport() {
    fclose(stream_);
    free(text_);
}

bool PrintedReport::write(const std::string& path) {
    return fflush(stream_) == 0 && !ferror(stream_) && write_file_fast(path, text_, size_);
}

std::string program_path() {
    char text[PATH_MAX];
    const ssize_t length = readlink("/proc/self/exe", text, sizeof text);
    std::string program = length > 0 ? std::string(text, length) : std::string();

    // If an update has replaced the program while it runs, the kernel appends this to the old file's name.
    constexpr std::string_view REPLACED = " (deleted)";
    if (program.ends_with(REPLACED) && !file_exists(program)) program.resize(program.size() - REPLACED.size());

    // An AppImage passes these variables on to everything that it starts. They only count if this program is inside its mount.
    const std::string image = env_text("APPIMAGE"), mount = env_text("APPDIR");
    const bool is_ours = !image.empty() && (mount.empty() || program.starts_with(mount + "/"));
    return is_ours ? image : program;
}

std::string program_folder() { return folder_of(program_path()); }
