// Files that other programs may write as well, while we do.
#pragma once

#include "platform/files.h"

// A file as it was when we last read or wrote it.
struct SharedFile {
    std::string path;
    std::vector<u8> content;
    u64 device = 0, inode = 0;
    i64 size = -1;        // there was no regular file
    FolderId folder = {}; // in which it lay
    i64 changed_ns = 0, written_ns = 0;
    bool settled = false;  // whoever writes it now changes its times, however coarse they are
    bool was_held = false; // by another program, when we last wanted to write
};

FileRead read_shared_file(SharedFile& file, u64 limit, std::string* error = nullptr);
// Whether it is no longer as we know it. One that is gone isn't meant.
bool is_shared_file_changed(SharedFile& file);

// Writes the new content, unless the file isn't as we know it. A small change is made where it lies, without waiting for the
// disk. One that has another name besides (a copy that somebody keeps) is replaced.
enum class SharedWrite { ok, changed, failed };
SharedWrite write_shared_file(SharedFile& file, const std::vector<u8>& content, std::string* error = nullptr);

// What was written without waiting is on the disk when this returns true.
bool flush_file(const std::string& path, std::string* error);
