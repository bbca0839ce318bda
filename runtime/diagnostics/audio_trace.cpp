#include "runtime/diagnostics/audio_trace.h"

#include "common/ring.h"
#include "runtime/core/events.h"
#include "runtime/include/console.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>

static constexpr size_t EVENT_CAPACITY = 524288;
static constexpr i32 LOUD = 256;

// The counters of a tap. They are atomic, because the host's audio thread counts its own tap while other threads read.
struct Tap {
    std::atomic<u64> samples, nonzero_frames, loud_frames;
    std::atomic<i32> peak;
    i32 rate = SOUND_RATE;
};
static Tap s_taps[AUDIO_TAPS];

static AudioTraceStats s_stats; // all counters except those of the taps
static bool s_queue_seen;
static Ring<AudioTraceEvent> s_events;
static std::atomic<bool> s_measures_levels;

// Adds to a counter. A tap has only one writer at a time, so this needs no locked addition.
template <typename T> static void add(std::atomic<T>& counter, T amount) {
    counter.store(counter.load(std::memory_order_relaxed) + amount, std::memory_order_relaxed);
}

static bool is_tap(int tap) { return tap >= 0 && tap < AUDIO_TAPS; }

void audio_trace_init() {
    for (Tap& tap : s_taps) {
        tap.samples = tap.nonzero_frames = tap.loud_frames = 0;
        tap.peak = 0;
        tap.rate = SOUND_RATE;
    }
    s_stats = {};
    s_queue_seen = false;
    if (s_events.armed()) s_events.arm(EVENT_CAPACITY);
}

void audio_trace_arm(bool on) {
    s_measures_levels = on;
    if (on)
        s_events.arm(EVENT_CAPACITY);
    else
        s_events.disarm();
}

void audio_trace_pcm(int tap, const i16* frames, int count) {
    if (!frames || count <= 0 || !is_tap(tap)) return;
    Tap& t = s_taps[tap];
    add<u64>(t.samples, count);
    if (!s_measures_levels) return;
    u64 nonzero = 0, loud = 0;
    i32 peak = 0;
    for (int i = 0; i < count; ++i) {
        const i32 level = std::max(std::abs(i32{frames[2 * i]}), std::abs(i32{frames[2 * i + 1]}));
        nonzero += level > 0;
        loud += level > LOUD;
        peak = std::max(peak, level);
    }
    add(t.nonzero_frames, nonzero);
    add(t.loud_frames, loud);
    if (peak > t.peak) t.peak.store(peak, std::memory_order_relaxed);
}

static void note_queue(i32 queued) {
    s_stats.queue_high_water = std::max(s_stats.queue_high_water, queued);
    s_stats.queue_low_water = s_queue_seen ? std::min(s_stats.queue_low_water, queued) : queued;
    s_queue_seen = true;
}

void audio_trace_event(u16 type, i32 value, u32 detail) {
    switch (type) {
    case AUDIO_EVENT_PUMP:
        ++s_stats.pump_calls;
        note_queue(static_cast<i32>(detail));
        break;
    case AUDIO_EVENT_PUMP_SKIP: ++s_stats.pump_skips; break;
    case AUDIO_EVENT_UNDERRUN: ++s_stats.underruns; break;
    case AUDIO_EVENT_MUTE: ++s_stats.mutes; break;
    case AUDIO_EVENT_UNMUTE: ++s_stats.unmutes; break;
    }
    s_events.push({s_events.total(), s_taps[AUDIO_TAP_SPU].samples, i32(interrupts_vblank_count()), type, 0, value, detail});
}

void audio_trace_set_tap_rate(int tap, i32 rate) {
    if (is_tap(tap) && rate > 0) s_taps[tap].rate = rate;
}
i32 audio_trace_tap_rate(int tap) { return is_tap(tap) ? s_taps[tap].rate : SOUND_RATE; }
u64 audio_trace_tap_total(int tap) { return is_tap(tap) ? s_taps[tap].samples.load() : 0; }

void audio_trace_get_stats(AudioTraceStats* out) {
    *out = s_stats;
    for (int i = 0; i < AUDIO_TAPS; ++i) {
        out->samples[i] = s_taps[i].samples;
        out->nonzero_frames[i] = s_taps[i].nonzero_frames;
        out->loud_frames[i] = s_taps[i].loud_frames;
        out->peak[i] = s_taps[i].peak;
    }
    out->events = s_events.total();
}

u64 audio_trace_events_total() { return s_events.total(); }

u32 audio_trace_events_get(AudioTraceEvent* out, u32 count) {
    const u64 held = s_events.total() - s_events.oldest();
    const u32 copied = static_cast<u32>(std::min<u64>(count, held));
    for (u32 i = 0; i < copied; ++i) out[i] = *s_events.get(s_events.total() - copied + i);
    return copied;
}
