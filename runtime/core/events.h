// The guest's position within its frame, from one vertical blank to the next.
#pragma once

#include "common/types.h"

u32 interrupts_cycles_to_vblank(); // 0 if a vertical blank is due
u32 interrupts_get_cycles_since_vblank();
void interrupts_set_cycles_since_vblank(u32 cycles);
u64 interrupts_vblank_count();
void interrupts_set_vblank_count(u64 count);
