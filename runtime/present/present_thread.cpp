#include "runtime/present/present_thread.h"

#include "platform/clock.h"
#include "platform/threads.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>

enum SlotState { FREE, DRAWN_INTO, QUEUED, SHOWING };

struct PresentSlot {
    SlotState state;
    u64 payload, result;
};

// Everything here is protected by `lock`.
struct PresentState {
    std::mutex lock;
    std::condition_variable changed;
    std::thread thread;
    PtConfig config;
    PresentSlot slots[PT_SLOTS];
    int queue[PT_SLOTS], head, count;
    int current;
    bool running, quit;
    enum { STARTING, BOUND, FAILED } start;
    PtStats stats;
};

// The state is never destroyed, because the process may end while the thread runs.
static PresentState& state() {
    static auto* s_state = new PresentState{};
    return *s_state;
}

// --- The thread ---

static void show_next(PresentState& s, std::unique_lock<std::mutex>& guard) {
    const int index = s.queue[s.head];
    s.head = (s.head + 1) % PT_SLOTS;
    s.count--;
    PresentSlot& slot = s.slots[index];
    slot.state = SHOWING;
    guard.unlock();
    const u64 start = monotonic_ns();
    const u64 result = s.config.present(s.config.context, index, slot.payload);
    const u64 took = monotonic_ns() - start;
    guard.lock();
    slot = {FREE, 0, result};
    s.stats.presents++;
    s.stats.present_ns += took;
    s.stats.present_ns_max = std::max(s.stats.present_ns_max, took);
    s.changed.notify_all();
}

static void release_result(PresentState& s, PresentSlot& slot) {
    if (slot.result && s.config.release) s.config.release(s.config.context, slot.result);
    slot.result = 0;
}

static void present_main() {
    PresentState& s = state();
    const bool bound = s.config.bind(s.config.context, true);
    std::unique_lock guard(s.lock);
    s.start = bound ? s.BOUND : s.FAILED;
    s.changed.notify_all();
    if (!bound) return;
    while (s.count || !s.quit) {
        if (s.count)
            show_next(s, guard);
        else
            s.changed.wait(guard);
    }
    for (PresentSlot& slot : s.slots) release_result(s, slot);
    guard.unlock();
    s.config.bind(s.config.context, false);
}

// --- Start and end ---

bool pt_start(const PtConfig& config) {
    PresentState& s = state();
    const bool valid = config.bind && config.present && config.slots >= 2 && config.slots <= PT_SLOTS;
    std::unique_lock guard(s.lock);
    if (s.running || !valid) return false;
    s.config = config;
    std::fill(std::begin(s.slots), std::end(s.slots), PresentSlot{});
    s.head = s.count = s.current = 0;
    s.slots[0].state = DRAWN_INTO;
    s.quit = false;
    s.start = s.STARTING;
    s.stats = {};
    s.stats.slots = config.slots;
    if (!start_thread(s.thread, present_main)) return false;
    s.changed.wait(guard, [&s] { return s.start != s.STARTING; });
    s.running = s.start == s.BOUND;
    guard.unlock();
    if (!s.running) s.thread.join();
    return s.running;
}

void pt_stop() {
    PresentState& s = state();
    {
        std::lock_guard guard(s.lock);
        if (!s.running) return;
        s.quit = true;
        s.changed.notify_all();
    }
    s.thread.join();
    std::lock_guard guard(s.lock);
    s.running = false;
}

// --- Drawing and handing over ---

int pt_current() {
    std::lock_guard guard(state().lock);
    return state().running ? state().current : -1;
}

// Returns a free slot, or -1. The search begins after the current one, so that all take turns.
static int find_free(const PresentState& s) {
    for (int i = 1; i < s.config.slots; i++) {
        const int index = (s.current + i) % s.config.slots;
        if (s.slots[index].state == FREE) return index;
    }
    return -1;
}

int pt_submit(u64 payload, u64* previous) {
    PresentState& s = state();
    *previous = 0;
    std::unique_lock guard(s.lock);
    if (!s.running) return -1;
    s.slots[s.current].state = QUEUED;
    s.slots[s.current].payload = payload;
    s.queue[(s.head + s.count) % PT_SLOTS] = s.current;
    s.stats.queued_high = std::max(s.stats.queued_high, ++s.count);
    s.stats.submits++;
    s.changed.notify_all();

    int next = find_free(s);
    if (next < 0) {
        const u64 start = monotonic_ns();
        s.changed.wait(guard, [&] { return (next = find_free(s)) >= 0; });
        s.stats.waits++;
        s.stats.wait_ns += monotonic_ns() - start;
    }
    s.current = next;
    *previous = s.slots[next].result;
    s.slots[next] = {DRAWN_INTO, 0, 0};
    return next;
}

void pt_get_stats(PtStats* stats) {
    std::lock_guard guard(state().lock);
    *stats = state().stats;
}
