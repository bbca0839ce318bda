// A checkpoint is a copy of the machine from before a render pass. It contains everything that guest code can change while
// guest time is stopped, except VRAM, which the renderer saves itself (gl_passes.h).
#pragma once

#include "runtime/include/cpu_state.h"

// Saves the machine. Returns null on success, or the name of the part that there was no memory for. `kept` must only be true if
// the machine hasn't changed since the last checkpoint, which is then used again.
const char* checkpoint_take(const CPUState* ctx, bool kept);
void checkpoint_restore(CPUState* ctx);
// Returns a hash of the whole machine, including VRAM.
u64 state_hash(const CPUState* ctx);

// Lists the nesting depths that differ from the checkpoint's. They differ if a long jump has left host functions early. Returns
// "" if all are equal.
const char* checkpoint_describe_abort();
