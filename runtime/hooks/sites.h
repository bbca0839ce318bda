// Runs host code at single guest instructions. A title's description or a mod uses this to change something inside a function.
//
// A site's hook is called each time the guest runs the instruction, even in a delay slot, with all operands still in their
// registers. The instruction takes its usual time whatever the hook does. Functions that contain a site are interpreted.
// Everywhere else, sites cost nothing.
//
// A hook may change registers, but not the guest's next address. To change that, it replaces a branch with another one. A
// branch that is `done` isn't taken.
#pragma once

#include "runtime/include/cpu_state.h"

struct SiteStep {
    u32 address; // address at which the guest runs the instruction
    // The instruction's word. The hook may replace it, but the time is still that of the original.
    u32 instruction;
    i32 shift; // added to the address of a load or store
    bool done; // set by the hook if it did the instruction's work itself
};
using SiteHook = void (*)(CPUState* cpu, SiteStep& step, void* user);

// Adds a hook. The address may be in any segment. Hooks at the same address are called in the order in which they were added,
// until one of them sets `done`.
void site_add(u32 address, SiteHook hook, void* user);
void site_remove(u32 address, SiteHook hook, void* user);

// --- For code that runs the guest ---
extern bool g_sites_armed; // true if there is any site
bool site_is_at(u32 address);
bool sites_in_range(u32 start, u32 size);
void sites_run(CPUState* cpu, SiteStep& step);
