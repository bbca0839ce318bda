#include "runtime/diagnostics/latency_ring.h"

#include "platform/clock.h"

#include <algorithm>
#include <atomic>
#include <numeric>
#include <vector>

namespace {

enum : u64 { FRAMES = 4096 };
struct Entry {
    std::atomic<u64> frame; // number of the frame plus 1; 0 if the entry is empty
    std::atomic<u64> ns[LATENCY_MARKS];
};
Entry s_entries[FRAMES];
std::atomic<bool> s_armed;
std::atomic<u64> s_count;

} // namespace

void latency_ring_arm(bool on) { s_armed = on; }

void latency_ring_frame_begin() {
    if (!s_armed) return;
    Entry& entry = s_entries[s_count % FRAMES];
    entry.frame = 0;
    for (std::atomic<u64>& mark : entry.ns) mark = 0;
    entry.frame = ++s_count;
    latency_ring_restamp_input();
}

void latency_ring_restamp_input() { latency_ring_mark(LATENCY_INPUT); }

void latency_ring_mark(LatencyRingMark mark) {
    if (!s_armed) return;
    if (const u64 count = s_count) s_entries[(count - 1) % FRAMES].ns[mark] = monotonic_ns();
}

u64 latency_ring_frames() { return s_count; }

bool latency_ring_get(u64 frame, u64 (&ns)[LATENCY_MARKS]) {
    const Entry& entry = s_entries[frame % FRAMES];
    if (entry.frame != frame + 1) return false;
    std::copy(entry.ns, entry.ns + LATENCY_MARKS, ns);
    return true;
}

LatencyStats latency_ring_stats(LatencyRingMark from, LatencyRingMark to, int frames) {
    const u64 end = s_count, wanted = std::min<u64>(u64(std::max(frames, 0)), std::min<u64>(end, FRAMES));
    std::vector<double> times;
    u64 before[LATENCY_MARKS] = {}, ns[LATENCY_MARKS];
    for (u64 frame = end - wanted; frame < end; frame++) {
        if (!latency_ring_get(frame, ns)) std::fill(ns, ns + LATENCY_MARKS, 0);
        const u64 start = from == to ? before[from] : ns[from];
        if (start && ns[to] >= start) times.push_back(double(ns[to] - start) / 1000);
        std::copy(ns, ns + LATENCY_MARKS, before);
    }
    if (times.empty()) return {};
    std::sort(times.begin(), times.end());
    const auto at = [&](double share) { return times[size_t(share * double(times.size()))]; };
    return {std::accumulate(times.begin(), times.end(), 0.0) / double(times.size()),
            times.front(),
            times.back(),
            at(0.5),
            at(0.95),
            int(times.size())};
}
