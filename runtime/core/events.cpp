#include "runtime/core/events.h"

#include "runtime/core/timers.h"

#include <atomic>

static u32 s_since_vblank;
static std::atomic<u64> s_vblanks; // atomic, because OpenGL's thread reads it for its records

u32 interrupts_cycles_to_vblank() { return s_since_vblank >= g_psx_vblank_cycles ? 0 : g_psx_vblank_cycles - s_since_vblank; }
u32 interrupts_get_cycles_since_vblank() { return s_since_vblank; }
void interrupts_set_cycles_since_vblank(u32 cycles) { s_since_vblank = cycles; }
u64 interrupts_vblank_count() { return s_vblanks; }
void interrupts_set_vblank_count(u64 count) { s_vblanks = count; }
