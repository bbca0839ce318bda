// Files that other programs may write as well, while we do.
#pragma once

#include "common/types.h"
#include <string>

// Tells one content of a file from the next: every write changes it, and so does another file in its place.
struct FileStamp {
    u64 device = 0, inode = 0;
    i64 size = -1; // there is no regular file
    i64 changed_ns = 0, written_ns = 0;
    bool operator==(const FileStamp&) const = default;
};
FileStamp file_stamp(const std::string& path);

// Changes some bytes where they lie and brings the stamp up to date, without waiting for the disk. False: the file isn't the
// one that the stamp tells of, has another name besides (a copy that somebody keeps), or can't be written.
bool patch_file(const std::string& path, u64 at, const void* data, size_t size, FileStamp& stamp);

// What was written without waiting is on the disk when this returns true.
bool flush_file(const std::string& path, std::string* error);
