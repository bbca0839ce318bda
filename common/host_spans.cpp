#include "common/host_spans.h"

#include "platform/clock.h"
#include "platform/process.h"

#include <algorithm>
#include <atomic>
#include <thread>

namespace {

// A ring buffer that any thread may read and write without waiting. An entry that another thread is using is skipped.
template <typename T, u32 SIZE> class SharedRing {
public:
    void push(const T& value) {
        const u64 sequence = total_.fetch_add(1);
        Slot& slot = slots_[sequence % SIZE];
        if (slot.busy.exchange(true)) return;
        if (slot.holds <= sequence) {
            slot.value = value;
            slot.holds = sequence + 1;
        }
        slot.busy = false;
    }
    bool get(u64 sequence, T& out) {
        Slot& slot = slots_[sequence % SIZE];
        if (slot.busy.exchange(true)) return false;
        const bool held = slot.holds == sequence + 1;
        if (held) out = slot.value;
        slot.busy = false;
        return held;
    }
    u64 total() const { return total_; }

private:
    struct Slot {
        std::atomic<bool> busy = false;
        u64 holds = 0; // sequence number of `value` + 1, or 0 if the slot is empty
        T value = {};
    };
    Slot slots_[SIZE] = {};
    std::atomic<u64> total_ = 0;
};
constinit SharedRing<HostSpan, HOST_SPANS> s_spans;
constinit SharedRing<HostFrameStamp, FRAME_STAMPS> s_stamps;

std::atomic<bool> s_armed;
std::atomic<u32> s_frame;
std::atomic<std::thread::id> s_main_thread;

} // namespace

void host_spans_arm(bool on) { s_armed = on; }
bool host_spans_are_armed() { return s_armed; }

const char* host_span_kind_name(HostSpanKind kind) {
    constexpr const char* NAMES[] = {"autocapture_tick", "provider_poll",    "publish_commit", "loader_rescan",
                                     "lazy_load",        "frame_present",    "disc_read",      "ac_request",
                                     "ac_child",         "ac_prepare_image", "ac_done_join"};
    return NAMES[kind];
}

u64 host_clock_us() {
    static const u64 start = monotonic_ns();
    return (monotonic_ns() - start) / 1000;
}

u64 host_span_begin() {
    enum : u64 { NEVER = 1ull << 62 };
    return s_armed ? host_clock_us() : (u64)NEVER;
}

void host_span_end(HostSpanKind kind, u64 start, u32 argument) {
    if (!s_armed) return;
    constexpr i64 SHORTEST = 50, LONGEST = ~0u;
    const i64 duration = i64(host_clock_us() - start);
    if (duration < SHORTEST) return;
    const bool on_main = s_main_thread.load() == std::this_thread::get_id();
    s_spans.push({start, u32(std::min(duration, LONGEST)), s_frame, argument, kind, on_main});
}

u64 host_span_total() { return s_spans.total(); }
bool host_span_get(u64 sequence, HostSpan& out) { return s_spans.get(sequence, out); }

void host_frame_stamp(u32 frame, u32 a, u32 b) {
    if (!s_armed) return;
    s_main_thread = std::this_thread::get_id();
    s_frame = frame;
    const ProcessFigures figures = process_figures();
    s_stamps.push({host_clock_us(), frame, a, b, figures.page_faults, figures.read_kib});
}
u64 host_frame_stamp_total() { return s_stamps.total(); }
bool host_frame_stamp_get(u64 sequence, HostFrameStamp& out) { return s_stamps.get(sequence, out); }
