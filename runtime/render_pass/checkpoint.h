// The machine as it was before a render pass: all that guest code can change while time stands still. VRAM is the
// renderer's (gl_passes.h).
#pragma once

#include "runtime/include/cpu_state.h"

// Null, or what there was no memory for. `kept`: the last one still tells how the machine is now.
const char* checkpoint_take(const CPUState* ctx, bool kept);
void checkpoint_restore(CPUState* ctx);
// Of the whole machine, its VRAM included: equal for equal ones.
u64 state_hash(const CPUState* ctx);

// What host code below the guest leaves behind when a jump takes it away; as text, "" for nothing.
const char* checkpoint_describe_abort();
