// A file that appears under its name only when it is complete.
#pragma once

#include "common/types.h"

#include <filesystem>
#include <fstream>

class OutputFile {
public:
    explicit OutputFile(const std::filesystem::path& path);
    // Deletes the unfinished file unless commit() has succeeded.
    ~OutputFile();
    void write(const void* data, size_t size);
    void write_at(u64 offset, const void* data, size_t size);
    u64 size() const { return size_; }
    void commit();

private:
    [[noreturn]] void fail() const;

    std::filesystem::path path_, unfinished_;
    std::ofstream stream_;
    u64 size_ = 0;
    bool committed_ = false;
};
