// Reads, writes and copies whole files. Paths are UTF-8; a std::filesystem::path converts implicitly.
#pragma once

#include "common/types.h"
#include <cstdio>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

bool file_exists(const std::string& path); // true for regular files, and for links to them
i64 file_size(const std::string& path);    // returns -1 if the path isn't a regular file
// Returns whether the path is a regular file or a block device. Opening anything else, such as a pipe, may block, and reading
// it may never end.
bool is_file_or_drive(const std::string& path);
// Returns the size of a file or block device, or -1 if its first byte can't be read from the drive itself. The cache doesn't
// count, because it keeps files for a while after their drive was unplugged.
i64 file_size_on_drive(const std::string& path);
bool folder_is_writable(const std::string& path);
// Returns a number for the drive that holds the path, or would hold it if it existed. An unmounted drive may leave an empty
// folder behind, which is on another drive.
u64 drive_of(const std::string& path);
// Identifies a folder. Another folder that has taken its place has a different id.
struct FolderId {
    u64 device = 0, inode = 0; // 0 if there is no such folder
    bool operator==(const FolderId&) const = default;
};
FolderId folder_id(const std::string& path);

// `missing` is a separate result, because a file that exists but can't be read must never be overwritten.
enum class FileRead { ok, missing, failed };

// Reads a whole regular file of at most `limit` bytes. On failure, `out` is empty, and `error`, if given, gets the reason.
FileRead read_file(const std::string& path, std::vector<u8>& out, u64 limit, std::string* error = nullptr);
FileRead read_text_file(const std::string& path, std::string& out, u64 limit, std::string* error = nullptr);

// Replaces the file, or creates it. Whatever happens, the file has either its complete old content or its complete new one.
// When this returns true, the new content is on the disk. When it returns false, the old file is unchanged, and `error`, if it
// isn't null, gets the reason.
bool write_file_atomic(const std::string& path, const void* data, size_t size, std::string* error = nullptr);

// Like write_file_atomic, but only creates new files. Fails if another program creates the file first.
bool create_file_atomic(const std::string& path, const void* data, size_t size, std::string* error = nullptr);

// Like write_file_atomic, but doesn't wait for the disk. Readers never see half a file, but a power cut may lose it. Meant for
// files that are rewritten many times a minute.
bool write_file_fast(const std::string& path, const void* data, size_t size, std::string* error = nullptr);

// Like create_file_atomic, but doesn't wait for the disk. Meant for files that can be made again.
bool create_file_fast(const std::string& path, const void* data, size_t size, std::string* error = nullptr);

// Renames a broken file to PATH.bad, so that it can still be repaired. If that file exists, it may contain more, so the new one
// becomes PATH.bad2 and so on. Returns the new path, or "" if the file couldn't be renamed.
std::string set_file_aside(const std::string& path);

// Copies a file, or a folder with everything in it, and keeps the dates. Returns false on failure; `to` is unchanged then.
bool copy_whole(const std::string& from, const std::string& to);

// Writes `parts` one after another, like write_file_fast. Allocates nothing and takes no locks, so it also works while the
// program is crashing.
bool write_report_file(const char* path, std::initializer_list<std::string_view> parts);

// A report that is printed line by line into memory. write() then saves all of it with write_file_fast.
class PrintedReport {
public:
    PrintedReport();
    ~PrintedReport();
    PrintedReport(const PrintedReport&) = delete;
    PrintedReport& operator=(const PrintedReport&) = delete;

    operator FILE*() { return stream_; }
    bool write(const std::string& path);

private:
    char* text_ = nullptr;
    size_t size_ = 0;
    FILE* stream_; // never null
};

// Return the path of the running program, and its folder. For an AppImage, these are the image's own path and folder, because
// the player's files are next to the image.
std::string program_path();
std::string program_folder();
