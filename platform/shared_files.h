// Reads and writes files that other programs may write at the same time.
#pragma once

#include "platform/files.h"

// A file as it was when this program last read or wrote it.
struct SharedFile {
    std::string path;
    std::vector<u8> content;
    u64 device = 0, inode = 0;
    i64 size = -1;        // -1 if there was no regular file
    FolderId folder = {}; // the folder that held the file
    i64 changed_ns = 0, written_ns = 0;
    bool settled = false;  // set if the times are so old that any new write would change them
    bool was_held = false; // set if another program had locked the file at the last attempt to write
};

FileRead read_shared_file(SharedFile& file, u64 limit, std::string* error = nullptr);
// Returns whether the file has changed since this program last read or wrote it. Returns false if the file is gone.
bool is_shared_file_changed(SharedFile& file);

// Writes the new content, unless the file has changed since we last read or wrote it. A small change is made in place, without
// waiting for the disk. A file with several hard links is replaced instead, because the other names may be backups.
enum class SharedWrite { ok, changed, failed };
SharedWrite write_shared_file(SharedFile& file, const std::vector<u8>& content, std::string* error = nullptr);

// Waits until everything written to the file is on the disk. Returns false and sets `error` on failure.
bool flush_file(const std::string& path, std::string* error);
