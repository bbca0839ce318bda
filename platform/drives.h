// Accesses drives that may take long to answer, or never do: a share whose server is gone, or a disk that has to wake up.
#pragma once

#include "common/types.h"

#include <atomic>
#include <functional>
#include <future>
#include <memory>
#include <string>
#include <utility>

// Call this before opening a window, which has to stay responsive. From then on, a drive that doesn't answer for a second
// counts as gone. Before that, every caller waits for the drive.
void drives_must_answer();
bool drives_are_waited_for();
// Sets whether sleeping disks get time to wake up: 15 seconds in total after each call. Only allow this without a window.
void drives_may_sleep(bool allowed);

// Returns whether the drive that holds `path` answers. An answer stays valid for a second. While an answer is still
// outstanding, further calls return false at once.
bool drive_answers(const std::string& path);
bool can_be_reached(const std::string& path); // true if the path exists, on a drive that answers

// Runs `work`, which reads from the drive that holds `path`, and waits for it as long as the drive answers. Returns false if
// the drive has stopped answering; ask_drive then leaves `found` unchanged. `work` may still be running at that time, so it
// must own everything else that it touches.
bool run_on_drive(const std::string& path, std::function<void()> work);
template <class Found, class Work> bool ask_drive(const std::string& path, Found& found, Work work) {
    const auto own = std::make_shared<Found>(found);
    const bool answers = run_on_drive(path, [=] { work(*own); });
    if (answers) found = std::move(*own);
    return answers;
}

// Exists while its thread may hang on a drive. The program can't replace itself by exec during that time, because the kernel
// would wait for the thread.
struct DriveWait {
    static inline std::atomic<int> count;
    DriveWait() { count++; }
    ~DriveWait() { count--; }
};

// A request to a drive, on a thread of its own.
class DriveQuestion {
public:
    // Runs `work`, and waits a second at most. Returns false if there is no answer by then. `work` may continue for any length
    // of time, so it must own what it touches.
    bool ask(std::function<void()> work);
    void begin(std::function<void()> work); // like ask, but doesn't wait
    bool wait();                            // waits a second at most; returns false if there is still no answer
    bool is_open() const;
    // Returns true if the thread has used no processor time since the last call: it is waiting for the drive.
    bool is_blocked();

private:
    std::future<void> answer_;
    i32 clock_ = 0; // the thread's CPU-time clock
    u64 worked_ns_ = 0;
};
