#include "common/log.h"
#include "platform/files.h"
#include "platform/shared_files.h"
#include "platform/threads.h"
#include "runtime/devices/memcard/memcard_local.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <set>
#include <utility>

namespace {

using Clock = std::chrono::steady_clock;
constexpr auto QUIET = std::chrono::milliseconds(500);

void settle(const std::string& path) {
    std::string error;
    if (!flush_file(path, &error) && file_exists(path))
        log_warn("a memory card may not survive a power failure: %s", error.c_str());
}

class Settler {
public:
    void add(const std::string& path) {
        std::lock_guard guard(lock_);
        if (!runs_ && !start()) return settle(path);
        written_.insert(path);
        due_ = Clock::now() + QUIET;
        changed_.notify_all();
    }

    // Flushes all files now. Stops waiting for a dead drive after a few seconds. The data is then still in the system's cache.
    void finish() {
        constexpr auto LONGEST = std::chrono::seconds(5);
        std::unique_lock lock(lock_);
        ends_ = true;
        changed_.notify_all();
        changed_.wait_for(lock, LONGEST, [this] { return !runs_; });
        ends_ = false;
    }

private:
    bool start() {
        std::thread thread;
        runs_ = start_thread(thread, [this] { run(); });
        if (runs_) thread.detach();
        return runs_;
    }

    void run() {
        std::unique_lock lock(lock_);
        while (true) {
            changed_.wait(lock, [this] { return ends_ || !written_.empty(); });
            if (written_.empty()) {
                runs_ = false;
                return changed_.notify_all();
            }
            while (!ends_ && Clock::now() < due_) changed_.wait_until(lock, due_);
            const std::set<std::string> paths = std::exchange(written_, {});
            lock.unlock();
            {
                const DriveWait wait;
                std::ranges::for_each(paths, settle);
            }
            lock.lock();
        }
    }

    std::mutex lock_;
    std::condition_variable changed_;
    std::set<std::string> written_;
    Clock::time_point due_;
    bool ends_ = false, runs_ = false;
};

Settler& s_settler = *new Settler; // its thread may outlive everything else

} // namespace

void card_settle_soon(const std::string& path) { s_settler.add(path); }
void card_settle_now() { s_settler.finish(); }
