// Files as wholes. Paths are UTF-8; a std::filesystem::path converts by itself.
#pragma once

#include "common/types.h"
#include <cstdio>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

bool file_exists(const std::string& path); // a regular file, symbolic links followed
i64 file_size(const std::string& path);    // -1 unless it is a regular file
// Else opening it may wait for somebody, and reading it never end.
bool is_file_or_drive(const std::string& path);
// Its size, as file or drive. -1 unless its beginning can be read from where it lies: of a drive that was pulled out, the system
// remembers files for a while.
i64 file_size_on_drive(const std::string& path);
bool folder_is_writable(const std::string& path);
// Names the drive on which the path lies, or would lie if it were made. An unmounted drive may leave an empty folder in its place.
u64 drive_of(const std::string& path);
// Tells a folder from another one that lies in its place by now.
struct FolderId {
    u64 device = 0, inode = 0; // there is none
    bool operator==(const FolderId&) const = default;
};
FolderId folder_id(const std::string& path);

// "missing" is told apart because a file that is there but couldn't be read must never be written over.
enum class FileRead { ok, missing, failed };

// Reads a whole regular file of at most `limit` bytes. Otherwise `out` is empty and `error`, if given, says
// why.
FileRead read_file(const std::string& path, std::vector<u8>& out, u64 limit, std::string* error = nullptr);
FileRead read_text_file(const std::string& path, std::string& out, u64 limit, std::string* error = nullptr);

// Replaces the file, or creates it, so that whatever happens either the old or the new content is there,
// whole. The content is on the disk when this returns true. False: the old file is untouched and `error`, if
// given, says why.
bool write_file_atomic(const std::string& path, const void* data, size_t size, std::string* error = nullptr);

// The same for a file that isn't there yet. False also when someone else was faster.
bool create_file_atomic(const std::string& path, const void* data, size_t size, std::string* error = nullptr);

// write_file_atomic without waiting for the disk: readers never see half a file, but a power cut may lose it. For
// files that are rewritten many times a minute.
bool write_file_fast(const std::string& path, const void* data, size_t size, std::string* error = nullptr);

// create_file_atomic in the same way, for files that can be made again.
bool create_file_fast(const std::string& path, const void* data, size_t size, std::string* error = nullptr);

// Takes a broken file out of the way, to where who knows what it should say can mend it. It becomes PATH.bad, or .bad2 and so on:
// older ones may hold more. Returns its new path; "": it couldn't be moved.
std::string set_file_aside(const std::string& path);

// A file, or a folder with all that is in it, with their dates. False: `to` is as it was.
bool copy_whole(const std::string& from, const std::string& to);

// write_file_fast for a program that may be dying: allocates nothing and takes no locks. The parts follow each other.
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

// The running program's file, and the folder that holds it. Packed as an AppImage, it is the image's file and
// folder: what lies beside it is the player's.
std::string program_path();
std::string program_folder();
