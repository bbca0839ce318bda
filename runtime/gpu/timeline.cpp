#include "runtime/gpu/timeline.h"

#include "runtime/core/cycles.h"
#include "runtime/core/events.h"

#include <cstdlib>

std::atomic<bool> g_gpu_timeline_armed;
static GpuTimelineEvent* s_ring;
static std::atomic<u64> s_total; // atomic, because OpenGL's thread records events, too
static int s_frozen;

int gpu_timeline_arm() {
    if (!s_ring) s_ring = static_cast<GpuTimelineEvent*>(std::calloc(GPU_TIMELINE_EVENTS, sizeof(GpuTimelineEvent)));
    g_gpu_timeline_armed = s_ring != nullptr;
    return g_gpu_timeline_armed;
}

void gpu_timeline_record(u8 kind, i32 a, i32 b) {
    if (s_frozen) return;
    s_ring[s_total++ % GPU_TIMELINE_EVENTS] = {psx_get_cycle_count(), u32(interrupts_vblank_count()), a, b, kind};
}

int gpu_timeline_set_frozen(int on) { return s_frozen = on != 0; }
u64 gpu_timeline_total() { return s_total; }

int gpu_timeline_get(u64 index, GpuTimelineEvent* out) {
    if (index >= s_total || s_total - index > GPU_TIMELINE_EVENTS) return 0;
    *out = s_ring[index % GPU_TIMELINE_EVENTS];
    return 1;
}

const char* gpu_timeline_kind_name(u8 kind) {
    static const char* const NAMES[] = {"?",      "vblank",  "disp_start",   "draw_area",    "ll_start",
                                        "ll_end", "present", "present_skip", "disp_capture", "fill"};
    return kind < sizeof NAMES / sizeof *NAMES ? NAMES[kind] : "?";
}
