// Measures the steps of a launch as nested spans, on any thread. The last 256 are kept.
#pragma once

#include "common/types.h"

#include <mutex>

namespace PSXTovelV4 {

enum class HostLaunchStage : u32 {
    provider_commit, // applying the mods when the launcher asks for it
    runtime_commit,  // applying the mods at start-up
    commit,
    disc_hash,
    prepare_resources,
    media_provider, // running the media preparer of one package
    resolve,
    overlay_verify,
    derived_disc,
    save_state,
    build_disc_index,
    overlay_worker,
    overlay_join,
    plugin_activation,
    plugin_callback, // one call of a plugin's function
    provider_netplay_commit
};
const char* host_launch_timing_stage_name(u32 stage);

struct HostLaunchTimingRecord {
    u64 sequence; // counts from 1
    u64 span, parent;
    u64 start_us, duration_us;
    u32 stage, ok;
    char package[64], feature[64];
    u64 labels_truncated;
};

struct HostLaunchTimingRing {
    std::mutex lock;
    HostLaunchTimingRecord records[256];
    u64 last_span;
    u64 total;
};
HostLaunchTimingRing& host_launch_timing_ring();

// Records the time from its construction to its destruction. Set `ok` once the work has succeeded.
class HostLaunchTimingScope {
public:
    HostLaunchTimingScope(HostLaunchTimingRing& ring, HostLaunchStage stage, const char* package = "",
                          const char* feature = "");
    ~HostLaunchTimingScope();
    HostLaunchTimingScope(const HostLaunchTimingScope&) = delete;
    HostLaunchTimingScope& operator=(const HostLaunchTimingScope&) = delete;

    bool ok = false;

private:
    HostLaunchTimingRing& ring_;
    HostLaunchTimingRecord record_ = {};
    HostLaunchTimingScope* outer_; // the enclosing scope on this thread
};

// Copies the latest records, oldest first, and returns their number. Each of the pointers may be null.
u32 host_launch_timing_snapshot(HostLaunchTimingRecord* out, u32 capacity, u64* total, u64* overwritten);

} // namespace PSXTovelV4
