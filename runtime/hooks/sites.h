// Host code at single guest instructions: what a title's description or a mod changes inside a function.
//
// A site's hook is called each time the guest runs the instruction, even in a delay slot, with all operands still in
// their registers. The instruction takes its usual time whatever the hook does. Functions that contain a site are
// interpreted; everywhere else sites cost nothing.
//
// A hook may change registers, but not the guest's next address. To change that, it replaces a branch with another one. A
// branch that is `done` isn't taken.
#pragma once

#include "runtime/include/cpu_state.h"

struct SiteStep {
    u32 address;     // of the instruction, as the guest runs it
    u32 instruction; // its word; the hook may replace it. The time remains that of the original
    i32 shift;       // for loads and stores: added to the address they go to
    bool done;       // the hook did the instruction's work itself
};
using SiteHook = void (*)(CPUState* cpu, SiteStep& step, void* user);

// The address may be in any segment. Hooks at the same address are called in the order in which they were added, until
// one sets `done`.
void site_add(u32 address, SiteHook hook, void* user);
void site_remove(u32 address, SiteHook hook, void* user);

// --- For code that runs the guest ---
extern bool g_sites_armed; // there is a site somewhere
bool site_is_at(u32 address);
bool sites_in_range(u32 start, u32 size);
void sites_run(CPUState* cpu, SiteStep& step);
