// The machine as it was before a render pass: everything that guest code can change while guest time is stopped. VRAM is up to
// the renderer (gl_passes.h).
#pragma once

#include "runtime/include/cpu_state.h"

// Saves the machine. Returns null, or names what there was no memory for. `kept`: the machine hasn't changed since the last
// checkpoint, which is used again.
const char* checkpoint_take(const CPUState* ctx, bool kept);
void checkpoint_restore(CPUState* ctx);
// A hash of the whole machine, including VRAM.
u64 state_hash(const CPUState* ctx);

// Lists the nesting depths that differ from the checkpoint's, because a long jump left host code; "" if none do.
const char* checkpoint_describe_abort();
