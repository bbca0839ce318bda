// Reads, writes and copies whole files. Paths are UTF-8; a std::filesystem::path converts implicitly.
#pragma once

#include "common/types.h"
#include <cstdio>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

bool file_exists(const std::string& path); // a regular file, symbolic links followed
i64 file_size(const std::string& path);    // -1 unless it is a regular file
// A regular file or a block device. Opening anything else, such as a pipe, may block, and reading it may never end.
bool is_file_or_drive(const std::string& path);
// Size of a file or block device; -1 unless its first byte can be read from the drive itself. The cache keeps files for a while
// after their drive was pulled out.
i64 file_size_on_drive(const std::string& path);
bool folder_is_writable(const std::string& path);
// Identifies the drive that holds the path, or would hold it if it existed. An unmounted drive may leave an empty folder in its
// place.
u64 drive_of(const std::string& path);
// Tells a folder from another one that has taken its place.
struct FolderId {
    u64 device = 0, inode = 0; // 0: no such folder
    bool operator==(const FolderId&) const = default;
};
FolderId folder_id(const std::string& path);

// "missing" is separate, because a file that exists but can't be read must never be overwritten.
enum class FileRead { ok, missing, failed };

// Reads a whole regular file of at most `limit` bytes. Otherwise `out` is empty and `error`, if given, says
// why.
FileRead read_file(const std::string& path, std::vector<u8>& out, u64 limit, std::string* error = nullptr);
FileRead read_text_file(const std::string& path, std::string& out, u64 limit, std::string* error = nullptr);

// Replaces the file, or creates it, so that whatever happens either the old or the new content is there,
// whole. The content is on the disk when this returns true. False: the old file is untouched and `error`, if
// given, says why.
bool write_file_atomic(const std::string& path, const void* data, size_t size, std::string* error = nullptr);

// The same for a file that doesn't exist yet. Fails if another program creates it first.
bool create_file_atomic(const std::string& path, const void* data, size_t size, std::string* error = nullptr);

// write_file_atomic without waiting for the disk: readers never see half a file, but a power cut may lose it. For
// files that are rewritten many times a minute.
bool write_file_fast(const std::string& path, const void* data, size_t size, std::string* error = nullptr);

// create_file_atomic without waiting for the disk, for files that can be made again.
bool create_file_fast(const std::string& path, const void* data, size_t size, std::string* error = nullptr);

// Renames a broken file to PATH.bad, so that it can still be repaired. If there is one already, which may hold more, the file
// becomes .bad2 and so on. Returns the new path; "": it couldn't be renamed.
std::string set_file_aside(const std::string& path);

// Copies a file, or a folder with everything in it, and keeps their dates. False: `to` is unchanged.
bool copy_whole(const std::string& from, const std::string& to);

// write_file_fast for a program that may be dying: allocates nothing and takes no locks. Writes `parts` one after another.
bool write_report_file(const char* path, std::initializer_list<std::string_view> parts);

// A report that is printed line by line, and becomes a file as a whole, by write_file_fast.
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

// The running program's file, and the folder that holds it. For an AppImage these are the image's own file and folder, because
// the player's files are next to that.
std::string program_path();
std::string program_folder();
