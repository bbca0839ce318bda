#include "runtime/hooks/bios_hle.h"

#include "common/ring.h"
#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/events.h"
#include "runtime/core/game_start.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/threads.h"

#include <algorithm>

namespace {

enum : u32 { V0 = 2, A0 = 4, A1, A2, A3, T1 = 9, RA = 31 };
enum : u32 { VECTOR_A = 0xA0, VECTOR_B = 0xB0, VECTOR_C = 0xC0 };

bool s_calls, s_boot_skip;
u32 s_shell; // physical address of the BIOS's shell while it is still to be skipped, or 0

// --- Calls that were seen ---

Ring<BiosCall> s_ring;

bool is_same(const BiosCall& a, const BiosCall& b) {
    return a.vector == b.vector && a.function == b.function && a.a0 == b.a0 && a.a1 == b.a1 && a.a2 == b.a2 && a.a3 == b.a3 &&
           a.ra == b.ra && a.thread == b.thread && a.kind == b.kind && a.in_exception == b.in_exception;
}

void record(CPUState* ctx, u32 vector, BiosCallKind kind) {
    if (!s_ring.armed()) return;
    const u32* r = ctx->gpr;
    u64 total = s_ring.total(), now = psx_cycle_count;
    BiosCall call = {total,
                     now,
                     now,
                     vector,
                     r[T1],
                     r[A0],
                     r[A1],
                     r[A2],
                     r[A3],
                     r[RA],
                     r[V0],
                     psx_sched_current_tcb(ctx),
                     g_guest_place.function,
                     u32(interrupts_vblank_count()),
                     0,
                     kind,
                     psx_get_in_exception() != 0};
    // Programs that wait make the same few calls again and again, so repeated calls are only counted.
    for (u64 n = total; n > s_ring.oldest() && n + 8 > total; n--) {
        BiosCall& earlier = *s_ring.get(n - 1);
        if (!is_same(earlier, call)) continue;
        earlier.repeat++;
        earlier.cycle_last = now;
        return;
    }
    s_ring.push(call);
}

// --- Events ---

enum EventField : u32 { CLASS, STATUS = 4, SPEC = 8, MODE = 12, HANDLER = 16, EVENT_BYTES = 28 };
enum EventStatus : u32 { FREE = 0, DISABLED = 0x1000, WAITING = 0x2000, READY = 0x4000 };
enum EventMode : u32 { CALLS = 0x1000, MARKS = 0x2000 };
enum : u32 { EVENT_HANDLE = 0xF1000000, MAX_EVENTS = 4096 };

struct EventTable {
    u32 address, count;
};
EventTable event_table(CPUState* ctx) {
    return {ctx->read_word(0xA0000120), std::min<u32>(ctx->read_word(0xA0000124) / EVENT_BYTES, MAX_EVENTS)};
}

void deliver_event(CPUState* ctx, const EventTable& table) {
    u32 event_class = ctx->gpr[A0], spec = ctx->gpr[A1], ra = ctx->gpr[RA];
    for (u32 i = 0, at = table.address; i < table.count; i++, at += EVENT_BYTES) {
        if (ctx->read_word(at + STATUS) != WAITING || ctx->read_word(at + CLASS) != event_class ||
            ctx->read_word(at + SPEC) != spec)
            continue;
        u32 mode = ctx->read_word(at + MODE), handler = ctx->read_word(at + HANDLER);
        if (mode == MARKS) ctx->write_word(at + STATUS, READY);
        if (mode != CALLS || !handler) continue;
        ctx->gpr[RA] = psx_bios_image.deliver_event_ret;
        psx_snapshot_host_call_begin();
        psx_dispatch_call(ctx, handler, psx_bios_image.deliver_event_ret);
        psx_snapshot_host_call_end();
    }
    ctx->gpr[RA] = ra;
    psx_cyc_charge(36 + 12 * table.count);
}

void open_event(CPUState* ctx, const EventTable& table) {
    u32 i = 0;
    while (i < table.count && ctx->read_word(table.address + i * EVENT_BYTES + STATUS) != FREE) i++;
    if (i == table.count) {
        ctx->gpr[V0] = ~0u;
        return psx_cyc_charge(40 + 6 * table.count);
    }
    u32 at = table.address + i * EVENT_BYTES;
    ctx->write_word(at + CLASS, ctx->gpr[A0]);
    ctx->write_word(at + SPEC, ctx->gpr[A1]);
    ctx->write_word(at + MODE, ctx->gpr[A2]);
    ctx->write_word(at + HANDLER, ctx->gpr[A3]);
    ctx->write_word(at + STATUS, DISABLED);
    ctx->gpr[V0] = EVENT_HANDLE | i;
    psx_cyc_charge(46 + 6 * i);
}

// Returns the address of the status word of the event whose handle is in a0, or 0 if there is no such event.
u32 status_address(const CPUState* ctx, const EventTable& table) {
    u32 i = ctx->gpr[A0] & 0xFFFF;
    return i < table.count ? table.address + i * EVENT_BYTES + STATUS : 0;
}

void close_event(CPUState* ctx, const EventTable& table) {
    if (u32 at = status_address(ctx, table)) ctx->write_word(at, FREE);
    ctx->gpr[V0] = 1;
    psx_cyc_charge(36);
}

void test_event(CPUState* ctx, const EventTable& table) {
    u32 at = status_address(ctx, table);
    bool is_ready = at && ctx->read_word(at) == READY;
    if (is_ready) ctx->write_word(at, WAITING);
    ctx->gpr[V0] = is_ready;
    psx_cyc_charge(40);
}

void hle_set_event_status(CPUState* ctx, const EventTable& table, u32 value) {
    u32 at = status_address(ctx, table);
    if (at && ctx->read_word(at) != FREE) ctx->write_word(at, value);
    ctx->gpr[V0] = 1;
    psx_cyc_charge(40);
}

bool run_event_call(CPUState* ctx) {
    const EventTable table = event_table(ctx);
    switch (ctx->gpr[T1]) {
    case 7: deliver_event(ctx, table); return true;
    case 8: open_event(ctx, table); return true;
    case 9: close_event(ctx, table); return true;
    case 11: test_event(ctx, table); return true;
    case 12: hle_set_event_status(ctx, table, WAITING); return true;
    case 13: hle_set_event_status(ctx, table, DISABLED); return true;
    }
    return false;
}

// --- The hook ---

void watch_shell(u32 physical) {
    if (s_shell) dispatch_unwatch_address(s_shell);
    s_shell = physical;
    if (s_shell) dispatch_watch_address(s_shell);
}

int bios_hle_dispatch(CPUState* ctx, u32 physical) {
    if (s_shell && physical == s_shell) {
        if (game_has_started()) return 0;
        record(ctx, physical, BIOS_CALL_BOOT_SKIP);
        watch_shell(0);
        ctx->gpr[V0] = 0;
        return 1;
    }
    if (physical != VECTOR_A && physical != VECTOR_B && physical != VECTOR_C) return 0;
    bool is_event_call = physical == VECTOR_B && ctx->gpr[T1] >= 7 && ctx->gpr[T1] <= 13 && ctx->gpr[T1] != 10;
    bool by_host = s_calls && is_event_call;
    record(ctx, physical, by_host ? BIOS_CALL_HOST : BIOS_CALL_GUEST);
    return by_host && run_event_call(ctx);
}

void update_hook() { g_psx_bios_hle_hook = s_calls || s_boot_skip || s_ring.armed() ? bios_hle_dispatch : nullptr; }

} // namespace

