// Runs work that isn't urgent on a low-priority thread.
#pragma once

#include "common/types.h"

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

// Lowers the priority of the calling thread, and of all threads that it starts afterwards.
void thread_to_background();

// Runs one job at a time on a low-priority thread. A new job replaces the last one. If no thread can be created, start() runs
// the job itself.
class BackgroundJob {
public:
    // A job calls this from time to time, and should end soon after it has returned false.
    using StillWanted = std::function<bool()>;

    ~BackgroundJob();
    void start(std::function<void(const StillWanted&)> work);
    void stop(); // doesn't wait for the job's end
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
