// Work that can wait.
#pragma once

#include "common/types.h"

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

// Lowers the priority of this thread, and of those it starts.
void thread_to_background();

// Runs one job at a time on a low-priority thread. A new job replaces the last one. If no thread can be created, start() runs
// the job itself.
class BackgroundJob {
public:
    using StillWanted = std::function<bool()>; // false: the job is no longer wanted, and should end soon

    ~BackgroundJob();
    void start(std::function<void(const StillWanted&)> work);
    void stop(); // without waiting for its end
    bool is_busy() const { return busy_; }

private:
    void run();

    std::mutex mutex_;
    std::condition_variable wake_;
    std::function<void(const StillWanted&)> next_;
    std::thread thread_;
    std::atomic<u64> latest_ = 0;
    std::atomic<bool> busy_ = false;
    bool quit_ = false;
};