BiosHlePlan psx_bios_hle_plan(const BiosHleRequest& r) {
    return {r.calls_wanted && !r.calls_forbidden, r.fast_boot_wanted && !r.fast_boot_forbidden,
            r.calls_wanted && r.calls_forbidden, r.fast_boot_wanted && r.fast_boot_forbidden};
}

void psx_bios_hle_configure(int call_hle, int boot_skip) {
    s_calls = call_hle && psx_bios_image.deliver_event_ret;
    s_boot_skip = boot_skip && psx_bios_image.shell_entry_phys;
    watch_shell(s_boot_skip ? psx_bios_image.shell_entry_phys : 0);
    update_hook();
}

int psx_bios_hle_boot_skip_enabled() { return s_boot_skip; }
int psx_bios_hle_boot_turbo_active() { return s_boot_skip && !game_has_started(); }
const char* psx_bios_hle_backend_name() { return s_calls ? "HLE (LLE fallback)" : "LLE (toveliled BIOS)"; }

void psx_hle_ring_arm() {
    if (!s_ring.armed()) s_ring.arm(BIOS_CALL_RECORDS);
    update_hook();
}
u64 psx_hle_ring_seq() { return s_ring.total(); }
const BiosCall* psx_hle_ring_entry(u64 sequence) { return s_ring.get(sequence); }
