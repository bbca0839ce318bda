#include "platform/files.h"
#include "platform/threads.h"
#include "runtime/overlay/overlay_local.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

namespace {

std::atomic<u32> s_loaded, s_pending;

class Warmer {
public:
    ~Warmer() { end(); }

    void start(std::vector<std::string> paths, u32 delay_ms) {
        end();
        s_pending = (u32)paths.size();
        s_loaded = 0;
        is_stopping_ = false;
        if (!start_thread(thread_, [this, paths = std::move(paths), delay_ms] { run(paths, delay_ms); })) s_pending = 0;
    }
    void end() {
        {
            std::lock_guard lock(lock_);
            is_stopping_ = true;
        }
        wakes_.notify_all();
        if (thread_.joinable()) thread_.join();
    }

private:
    bool stops_within(u32 ms) {
        std::unique_lock lock(lock_);
        return wakes_.wait_for(lock, std::chrono::milliseconds(ms), [this] { return is_stopping_; });
    }
    void run(const std::vector<std::string>& paths, u32 delay_ms) {
        enum : u32 { LARGEST = 256 << 20 };
        std::vector<u8> file;
        for (const std::string& path : paths) {
            if (stops_within(delay_ms)) break;
            delay_ms = 0;
            s_loaded += read_file(path, file, LARGEST) == FileRead::ok;
            s_pending--;
        }
        s_pending = 0;
    }

    std::mutex lock_;
    std::condition_variable wakes_;
    bool is_stopping_ = false;
    std::thread thread_;
};
Warmer s_warmer;

} // namespace

void image_warm_start(std::vector<std::string> paths, u32 delay_ms) {
    if (!paths.empty()) s_warmer.start(std::move(paths), delay_ms);
}
void image_warm_end() { s_warmer.end(); }
u32 overlay_images_warm() { return s_loaded; }
u32 overlay_images_pending() { return s_pending; }
