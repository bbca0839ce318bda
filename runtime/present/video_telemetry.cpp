#include "runtime/present/video_telemetry.h"

#include "platform/clock.h"
#include "runtime/diagnostics/latency_ring.h"

#include <algorithm>
#include <atomic>
#include <cstdio>

// Readers don't block the presenter. A version counter is odd while the presenter writes. A reader that sees the counter change
// tries again.
using Version = std::atomic<u64>;
constexpr int READ_ATTEMPTS = 3;

struct Writing {
    Version& version;
    explicit Writing(Version& v) : version(v) { version++; }
    ~Writing() { version++; }
};

template <typename Read> static bool read_consistently(const Version& version, Read read) {
    for (int i = 0; i < READ_ATTEMPTS; i++) {
        const u64 before = version;
        if (before & 1) continue;
        read();
        if (version == before) return true;
    }
    return false;
}

// --- Composition ---

namespace {

enum Field { BACKEND, SCALE, SOURCE_W, SOURCE_H, WINDOW_W, WINDOW_H, OUTPUT_W, OUTPUT_H, FIELDS };

} // namespace

static std::atomic<i32> s_fields[FIELDS];
static Version s_generation;

void psx_video_telemetry_compose(int backend, int scale, int source_w, int source_h, int window_w, int window_h, int output_w,
                                 int output_h) {
    latency_ring_mark(LATENCY_SWAP_BEGIN);
    const i32 values[FIELDS] = {backend, scale, source_w, source_h, window_w, window_h, output_w, output_h};
    Writing writing(s_generation);
    for (int i = 0; i < FIELDS; i++) s_fields[i] = values[i];
}

// --- Presents ---

constexpr u32 INTERVALS = 4096;
static std::atomic<u64> s_presents, s_errors;
static std::atomic<u32> s_status_available;
static std::atomic<u32> s_intervals[INTERVALS]; // latest intervals between pictures, in microseconds
static std::atomic<u64> s_count;                // number of intervals since the last reset
static std::atomic<u64> s_last_present_us;
static std::atomic<bool> s_have_last_present, s_reset_wanted;
static Version s_cadence_version;

void psx_video_telemetry_present(int status) { psx_video_telemetry_present_at(status, monotonic_ns() / 1000); }

void psx_video_telemetry_present_at(int status, u64 time_us) {
    latency_ring_mark(LATENCY_SWAP_END);
    s_status_available = status >= 0;
    if (status == 0) {
        s_errors++;
        return;
    }
    s_presents++;
    Writing writing(s_cadence_version);
    if (s_reset_wanted.exchange(false))
        s_count = 0;
    else if (s_have_last_present && s_last_present_us < time_us) {
        s_intervals[s_count % INTERVALS] = u32(std::min<u64>(time_us - s_last_present_us, UINT32_MAX));
        s_count++;
    }
    s_last_present_us = time_us;
    s_have_last_present = true;
}

// --- Statistics ---

// Copies the newest intervals that fit into the window. Returns their number.
static u32 copy_newest(u32 (&out)[INTERVALS], int window_ms) {
    if (s_reset_wanted) return 0;
    const u64 total = s_count, limit = window_ms > 0 ? u64(window_ms) * 1000 : UINT64_MAX;
    const u32 held = u32(std::min<u64>(total, INTERVALS));
    u64 sum = 0;
    for (u32 i = 0; i < held; i++) {
        out[i] = s_intervals[(total - 1 - i) % INTERVALS];
        sum += out[i];
        if (sum > limit) return i;
    }
    return held;
}

void psx_video_telemetry_cadence(int window_ms, int reset, VideoCadenceStats* out) {
    if (!out) return;
    *out = {};
    u32 times[INTERVALS], count = 0;
    out->valid = read_consistently(s_cadence_version, [&] { count = copy_newest(times, window_ms); });
    if (reset) s_reset_wanted = true;
    if (!out->valid || count == 0) return;

    std::sort(times, times + count);
    u64 sum = 0;
    for (u32 i = 0; i < count; i++) sum += times[i];
    out->swaps = count;
    out->mean_us = u32(sum / count);
    out->p50_us = times[count / 2];
    out->p95_us = times[(count - 1) * 95 / 100];
    out->p99_us = times[(count - 1) * 99 / 100];
    out->max_us = times[count - 1];
    for (u32 i = 0; i < count; i++) out->hitches += u64{times[i]} * 2 > u64{out->p50_us} * 3;
    out->span_ms = double(sum) / 1000;
    out->fps = sum ? count * 1e6 / double(sum) : 0;
}

int psx_video_telemetry_cadence_json(int window_ms, int reset, char* text, int size) {
    VideoCadenceStats s;
    psx_video_telemetry_cadence(window_ms, reset, &s);
    return snprintf(text, size_t(std::max(size, 0)),
                    "\"valid\":%s,\"measurement\":\"host_api_completion\",\"swaps\":%u,\"span_ms\":%.1f,"
                    "\"fps\":%.2f,\"mean_us\":%u,\"p50_us\":%u,\"p95_us\":%u,\"p99_us\":%u,\"max_us\":%u,"
                    "\"hitches\":%u",
                    s.valid ? "true" : "false", s.swaps, s.span_ms, s.fps, s.mean_us, s.p50_us, s.p95_us, s.p99_us, s.max_us,
                    s.hitches);
}

void psx_video_telemetry_snapshot(VideoTelemetrySnapshot* out) {
    *out = {};
    out->presents = s_presents;
    out->errors = s_errors;
    out->status_available = s_status_available;
    i32 fields[FIELDS] = {};
    const bool composed = s_generation != 0;
    if (!composed || !read_consistently(s_generation, [&] { std::copy(s_fields, s_fields + FIELDS, fields); })) return;
    out->composition_valid = 1;
    out->backend = fields[BACKEND];
    out->scale = fields[SCALE];
    out->source_w = fields[SOURCE_W];
    out->source_h = fields[SOURCE_H];
    out->window_w = fields[WINDOW_W];
    out->window_h = fields[WINDOW_H];
    out->output_w = fields[OUTPUT_W];
    out->output_h = fields[OUTPUT_H];
}
