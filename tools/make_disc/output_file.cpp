#include "tools/make_disc/output_file.h"

#include <stdexcept>

OutputFile::OutputFile(const std::filesystem::path& path) : path_(path), unfinished_(path) {
    unfinished_ += ".unfinished";
    stream_.open(unfinished_, std::ios::binary | std::ios::trunc);
    if (!stream_) fail();
}

OutputFile::~OutputFile() {
    stream_.close();
    std::error_code error;
    if (!committed_) std::filesystem::remove(unfinished_, error);
}

void OutputFile::fail() const { throw std::runtime_error("can't write " + path_.string()); }

void OutputFile::write(const void* data, size_t size) {
    if (!stream_.write(static_cast<const char*>(data), static_cast<std::streamsize>(size))) fail();
    size_ += size;
}

void OutputFile::write_at(u64 offset, const void* data, size_t size) {
    stream_.seekp(static_cast<std::streamoff>(offset));
    stream_.write(static_cast<const char*>(data), static_cast<std::streamsize>(size));
    if (!stream_.seekp(0, std::ios::end)) fail();
}

void OutputFile::commit() {
    stream_.close();
    std::error_code error;
    if (stream_) std::filesystem::rename(unfinished_, path_, error);
    if (!stream_ || error) fail();
    committed_ = true;
}
