// Records where the host's time goes: work that takes 50 microseconds or more, on any thread, with the frame in which it
// happened; and for each frame the process's page faults and disk reads. Only while armed.
#pragma once

#include "common/types.h"

void host_spans_arm(bool on); // what was recorded stays readable

enum HostSpanKind : u16 {
    SPAN_AUTOCAPTURE_TICK, // looking for guest code that has no translation
    SPAN_PUBLISH_COMMIT,   // starting to use a library that was just compiled
    SPAN_LOADER_RESCAN,    // listing the libraries; the argument is their number
    SPAN_LAZY_LOAD,        // opening a library; the argument is its region
    SPAN_FRAME_PRESENT,
    SPAN_DISC_READ // the argument is the sector
};
const char* host_span_kind_name(HostSpanKind kind);

u64 host_clock_us(); // since the first call
u64 host_span_begin();
void host_span_end(HostSpanKind kind, u64 start, u32 argument);

struct HostSpan {
    u64 start_us;
    u32 duration_us; // 0xFFFFFFFF: that or longer
    u32 frame, argument;
    HostSpanKind kind;
    bool on_main_thread;
};
enum : u32 { HOST_SPANS = 65536, FRAME_STAMPS = 131072 };
u64 host_span_total();
bool host_span_get(u64 sequence, HostSpan& out); // false: not held, or being written right now

// --- Frames ---
struct HostFrameStamp {
    u64 us;
    u32 frame, a, b;           // set by the frame loop
    u32 page_faults, read_kib; // of the process so far
};
void host_frame_stamp(u32 frame, u32 a, u32 b); // call on the guest's thread
u64 host_frame_stamp_total();
bool host_frame_stamp_get(u64 sequence, HostFrameStamp& out);
