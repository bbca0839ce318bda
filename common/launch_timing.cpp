#include "common/launch_timing.h"

#include "platform/clock.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <type_traits>

namespace PSXTovelV4 {

static thread_local HostLaunchTimingScope* s_current;

const char* host_launch_timing_stage_name(u32 stage) {
    static constexpr const char* names[] = {
        "provider_commit",   "runtime_commit",    "commit",           "disc_hash",
        "prepare_resources", "media_provider",    "resolve",          "overlay_verify",
        "derived_disc",      "save_state",        "build_disc_index", "overlay_worker",
        "overlay_join",      "plugin_activation", "plugin_callback",  "provider_netplay_commit"};
    return stage < std::size(names) ? names[stage] : "unknown";
}

HostLaunchTimingRing& host_launch_timing_ring() {
    static HostLaunchTimingRing ring = {};
    return ring;
}

static bool copy_label(char (&to)[64], const char* from) {
    const size_t length = strlen(from), kept = std::min(length, sizeof to - 1);
    memcpy(to, from, kept);
    return kept < length;
}

HostLaunchTimingScope::HostLaunchTimingScope(HostLaunchTimingRing& ring, HostLaunchStage stage, const char* package,
                                             const char* feature)
    : ring_(ring), outer_(s_current) {
    record_.stage = u32(stage);
    const bool cut = copy_label(record_.package, package);
    record_.labels_truncated = copy_label(record_.feature, feature) || cut;
    {
        const std::lock_guard held(ring.lock);
        record_.span = ++ring.last_span;
    }
    if (outer_ && &outer_->ring_ == &ring) record_.parent = outer_->record_.span;
    s_current = this;
    record_.start_us = monotonic_ns() / 1000;
}

HostLaunchTimingScope::~HostLaunchTimingScope() {
    record_.duration_us = monotonic_ns() / 1000 - record_.start_us;
    record_.ok = ok;
    s_current = outer_;
    const std::lock_guard held(ring_.lock);
    record_.sequence = ring_.total + 1;
    ring_.records[ring_.total++ % std::size(ring_.records)] = record_;
}

u32 host_launch_timing_snapshot(HostLaunchTimingRecord* out, u32 capacity, u64* total, u64* overwritten) {
    HostLaunchTimingRing& ring = host_launch_timing_ring();
    constexpr u64 SIZE = std::extent_v<decltype(HostLaunchTimingRing::records)>;
    const std::lock_guard held(ring.lock);
    if (total) *total = ring.total;
    if (overwritten) *overwritten = ring.total > SIZE ? ring.total - SIZE : 0;
    if (!out) return 0;
    const u64 count = std::min({u64(capacity), ring.total, SIZE});
    for (u64 i = 0; i < count; i++) out[i] = ring.records[(ring.total - count + i) % SIZE];
    return u32(count);
}

} // namespace PSXTovelV4
