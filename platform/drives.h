// Drives that may take long to answer, or never do: a share whose server is gone, a disk that has to wake up.
#pragma once

#include "common/types.h"

#include <atomic>
#include <functional>
#include <future>
#include <memory>
#include <string>
#include <utility>

// Who has a window to keep alive calls this first. From then on, a drive that doesn't answer for a second counts as gone; before,
// all wait for it.
void drives_must_answer();
bool drives_are_waited_for();
// While there is no window, disks that sleep have time to wake up: 15 seconds for all together, from each call on.
void drives_may_sleep(bool they_may);

// Whether the drive does on which `path` lies. What it has answered just now is still true, and while it doesn't answer, nobody
// waits for it again.
bool drive_answers(const std::string& path);
bool can_be_reached(const std::string& path); // it exists, on a drive that answers

// `work` on what a drive holds, for as long as the drive answers. False: it doesn't, and `found` is as it was. `work` may go on all
// the same, so what else it touches must be its own.
bool drive_lets_finish(const std::string& path, std::function<void()> work);
template <class Found, class Work> bool ask_drive(const std::string& path, Found& found, Work work) {
    const auto own = std::make_shared<Found>(found);
    const bool answers = drive_lets_finish(path, [=] { work(*own); });
    if (answers) found = std::move(*own);
    return answers;
}

// Lives on a thread while that may hang on a drive. The program can't become another one then: the system waits for the thread.
struct DriveWait {
    static inline std::atomic<int> count;
    DriveWait() { count++; }
    ~DriveWait() { count--; }
};

// Something that a drive is asked, on a thread of its own.
class DriveQuestion {
public:
    // False: there is no answer yet. `work` may go on for as long as it likes, so what it touches must be its own.
    bool ask(std::function<void()> work);
    void begin(std::function<void()> work); // without waiting
    bool wait();                            // a second at most; false: there is still no answer
    bool is_open() const;
    // Whether nothing was done since the last look: what is asked lies on a drive that doesn't answer.
    bool stands_still();

private:
    std::future<void> answer_;
    i32 clock_ = 0; // of the thread's work
    u64 worked_ns_ = 0;
};
