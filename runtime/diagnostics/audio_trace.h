// Counters along the sound's path to the host, for performance reports. While armed, this also records levels and the latest
// events. Nothing here changes the sound.
#pragma once

#include "common/types.h"

enum AudioTap {
    AUDIO_TAP_SPU,  // sound that the chip has mixed
    AUDIO_TAP_CD,   // sound that the CD-ROM drive has passed to the chip
    AUDIO_TAP_HOST, // sound that the host's device has received
    AUDIO_TAP_SPARE,
    AUDIO_TAPS
};

enum AudioEventType : u16 {
    AUDIO_EVENT_SPU_WRITE = 1, // value: register address, detail: what was written
    AUDIO_EVENT_PUMP = 2,      // value: frames waiting, detail: what the host still has queued
    AUDIO_EVENT_PUMP_SKIP = 3,
    AUDIO_EVENT_UNDERRUN = 4,
    AUDIO_EVENT_MUTE = 5,
    AUDIO_EVENT_UNMUTE = 6,
    AUDIO_EVENT_CD_PUSH = 7, // value: guest cycle (low bits), detail: frames waiting
    AUDIO_EVENT_SPU_DMA = 8, // value: guest address, detail: words
    AUDIO_EVENT_CD_SILENCE = 9,
    AUDIO_EVENT_DISCARD = 10,
};

struct AudioTraceEvent {
    u64 sequence;
    u64 spu_frames; // frames that the sound chip has mixed so far
    i32 frame;
    u16 type;
    u16 zero;
    i32 value;
    u32 detail;
};

struct AudioTraceStats {
    u64 samples[AUDIO_TAPS]; // always counted; the next three members only while armed
    u64 nonzero_frames[AUDIO_TAPS];
    u64 loud_frames[AUDIO_TAPS]; // frames that are louder than 256
    i32 peak[AUDIO_TAPS];
    u64 pump_calls, pump_skips, underruns;
    i32 queue_high_water, queue_low_water;
    u64 mutes, unmutes;
    u64 events;
};

void audio_trace_init();
void audio_trace_arm(bool on);

void audio_trace_pcm(int tap, const i16* frames, int count); // stereo
void audio_trace_event(u16 type, i32 value, u32 detail);

void audio_trace_set_tap_rate(int tap, i32 rate);
i32 audio_trace_tap_rate(int tap);
u64 audio_trace_tap_total(int tap);
void audio_trace_get_stats(AudioTraceStats* out);
u64 audio_trace_events_total();
u32 audio_trace_events_get(AudioTraceEvent* out, u32 count); // copies the latest events, oldest first
