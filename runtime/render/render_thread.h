// The render thread executes what the emulation thread has recorded. It owns the graphics context, if the renderer has one.
// Only the renderer knows what the records mean.
//
// Unless noted otherwise, these functions must be called on the emulation thread.
#pragma once

#include "common/types.h"

// Header of a record in the ring. The payload follows it.
struct RtRecordHeader {
    u32 size; // size of the whole record in bytes, a multiple of 16
    u16 type; // chosen by the renderer; 0 marks the end of a frame or unused space
    u16 flags;
    u32 payload_bytes;
    u32 sequence;
};

struct RtConfig {
    u64 ring_size;        // in bytes; a power of two, at least 1 MiB
    int max_frames_ahead; // number of frames that emulation may be ahead before rt_frame_end waits
    // Executes a record. Called on the render thread.
    void (*execute)(void* context, const RtRecordHeader* record, const void* payload);
    // Makes the graphics context current on the calling thread if `on` is true, and releases it otherwise.
    void (*bind)(void* context, bool on);
    void* context;
    // Does timed work on the render thread. Returns the time at which it has to be called again, or 0. May be null.
    u64 (*tick)(void* context, u64 now_ns);
    int looks = 4096; // how often the thread checks for new records before it sleeps
};
// Starts the render thread, which takes over the caller's graphics context. Returns false if that isn't possible.
bool rt_start(const RtConfig& config);
// Executes everything that has been recorded, ends the thread, and gives the graphics context back to the caller.
void rt_stop();
bool rt_running();

// --- Writing ---
// Returns room for the payload of a new record, or null if the thread isn't running or the record would be larger than half the
// ring. The caller has to fill it, and then call rt_cmd_commit() before it begins the next record.
void* rt_cmd_begin(int type, int flags, u32 bytes);
void rt_cmd_commit();
void rt_frame_end();
i64 rt_frames_ahead(); // number of frames that have been recorded but not executed
void rt_drain();       // waits until everything has been executed

// --- Taking the graphics context for a while; nothing may be recorded meanwhile ---
void rt_acquire(const char* reason); // `reason` must be a constant string
void rt_release();
bool rt_held();

// --- On any thread ---
bool rt_on_render_thread();
// Makes the render thread call `tick` at that time, unless it is due earlier. Only has an effect on the render thread.
void rt_tick_at(u64 deadline_ns);
u64 rt_now_ns();

struct RtStats {
    u64 records, bytes;
    u64 frames_produced, frames_consumed;
    u64 acquires, releases;
    u64 oversize;                            // records that were refused because they were too large
    u64 backpressure_waits, ring_full_waits; // how often emulation had to wait for the render thread
    u64 backpressure_ns, ring_full_ns, acquire_ns;
    u64 render_busy_ns, render_idle_ns;
    u64 ring_high_water; // most bytes that were in use at a time
    int max_frames, active, held;
};
void rt_get_stats(RtStats* stats);
u64 rt_render_idle_ns();
u64 rt_backpressure_events();
u64 rt_backpressure_ns(); // how long emulation has waited for the render thread

struct RtAcquireEvent {
    u64 frame, wait_ns;
    const char* reason;
};
// Copies up to `max` of the last 64 events, newest first, and returns their number.
int rt_acquire_events(RtAcquireEvent* out, int max);
