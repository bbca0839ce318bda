#include "platform/drives.h"

#include "platform/threads.h"

#include <pthread.h>
#include <time.h>

using namespace std::chrono_literals;

void DriveQuestion::begin(std::function<void()> work) {
    std::packaged_task<void()> task([work] {
        const DriveWait wait;
        work();
    });
    answer_ = task.get_future();
    std::thread thread;
    if (!start_thread(thread, std::move(task))) {
        answer_ = {}, work();
        return;
    }
    if (pthread_getcpuclockid(thread.native_handle(), &clock_) != 0) clock_ = 0;
    thread.detach();
}

bool DriveQuestion::stands_still() {
    timespec now;
    if (!clock_ || clock_gettime(clock_, &now) != 0) return false; // it has just ended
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
    if (drives_are_waited_for()) return work(), true;
    begin(std::move(work));
    return wait();
}
