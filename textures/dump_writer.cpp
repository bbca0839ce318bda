#include "textures/dump_writer.h"

#include "common/png.h"
#include "platform/files.h"
#include "platform/threads.h"

#include <filesystem>
#include <utility>

// Writes the picture unless the file exists. Returns what went wrong, or "" if nothing did.
static std::string write_dump(const std::string& path, const TextureImage& image) {
    namespace fs = std::filesystem;
    std::error_code error;
    fs::create_directories(fs::path(path).parent_path(), error);
    if (error) return "cannot create texture dump directory: " + error.message();
    if (file_exists(path)) return "";
    const std::vector<u8> png = png_encode(image.width, image.height, 4, image.pixels.data());
    if (png.empty()) return "texture dump allocation failed";
    if (create_file_fast(path, png.data(), png.size()) || file_exists(path)) return "";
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

void DumpWriter::write(const std::string& path, TextureImage image) {
    constexpr u64 BYTES_MAX = 32 << 20;
    const u64 bytes = image.pixels.size();
    std::unique_lock lock(mutex_);
    if (!worker_.joinable() && !start_thread(worker_, [this] { run(); })) {
        error_ = write_dump(path, image);
        return;
    }
    changed_.wait(lock, [&] { return jobs_.empty() || waiting_bytes_ + bytes <= BYTES_MAX; });
    if (!error_.empty()) return;
    waiting_bytes_ += bytes;
    jobs_.push_back({path, std::move(image)});
    changed_.notify_all();
}

void DumpWriter::finish() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return jobs_.empty() && !busy_; });
}

std::string DumpWriter::take_error() {
    std::lock_guard lock(mutex_);
    return std::exchange(error_, "");
}

void DumpWriter::run() {
    std::unique_lock lock(mutex_);
    for (;;) {
        changed_.wait(lock, [&] { return stop_ || !jobs_.empty(); });
        if (jobs_.empty()) return;
        const Job job = std::move(jobs_.front());
        jobs_.pop_front();
        busy_ = true;
        lock.unlock();
        std::string error = write_dump(job.path, job.image);
        lock.lock();
        waiting_bytes_ -= job.image.pixels.size();
        if (!error.empty()) {
            error_ = std::move(error);
            jobs_.clear();
            waiting_bytes_ = 0;
        }
        busy_ = false;
        changed_.notify_all();
    }
}
