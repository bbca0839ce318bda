// The last 32,768 display events in order, each with its guest time: vertical blanks, flips, lists, fills and presents. The
// ring is allocated when it is first armed.
#pragma once

#include "common/types.h"

#include <atomic>

// The kinds of events. Behind each of them are the two values that are recorded with it.
enum GpuTimelineKind : u8 {
    GPU_TIMELINE_VBLANK = 1,       // new field flag, 0
    GPU_TIMELINE_DISP_START = 2,   // x, y
    GPU_TIMELINE_DRAW_AREA = 3,    // left, top
    GPU_TIMELINE_LL_START = 4,     // list address, 0
    GPU_TIMELINE_LL_END = 5,       // nodes, words
    GPU_TIMELINE_PRESENT = 6,      // GpuTimelinePath, height << 16 | width; 0 for a picture that is shown again
    GPU_TIMELINE_PRESENT_SKIP = 7, // GpuTimelinePath, height << 16 | width
    GPU_TIMELINE_DISP_CAPTURE = 8, // 0, height << 16 | width
    GPU_TIMELINE_FILL = 9,         // y << 16 | x, height << 16 | width
};
enum GpuTimelinePath { TIMELINE_WIDE = 1, TIMELINE_VRAM, TIMELINE_SOFTWARE, TIMELINE_OTHER }; // where a picture came from

struct GpuTimelineEvent {
    u64 cycle;
    u32 frame;
    i32 a, b;
    u8 kind;
};

enum : u32 { GPU_TIMELINE_EVENTS = 32768 };
extern std::atomic<bool> g_gpu_timeline_armed;
// Starts recording, and allocates the ring if there is none yet. Returns 0 if there isn't enough memory.
int gpu_timeline_arm();

void gpu_timeline_record(u8 kind, i32 a, i32 b);
inline void gpu_timeline_note(u8 kind, i32 a, i32 b) {
    if (g_gpu_timeline_armed.load(std::memory_order_relaxed)) gpu_timeline_record(kind, a, b);
}

int gpu_timeline_set_frozen(int on);
u64 gpu_timeline_total();
// Copies an event from the ring. Returns 0 if the event isn't in the ring yet, or not anymore.
int gpu_timeline_get(u64 index, GpuTimelineEvent* out);
const char* gpu_timeline_kind_name(u8 kind);
