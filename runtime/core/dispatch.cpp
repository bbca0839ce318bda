#include "runtime/core/dispatch.h"

#include "platform/environment.h"
#include "runtime/core/code_tables.h"
#include "runtime/core/idle_skip.h"
#include "runtime/core/translated_code.h"
#include "runtime/core/traps.h"
#include "runtime/diagnostics/dispatch_trace.h"
#include "runtime/diagnostics/guest_tty.h"
#include "runtime/interpreter/interpreter.h"
#include "runtime/memory/memory.h"
#include "runtime/overlay/evidence.h"

#include <cstdlib>
#include <cstring>

int g_psx_dispatch_depth;
GuestPlace g_guest_place;
PsxDispatchHook g_psx_bios_hle_hook;
PsxDispatchHook g_psx_func_override_hook;
PsxDispatchHook g_psx_mod_hook;

namespace {

enum : u32 { VECTOR_A = 0xA0, VECTOR_B = 0xB0, VECTOR_C = 0xC0, CONSOLE_PUTCHAR = 0x3D };
enum : u32 { RA = 31, SP = 29, T0 = 8, T1 = 9 };

bool is_vector(u32 p) { return p == VECTOR_A || p == VECTOR_B || p == VECTOR_C; }

// --- Watched addresses ---

struct Watched {
    u32 physical, count;
};
Watched s_watched[1024];
u32 s_watched_count;
bool s_filter[4096]; // indexed by an address's hash; false if no watched address has that hash

bool& filter_of(u32 p) { return s_filter[p * 0x9E3779B1u >> 20]; }

bool is_watched(u32 p) {
    if (!filter_of(p)) return false;
    for (u32 i = 0; i < s_watched_count; i++)
        if (s_watched[i].physical == p) return true;
    return false;
}

struct Call {
    u32 physical;
    PsxStopCallback reached; // null if the entry is free
    void* user;
};
Call s_calls[512];
u32 s_call_count; // number of entries up to the last one in use
Call s_stops[8];

// Calls the callbacks for this address. A callback may add and remove callbacks.
void run_calls(CPUState* ctx, u32 pc) {
    for (u32 i = 0; i < s_call_count; i++) {
        const Call& call = s_calls[i];
        if (!call.reached || call.physical != physical_address(pc)) continue;
        ctx->pc = pc;
        call.reached(ctx, call.user);
        ctx->pc = 0;
    }
}

// --- Call vectors ---

// Runs the kernel's few instructions at a call vector without looking for code there.
bool follow_vector(CPUState* ctx, u32 pc) {
    u32 p = physical_address(pc), w[4];
    for (u32 i = 0; i < 4; i++) psx_peek_word(p + 4 * i, &w[i]);
    enum : u32 { LUI_T0 = 0x3C08, ADDIU_T0_T0 = 0x2508, ADDIU_T0_ZERO = 0x2408, JR_T0 = 0x01000008 };
    u32 count, target = (u32)(i32)(i16)w[0];
    if (w[0] >> 16 == LUI_T0 && w[1] >> 16 == ADDIU_T0_T0 && w[2] == JR_T0 && w[3] == 0) {
        count = 4;
        target = (w[0] << 16) + (u32)(i32)(i16)w[1];
    } else if (w[0] >> 16 == ADDIU_T0_ZERO && w[1] == JR_T0 && w[2] == 0 && w[3] == 0) {
        count = 3;
    } else {
        return false;
    }
    for (u32 i = 0; i < count; i++) {
        psx_icache_fetch(ctx, pc + 4 * i);
        psx_cyc_step(ctx, i + 1 < count ? T0 : (u32)NO_LOAD, NO_LOAD, NO_LOAD);
    }
    ctx->gpr[T0] = target;
    ctx->pc = target;
    return true;
}

bool enter_vector(CPUState* ctx, u32 pc) {
    u32 p = physical_address(pc);
    if (p == VECTOR_B && ctx->gpr[T1] == CONSOLE_PUTCHAR) {
        psx_idle_forget();
        psx_guest_tty_putchar(ctx->gpr[4] & 0xFF);
    }
    if (g_psx_bios_hle_hook && g_psx_bios_hle_hook(ctx, p)) {
        ctx->pc = ctx->gpr[RA];
        return true;
    }
    return follow_vector(ctx, pc);
}

// --- One address ---

// Runs the host code for this address. Returns true if that replaced the guest's function.
bool run_hooks(CPUState* ctx, u32 pc) {
    const bool is_call = pc != g_guest_place.loop;
    if (!is_call) g_guest_place.loop = 0;
    psx_idle_forget();
    run_calls(ctx, pc);
    u32 p = physical_address(pc);
    bool done = (is_call && g_psx_mod_hook && g_psx_mod_hook(ctx, p)) ||
                (g_psx_bios_hle_hook && !is_vector(p) && g_psx_bios_hle_hook(ctx, p)) ||
                (is_call && g_psx_func_override_hook && g_psx_func_override_hook(ctx, p));
    if (done) ctx->pc = ctx->gpr[RA];
    return done;
}

void run_address(CPUState* ctx, u32 pc, u32 return_pc) {
    ctx->pc = 0;
    u32 p = physical_address(pc);
    if (is_watched(p) && run_hooks(ctx, pc)) return;
    if (is_vector(p) && enter_vector(ctx, pc)) return;
    if (run_translated(ctx, pc, return_pc)) return;
    if (RARELY(g_code_evidence)) code_evidence_note(ctx, pc);
    g_guest_place.function = pc;
    g_guest_place.interpreted = true;
    if (!interpreter_run(ctx, pc, return_pc)) psx_unknown_dispatch(ctx, pc, p);
}

int recursion_limit() {
    static const int limit = env_number("PSX_RECURSION_LIMIT", 256, 32, 1 << 20);
    return limit;
}

// Returns whether a jump to return_pc ends the call. A recursive function gets to its return address many times, but only once
// with the original stack pointer. Code that moves its stack to the scratchpad is recognized by its return register.
bool has_returned(const CPUState* ctx, u32 return_pc, u32 entry_sp) {
    auto in_scratchpad = [](u32 sp) { return (sp & ~0x3FFu) == 0x1F800000; };
    u32 sp = ctx->gpr[SP];
    if (sp == entry_sp) return true;
    return in_scratchpad(sp) != in_scratchpad(entry_sp) && ctx->gpr[RA] == return_pc;
}

// Runs from pc until the guest has no next address or, with a return_pc, until the call is over.
void dispatch(CPUState* ctx, u32 pc, u32 return_pc) {
    if (++g_psx_dispatch_depth > recursion_limit())
        psx_fatal_halt("dispatch recursion guard tripped — runaway self-call (see dispatch_depth + dirty_block cycle for the "
                       "recursing PC)",
                       HALT_UNSUPPORTED);
    u32 entry_sp = ctx->gpr[SP];
    while (pc) {
        fntrace_record(ctx, pc);
        run_address(ctx, pc, return_pc);
        pc = ctx->pc;
        if (!goes_on(pc, return_pc) && has_returned(ctx, return_pc, entry_sp)) break;
    }
    ctx->pc = 0;
    g_psx_dispatch_depth--;
}

} // namespace

