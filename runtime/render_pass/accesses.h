// Limits what guest code may access during a render pass to what can be restored afterwards.
#pragma once

#include "common/types.h"

enum DroppedStore { DROP_SPU, DROP_CDROM, DROP_TIMERS, DROP_DMA, DROP_GPU, DROP_OTHER, DROP_CLASSES };
constexpr int STORE_IS_ALLOWED = -1;

// Returns the class under which a store to a device register is dropped, or STORE_IS_ALLOWED.
int render_pass_mmio_class(u32 physical, u32 value, u32 size);

extern u64 g_render_pass_dropped_writes[DROP_CLASSES];
struct RefusedRead {
    u64 count;
    u32 address, size; // address and size of the last refused read
};
extern RefusedRead g_render_pass_refused_read;

// Starts checking the guest's accesses. If the guest reads something that can't be allowed, `refused` is called, which has to
// leave by a long jump.
void render_pass_guard_memory(void (*refused)());
void render_pass_unguard_memory();
