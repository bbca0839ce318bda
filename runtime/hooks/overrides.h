// Host functions in place of guest functions.
//
// The guest function at an address is replaced by one of the host's, which does its work on the guest's
// registers and memory and returns nonzero; the guest goes on behind the call. It may also decline (0), and
// the guest function runs.
#pragma once

#include "runtime/include/plugin_api.h"

#include <cstddef>

// Runs the function of a mod package in that package's context.
using FuncOverrideWrapper = int (*)(CPUState* ctx, FuncOverride function, const void* context);

enum FuncOverrideResult : int { OVERRIDE_ADDED, OVERRIDE_TABLE_FULL, OVERRIDE_BAD_ARGUMENT, OVERRIDE_EXISTS };

// --- Registering: takes effect with the next func_override_install ---
// `guard`: up to four instruction words that must stand at the address, else the guest function runs.
// `credit`: cycles that the call takes; -1 when the function charges its own.
int func_override_add(const char* name, u32 address, FuncOverride function, int credit);
int func_override_add_guarded(const char* name, u32 address, FuncOverride function, const u32* guard, int guard_count,
                              int credit);
// For mods; dropped together by func_override_reset_package_armed, which returns how many there were.
int func_override_add_package(const char* name, u32 address, FuncOverride function, const u32* guard, u32 guard_count,
                              int credit);
int func_override_add_package_scoped(const char* name, u32 address, FuncOverride function, const u32* guard, u32 guard_count,
                                     int credit, FuncOverrideWrapper wrapper, const void* context);
int func_override_reset_package_armed();
void func_override_install();

// --- From inside a host function ---
// Runs the guest function at pc until it returns to return_pc.
void func_override_guest_call(CPUState* ctx, u32 pc, u32 return_pc);
// Runs the guest function that this one stands in for.
void func_override_call_original(CPUState* ctx);

// --- Looking at them ---
int func_override_active();   // whether a host function runs
u32 func_override_physical(); // the address that it stands in for; 0 when none runs
int func_override_count();
// 0 behind the last one. Null pointers are left out.
int func_override_get(int i, char* name, size_t name_size, u32* physical, u64* calls);
int func_override_get_ex(int i, char* name, size_t name_size, u32* physical, u64* calls, u64* guard_misses, int* guard_count,
                         int* credit);

// The run loop calls this where escapes land: the host functions that ran are gone.
void func_override_reset_after_escape();
// For those who end some of them by a jump and let the others go on.
struct FuncOverrideScope {
    u32 active, bypass;
};
FuncOverrideScope func_override_scope();
void func_override_restore_scope(const FuncOverrideScope& scope);
