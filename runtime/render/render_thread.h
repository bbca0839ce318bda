// A thread that executes what the emulation thread has recorded, and owns the graphics context if the renderer has one. Only
// the renderer knows what the records mean.
//
// Unless marked otherwise, functions are called on the emulation thread.
#pragma once

#include "common/types.h"

struct RtRecordHeader { // the payload follows
    u32 size;           // of the whole record, a multiple of 16
    u16 type;           // 0: not one of the renderer's
    u16 flags;
    u32 payload_bytes;
    u32 sequence;
};

struct RtConfig {
    u64 ring_size;        // a power of two, at least 1 MiB
    int max_frames_ahead; // how far emulation may run ahead before rt_frame_end waits
    void (*execute)(void* context, const RtRecordHeader* record, const void* payload); // on the render thread
    // Makes the graphics context current on the calling thread, or releases it.
    void (*bind)(void* context, bool on);
    void* context;
    // Timed work on the render thread; returns when it is due again, or 0. May be null.
    u64 (*tick)(void* context, u64 now_ns);
    int looks = 4096; // how often the thread checks for new records before it sleeps
};
bool rt_start(const RtConfig& config); // takes the graphics context from the caller
void rt_stop();                        // executes everything recorded, and gives the context back
bool rt_running();

// --- Writing ---
// Returns room for a record, or null if it is too large (over half the ring). Fill it and commit it before you begin the next.
void* rt_cmd_begin(int type, int flags, u32 bytes);
void rt_cmd_commit();
void rt_frame_end();
i64 rt_frames_ahead(); // recorded, but not executed yet
void rt_drain();       // waits until everything is executed

// --- Taking the graphics context for a while; nothing may be recorded meanwhile ---
void rt_acquire(const char* reason); // a constant string
void rt_release();
bool rt_held();

// --- On any thread ---
bool rt_on_render_thread();
void rt_tick_at(u64 deadline_ns); // on the render thread: calls `tick` at that time, if none is due earlier
u64 rt_now_ns();

struct RtStats {
    u64 records, bytes;
    u64 frames_produced, frames_consumed;
    u64 acquires, releases;
    u64 oversize;                            // refused as too large
    u64 backpressure_waits, ring_full_waits; // times that emulation waited for this thread
    u64 backpressure_ns, ring_full_ns, acquire_ns;
    u64 render_busy_ns, render_idle_ns;
    u64 ring_high_water; // bytes
    int max_frames, active, held;
};
void rt_get_stats(RtStats* stats);
u64 rt_render_idle_ns();
u64 rt_backpressure_events();
u64 rt_backpressure_ns(); // how long emulation waited for this thread

struct RtAcquireEvent {
    u64 frame, wait_ns;
    const char* reason;
};
int rt_acquire_events(RtAcquireEvent* out, int max); // newest first, of the last 64
