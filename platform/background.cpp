#include "platform/background.h"

#include "platform/threads.h"

#include <utility>
#ifdef __linux__
#include <sys/resource.h>
#endif

void thread_to_background() {
#ifdef __linux__
    constexpr int POLITE = 10;
    setpriority(PRIO_PROCESS, 0, POLITE); // on Linux, this only changes the calling thread
#endif
}

BackgroundJob::~BackgroundJob() {
    stop();
    {
        std::lock_guard lock(mutex_);
        quit_ = true;
    }
    wake_.notify_all();
    if (thread_.joinable()) thread_.join();
}

void BackgroundJob::start(std::function<void(const StillWanted&)> work) {
    std::unique_lock lock(mutex_);
    latest_++;
    if (!thread_.joinable() && !start_thread(thread_, [this] { run(); })) {
        lock.unlock();
        return work([] { return true; });
    }
    busy_ = true;
    next_ = std::move(work);
    wake_.notify_all();
}

void BackgroundJob::stop() {
    std::lock_guard lock(mutex_);
    latest_++;
    busy_ = false;
    next_ = nullptr;
}

void BackgroundJob::run() {
    thread_to_background();
    std::unique_lock lock(mutex_);
    for (;;) {
        wake_.wait(lock, [&] { return quit_ || next_; });
        if (quit_) return;
        const auto work = std::exchange(next_, nullptr);
        const u64 job = latest_;
        lock.unlock();
        work([this, job] { return latest_ == job; });
        lock.lock();
        if (latest_ == job) busy_ = false;
    }
}
