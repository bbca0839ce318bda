#include "platform/drives.h"

#include "platform/threads.h"

#include <condition_variable>
#include <mutex>
#include <pthread.h>
#include <time.h>

using namespace std::chrono_literals;

static i32 clock_of(pthread_t thread) {
    i32 clock;
    return pthread_getcpuclockid(thread, &clock) == 0 ? clock : 0;
}

// --- Threads. Starting one takes longer than most answers, so one of them waits a while for the next question ---

namespace {

struct WaitingThread {
    i32 clock = clock_of(pthread_self());
    std::packaged_task<void()> work;
    std::condition_variable wakes;
};
std::mutex s_mutex;
WaitingThread* s_waiting; // null if no thread is waiting

void answer(std::packaged_task<void()> work) {
    WaitingThread own;
    while (work.valid()) {
        work();
        work = {}; // freed at once, because the work may hold open files
        std::unique_lock lock(s_mutex);
        if (s_waiting) return;
        s_waiting = &own;
        if (!own.wakes.wait_for(lock, 1s, [&] { return own.work.valid(); })) s_waiting = nullptr;
        work = std::move(own.work);
    }
}

bool give_to_waiting(std::packaged_task<void()>& task, i32& clock) {
    std::lock_guard lock(s_mutex);
    if (!s_waiting) return false;
    clock = s_waiting->clock;
    s_waiting->work = std::move(task);
    s_waiting->wakes.notify_one();
    s_waiting = nullptr;
    return true;
}

} // namespace

void DriveQuestion::begin(std::function<void()> work) {
    std::packaged_task<void()> task([work] {
        const DriveWait wait;
        work();
    });
    answer_ = task.get_future();
    if (give_to_waiting(task, clock_)) return;
    std::thread thread;
    if (!start_thread(thread, [task = std::move(task)]() mutable { answer(std::move(task)); })) {
        answer_ = {}, work();
        return;
    }
    clock_ = clock_of(thread.native_handle());
    thread.detach();
}

bool DriveQuestion::is_blocked() {
    timespec now;
    if (!is_open() || !clock_ || clock_gettime(clock_, &now) != 0) return false;
    const u64 worked_ns = u64(now.tv_sec) * 1000000000 + u64(now.tv_nsec);
    return std::exchange(worked_ns_, worked_ns) == worked_ns;
}

bool DriveQuestion::wait() {
    if (answer_.valid() && answer_.wait_for(1s) != std::future_status::ready) return false;
    answer_ = {};
    return true;
}

bool DriveQuestion::is_open() const { return answer_.valid() && answer_.wait_for(0s) != std::future_status::ready; }

bool DriveQuestion::ask(std::function<void()> work) {
    if (drives_are_waited_for()) {
        work();
        return true;
    }
    begin(std::move(work));
    return wait();
}
