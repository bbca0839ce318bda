// What guest code may access during a render pass: only what can be restored afterwards.
#pragma once

#include "common/types.h"

enum DroppedStore { DROP_SPU, DROP_CDROM, DROP_TIMERS, DROP_DMA, DROP_GPU, DROP_OTHER, DROP_CLASSES };
constexpr int STORE_IS_ALLOWED = -1;

// The class under which a store to a device register is dropped, or STORE_IS_ALLOWED.
int render_pass_mmio_class(u32 physical, u32 value, u32 size);

extern u64 g_render_pass_dropped_writes[DROP_CLASSES];
struct RefusedRead {
    u64 count;
    u32 address, size; // of the last one
};
extern RefusedRead g_render_pass_refused_read;

// From now on, the guest's accesses are checked. A read that can't be allowed calls `refused`, which leaves by a long jump.
void render_pass_guard_memory(void (*refused)());
void render_pass_unguard_memory();
