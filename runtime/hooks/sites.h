// Host code at single guest instructions: what a title's description or a mod changes inside a function.
//
// A site's hook is asked each time the guest runs the instruction, in a delay slot too, with all operands still
// in their registers. The instruction takes its usual time whatever the hook does. Functions that contain a site are
// interpreted; everywhere else sites cost nothing.
//
// A hook may change registers, but not where the guest goes on: for that it puts another branch in a branch's place. One
// that is `done` isn't taken.
#pragma once

#include "runtime/include/cpu_state.h"

struct SiteStep {
    u32 address;     // of the instruction, as the guest runs it
    u32 instruction; // its word; the hook may put another in its place, of the same kind
    i32 shift;       // for loads and stores: added to the address they go to
    bool done;       // the hook did the instruction's work itself
};
using SiteHook = void (*)(CPUState* cpu, SiteStep& step, void* user);

// Any segment names the site. Several hooks at one address are asked in the order in which they came, until one has
// done the work.
void site_add(u32 address, SiteHook hook, void* user);
void site_remove(u32 address, SiteHook hook, void* user);

// --- For those who run guest code ---
extern bool g_sites_armed; // there is a site somewhere
bool site_is_at(u32 address);
bool sites_in_range(u32 start, u32 size);
void sites_ask(CPUState* cpu, SiteStep& step);
