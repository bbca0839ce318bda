// Files that other programs may write at the same time.
#pragma once

#include "platform/files.h"

// A file as it was when we last read or wrote it.
struct SharedFile {
    std::string path;
    std::vector<u8> content;
    u64 device = 0, inode = 0;
    i64 size = -1;        // -1: there was no regular file
    FolderId folder = {}; // that held the file
    i64 changed_ns = 0, written_ns = 0;
    bool settled = false;  // any write from now on changes its times, however coarse they are
    bool was_held = false; // locked by another program when we last wanted to write
};

FileRead read_shared_file(SharedFile& file, u64 limit, std::string* error = nullptr);
// Whether the file has changed since we last read or wrote it. False if it is gone.
bool is_shared_file_changed(SharedFile& file);

// Writes the new content, unless the file has changed since we last read or wrote it. A small change is made in place, without
// waiting for the disk. A file with several hard links is replaced instead, because the other names may be backups.
enum class SharedWrite { ok, changed, failed };
SharedWrite write_shared_file(SharedFile& file, const std::vector<u8>& content, std::string* error = nullptr);

// Returns true once everything written to the file is on the disk.
bool flush_file(const std::string& path, std::string* error);
