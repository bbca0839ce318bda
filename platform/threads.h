// Starts threads, which may fail if memory is short, or if there are too many threads already.
#pragma once

#include "common/types.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <thread>
#include <utility>
#include <vector>

// Runs `work` on a new thread. Returns false if no thread could be created. The caller then has to do the work itself, postpone
// it, or report what can't be done.
template <typename Thread, typename Work> bool start_thread(Thread& thread, Work&& work) {
    try {
        thread = Thread(std::forward<Work>(work));
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

// Calls work(0) to work(count - 1) in parallel, on this thread and up to `threads` - 1 others.
template <typename Work> void share_work(size_t count, u32 threads, const Work& work) {
    std::atomic<size_t> next = 0;
    const auto run = [&] {
        for (size_t i; (i = next++) < count;) work(i);
    };
    std::vector<std::thread> others(std::min<size_t>(std::max(threads, 1u), std::max<size_t>(count, 1)) - 1);
    for (std::thread& other : others)
        if (!start_thread(other, run)) break;
    run();
    for (std::thread& other : others)
        if (other.joinable()) other.join();
}