void OpenBIOS_psx_dispatch(CPUState* ctx, u32 pc) { dispatch(ctx, pc, 0); }
void OpenBIOS_psx_dispatch_call(CPUState* ctx, u32 pc, u32 return_pc) { dispatch(ctx, pc, return_pc); }

// Discards translated and decoded code, because it was prepared for the addresses that were watched before.
static void forget_code() {
    translated_code_forbid_all();
    interpreter_forget_decoded_code();
}

void dispatch_watch_address(u32 address) {
    u32 p = physical_address(address);
    for (u32 i = 0; i < s_watched_count; i++) {
        if (s_watched[i].physical != p) continue;
        s_watched[i].count++;
        return;
    }
    if (s_watched_count == sizeof s_watched / sizeof *s_watched)
        psx_fatal_halt("too many watched guest addresses", HALT_UNSUPPORTED);
    s_watched[s_watched_count++] = {p, 1};
    filter_of(p) = true;
    forget_code();
}

void dispatch_unwatch_address(u32 address) {
    for (u32 i = 0; i < s_watched_count; i++) {
        if (s_watched[i].physical != physical_address(address) || --s_watched[i].count) continue;
        s_watched[i] = s_watched[--s_watched_count];
        memset(s_filter, 0, sizeof s_filter);
        for (u32 k = 0; k < s_watched_count; k++) filter_of(s_watched[k].physical) = true;
        forget_code();
        return;
    }
}

bool g_dispatch_sees_calls;

void dispatch_see_calls(bool on) {
    if (on == g_dispatch_sees_calls) return;
    g_dispatch_sees_calls = on;
    forget_code();
}

bool dispatch_watches_range(u32 physical, u32 size) {
    for (u32 i = 0; i < s_watched_count; i++)
        if (s_watched[i].physical - physical < size) return true;
    return false;
}

bool dispatch_must_see_address(u32 address) {
    u32 p = physical_address(address);
    return is_vector(p) || is_watched(p);
}

bool dispatch_wants_address(const CPUState* ctx, u32 address) {
    return dispatch_must_see_address(address) || translated_code_takes_over(ctx, address);
}

void dispatch_call_at(u32 address, PsxStopCallback reached, void* user) {
    u32 i = 0;
    while (i < s_call_count && s_calls[i].reached) i++;
    if (i == sizeof s_calls / sizeof *s_calls) psx_fatal_halt("too many watched guest addresses", HALT_UNSUPPORTED);
    s_calls[i] = {physical_address(address), reached, user};
    if (i == s_call_count) s_call_count++;
    dispatch_watch_address(address);
}

void dispatch_cancel_call_at(u32 address, PsxStopCallback reached, void* user) {
    for (u32 i = 0; i < s_call_count; i++) {
        Call& call = s_calls[i];
        if (call.reached != reached || call.user != user || call.physical != physical_address(address)) continue;
        call.reached = nullptr;
        while (s_call_count && !s_calls[s_call_count - 1].reached) s_call_count--;
        return dispatch_unwatch_address(address);
    }
}

void psx_set_stop_address(u32 slot, u32 address, PsxStopCallback reached, void* user) {
    Call& stop = s_stops[slot & 7];
    if (stop.reached) dispatch_cancel_call_at(stop.physical, stop.reached, stop.user);
    stop = {};
    if (!address || !reached) return;
    stop = {address, reached, user};
    dispatch_call_at(address, reached, user);
}
