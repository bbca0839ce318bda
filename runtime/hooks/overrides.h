// Host functions that replace guest functions.
//
// A host function does the guest function's work on the guest's registers and memory, and returns nonzero. The guest then
// continues after the call. If the host function returns 0, the guest function runs.
#pragma once

#include "runtime/include/plugin_api.h"

#include <cstddef>

// Runs a function of a mod package in that package's context.
using FuncOverrideWrapper = int (*)(CPUState* ctx, FuncOverride function, const void* context);

enum FuncOverrideResult : int { OVERRIDE_ADDED, OVERRIDE_TABLE_FULL, OVERRIDE_BAD_ARGUMENT, OVERRIDE_EXISTS };

// --- Registering: takes effect with the next func_override_install ---
// `guard` has up to four instruction words that must be at the address; otherwise the guest function runs. `credit` is the
// number of cycles that the call takes, or -1 if the function charges its own.
int func_override_add(const char* name, u32 address, FuncOverride function, int credit);
int func_override_add_guarded(const char* name, u32 address, FuncOverride function, const u32* guard, int guard_count,
                              int credit);
// These functions add overrides for mods. func_override_reset_package_armed drops all of them, and returns how many there were.
int func_override_add_package(const char* name, u32 address, FuncOverride function, const u32* guard, u32 guard_count,
                              int credit);
int func_override_add_package_scoped(const char* name, u32 address, FuncOverride function, const u32* guard, u32 guard_count,
                                     int credit, FuncOverrideWrapper wrapper, const void* context);
int func_override_reset_package_armed();
void func_override_install();

// --- From inside a host function; for func_override_call_original, see plugin_api.h ---
// Runs the guest function at pc until it returns to return_pc.
void func_override_guest_call(CPUState* ctx, u32 pc, u32 return_pc);

// --- Queries ---
// Returns whether a host function is running.
int func_override_active();
// Returns the address of the guest function that the running host function replaces, or 0 if none is running.
u32 func_override_physical();
int func_override_count();
// Returns information about an override, or 0 if `i` is past the last one. Any pointer may be null.
int func_override_get(int i, char* name, size_t name_size, u32* physical, u64* calls);
int func_override_get_ex(int i, char* name, size_t name_size, u32* physical, u64* calls, u64* guard_misses, int* guard_count,
                         int* credit);

// Called by the run loop after an escape, which ends all host functions that were running.
void func_override_reset_after_escape();
// Saves and restores which host function is running, for code that leaves only some of them by a long jump.
struct FuncOverrideScope {
    u32 active, bypass;
};
FuncOverrideScope func_override_scope();
void func_override_restore_scope(const FuncOverrideScope& scope);
