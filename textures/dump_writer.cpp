#include "textures/dump_writer.h"

#include "common/png.h"
#include "platform/files.h"

#include <filesystem>

// What went wrong; empty: nothing.
static std::string write_dump(const std::string& path, const TextureImage& image) {
    namespace fs = std::filesystem;
    std::error_code error;
    fs::create_directories(fs::path(path).parent_path(), error);
    if (error) return "cannot create texture dump directory: " + error.message();
    if (file_exists(path)) return "";
    const std::vector<u8> png = png_encode(image.width, image.height, 4, image.pixels.data());
    if (png.empty()) return "texture dump allocation failed";
    if (create_file_atomic(path, png.data(), png.size()) || file_exists(path)) return "";
    return "cannot write texture dump PNG";
}

DumpWriter::~DumpWriter() {
    {
        std::lock_guard lock(mutex_);
        stop_ = true;
    }
    changed_.notify_all();
    if (worker_.joinable()) worker_.join();
}

bool DumpWriter::write(const std::string& path, TextureImage image, std::string* error) {
    constexpr size_t JOBS_MAX = 8;
    constexpr u64 BYTES_MAX = 32 << 20;
    const u64 bytes = image.pixels.size();
    std::unique_lock lock(mutex_);
    if (!worker_.joinable()) worker_ = std::thread([this] { run(); });
    changed_.wait(lock, [&] {
        return !error_.empty() || jobs_.empty() || (jobs_.size() < JOBS_MAX && waiting_bytes_ + bytes <= BYTES_MAX);
    });
    if (!error_.empty()) {
        *error = error_;
        return false;
    }
    waiting_bytes_ += bytes;
    jobs_.push_back({path, std::move(image)});
    changed_.notify_all();
    return true;
}

bool DumpWriter::finish(std::string* error) {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return jobs_.empty() && !busy_; });
    if (!error_.empty() && error) *error = error_;
    return error_.empty();
}

std::string DumpWriter::error() {
    std::lock_guard lock(mutex_);
    return error_;
}

void DumpWriter::run() {
    std::unique_lock lock(mutex_);
    for (;;) {
        changed_.wait(lock, [&] { return stop_ || !jobs_.empty(); });
        if (jobs_.empty()) return;
        Job job = std::move(jobs_.front());
        jobs_.pop_front();
        busy_ = true;
        lock.unlock();
        const std::string error = write_dump(job.path, job.image);
        lock.lock();
        if (error_.empty()) error_ = error;
        waiting_bytes_ -= job.image.pixels.size();
        busy_ = false;
        changed_.notify_all();
    }
}
