// Records where the host's time goes, while it is armed. A span is work that took 50 microseconds or more, on any thread, with
// the frame in which it happened. For each frame, the process's page faults and disk reads are recorded as well.
#pragma once

#include "common/types.h"

// Starts or stops recording. What was recorded before can still be read.
void host_spans_arm(bool on);
bool host_spans_are_armed();

// What the host did during a span. Some kinds have an argument.
enum HostSpanKind : u16 {
    SPAN_AUTOCAPTURE_TICK, // looking for guest code that has no translation
    SPAN_PROVIDER_POLL,    // starting the compiler, and adding the libraries that it made
    SPAN_PUBLISH_COMMIT,   // starting to use a library that was just compiled
    SPAN_LOADER_RESCAN,    // listing the libraries; the argument is their number
    SPAN_LAZY_LOAD,        // opening a library; the argument is its region
    SPAN_FRAME_PRESENT,
    SPAN_DISC_READ, // the argument is the sector
    SPAN_COMPILER_START,
    SPAN_COMPILER_RUN,    // the compiler's whole run; the argument is its exit code
    SPAN_LIBRARY_PREPARE, // checking a library that was just compiled
    SPAN_COMPILER_END
};
const char* host_span_kind_name(HostSpanKind kind);

// Returns the microseconds since the first call.
u64 host_clock_us();
u64 host_span_begin();
void host_span_end(HostSpanKind kind, u64 start, u32 argument);

struct HostSpan {
    u64 start_us;
    u32 duration_us; // clamped to 0xFFFFFFFF
    u32 frame, argument;
    HostSpanKind kind;
    bool on_main_thread;
};
enum : u32 { HOST_SPANS = 65536, FRAME_STAMPS = 131072 };
u64 host_span_total();
// Copies the span with this sequence number to `out`. Returns false if the span isn't held anymore, or is being written right
// now.
bool host_span_get(u64 sequence, HostSpan& out);

// --- Frames ---
struct HostFrameStamp {
    u64 us;
    u32 frame;
    // Totals so far: `a` counts the instructions that were interpreted one at a time, and `b` the calls of overlay code.
    u32 a, b;
    u32 page_faults, read_kib; // totals of the process so far
};

// Records a frame. Must be called on the guest's thread.
void host_frame_stamp(u32 frame, u32 a, u32 b);
u64 host_frame_stamp_total();
bool host_frame_stamp_get(u64 sequence, HostFrameStamp& out);
