#include "runtime/hooks/overrides.h"

#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/interrupts.h"
#include "runtime/memory/memory.h"

#include <algorithm>
#include <cstdio>

namespace {

enum : u32 { MAX_OVERRIDES = 128, MAX_GUARD = 4, RA = 31 };

struct Override {
    char name[64];
    u32 physical;
    FuncOverride function;
    FuncOverrideWrapper wrapper; // may be null
    const void* context;
    u64 calls, guard_misses;
    u32 guard[MAX_GUARD];
    u32 guard_count;
    bool from_package;
    int credit;
};
Override s_overrides[MAX_OVERRIDES];
u32 s_count;

// Physical address of the guest function whose host function is running, or 0.
u32 s_active;
// Physical address of the guest function whose own code runs at its next call, or 0.
u32 s_bypass;

// --- Registering ---

int add(const char* name, u32 address, Override entry, const u32* guard) {
    if (!entry.function || entry.credit < -1 || (entry.guard_count && !guard)) return OVERRIDE_BAD_ARGUMENT;
    if (s_count == MAX_OVERRIDES) return OVERRIDE_TABLE_FULL;
    entry.physical = physical_address(address);
    if (!entry.physical) return OVERRIDE_BAD_ARGUMENT;
    for (u32 i = 0; i < s_count; i++)
        if (s_overrides[i].physical == entry.physical) return OVERRIDE_EXISTS;
    if (name) snprintf(entry.name, sizeof entry.name, "%s", name);
    for (u32 i = 0; i < entry.guard_count; i++) entry.guard[i] = guard[i];
    s_overrides[s_count++] = entry;
    dispatch_watch_address(entry.physical);
    return OVERRIDE_ADDED;
}

// --- Running ---

Override* find(u32 physical) {
    for (u32 i = 0; i < s_count; i++)
        if (s_overrides[i].physical == physical) return &s_overrides[i];
    return nullptr;
}

bool guard_holds(const Override& entry) {
    for (u32 i = 0; i < entry.guard_count; i++) {
        u32 word;
        if (!psx_peek_word((entry.physical | 0x80000000) + 4 * i, &word) || word != entry.guard[i]) return false;
    }
    return true;
}

int run_override(CPUState* ctx, u32 physical) {
    Override* entry = find(physical);
    if (!entry) return 0;
    if (physical == s_bypass) {
        s_bypass = 0;
        return 0;
    }
    if (!guard_holds(*entry)) {
        entry->guard_misses++;
        return 0;
    }
    entry->calls++;
    // Copied before the call, because the function may change the table.
    int credit = entry->credit;
    u32 outer = s_active;
    s_active = physical;
    int done = entry->wrapper ? entry->wrapper(ctx, entry->function, entry->context) : entry->function(ctx);
    s_active = outer;
    if (done && credit > 0) psx_advance_cycles((u32)credit);
    return done != 0;
}

} // namespace

int func_override_add(const char* name, u32 address, FuncOverride function, int credit) {
    Override entry = {};
    entry.function = function;
    entry.credit = credit;
    return add(name, address, entry, nullptr);
}

int func_override_add_guarded(const char* name, u32 address, FuncOverride function, const u32* guard, int guard_count,
                              int credit) {
    if (!guard || guard_count < 1 || guard_count > (int)MAX_GUARD) return OVERRIDE_BAD_ARGUMENT;
    Override entry = {};
    entry.function = function;
    entry.guard_count = (u32)guard_count;
    entry.credit = credit;
    return add(name, address, entry, guard);
}

static int add_package(const char* name, u32 address, FuncOverride function, const u32* guard, u32 guard_count, int credit,
                       FuncOverrideWrapper wrapper, const void* context) {
    if (guard_count > MAX_GUARD) return OVERRIDE_BAD_ARGUMENT;
    Override entry = {};
    entry.function = function;
    entry.wrapper = wrapper;
    entry.context = context;
    entry.guard_count = guard_count;
    entry.from_package = true;
    entry.credit = credit;
    return add(name, address, entry, guard);
}

int func_override_add_package(const char* name, u32 address, FuncOverride function, const u32* guard, u32 guard_count,
                              int credit) {
    return add_package(name, address, function, guard, guard_count, credit, nullptr, nullptr);
}

int func_override_add_package_scoped(const char* name, u32 address, FuncOverride function, const u32* guard, u32 guard_count,
                                     int credit, FuncOverrideWrapper wrapper, const void* context) {
    if (!wrapper || !context) return OVERRIDE_BAD_ARGUMENT;
    return add_package(name, address, function, guard, guard_count, credit, wrapper, context);
}

void func_override_install() { g_psx_func_override_hook = s_count ? run_override : nullptr; }

int func_override_reset_package_armed() {
    Override* end = s_overrides + s_count;
    for (Override* entry = s_overrides; entry != end; entry++)
        if (entry->from_package) dispatch_unwatch_address(entry->physical);
    end = std::remove_if(s_overrides, end, [](const Override& entry) { return entry.from_package; });
    int dropped = (int)(s_overrides + s_count - end);
    s_count -= (u32)dropped;
    if (dropped) {
        func_override_reset_after_escape();
        func_override_install();
    }
    return dropped;
}

// --- From inside a host function ---

void func_override_guest_call(CPUState* ctx, u32 pc, u32 return_pc) {
    u32 ra = ctx->gpr[RA];
    ctx->gpr[RA] = return_pc;
    psx_snapshot_host_call_begin();
    psx_dispatch_call(ctx, pc, return_pc);
    psx_snapshot_host_call_end();
    ctx->gpr[RA] = ra;
}

void func_override_call_original(CPUState* ctx) {
    if (!s_active) return;
    u32 bypass = s_bypass;
    s_bypass = s_active;
    func_override_guest_call(ctx, s_active | 0x80000000, ctx->gpr[RA]);
    s_bypass = bypass;
}

void func_override_reset_after_escape() { s_active = s_bypass = 0; }
FuncOverrideScope func_override_scope() { return {s_active, s_bypass}; }
void func_override_restore_scope(const FuncOverrideScope& scope) {
    s_active = scope.active;
    s_bypass = scope.bypass;
}

// --- Queries ---

int func_override_active() { return s_active != 0; }
u32 func_override_physical() { return s_active; }
int func_override_count() { return (int)s_count; }

template <typename T, typename U> static void give(T* to, U value) {
    if (to) *to = (T)value;
}

int func_override_get_ex(int i, char* name, size_t name_size, u32* physical, u64* calls, u64* guard_misses, int* guard_count,
                         int* credit) {
    if (i < 0 || i >= (int)s_count) return 0;
    const Override& entry = s_overrides[i];
    if (name && name_size) snprintf(name, name_size, "%s", entry.name);
    give(physical, entry.physical);
    give(calls, entry.calls);
    give(guard_misses, entry.guard_misses);
    give(guard_count, entry.guard_count);
    give(credit, entry.credit);
    return 1;
}

int func_override_get(int i, char* name, size_t name_size, u32* physical, u64* calls) {
    return func_override_get_ex(i, name, name_size, physical, calls, nullptr, nullptr, nullptr);
}
