#include "runtime/core/idle_skip.h"

#include "runtime/core/cycles.h"
#include "runtime/memory/memory.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

enum : u32 {
    WATCHED_BLOCKS = 8,
    LONGEST_PERIOD = 32768,
    REPEATS = 3, // iterations that must look the same before the next ones are taken for granted
};

// The loop as it was when its head was reached last.
struct Loop {
    u32 head;
    u32 gpr[32], hi, lo;
    u64 cycle, stores, accesses;
    u32 period;
    u32 countdown; // register that falls by one each time, 0 when none changes
    u32 repeats;
};
static Loop s_loop;
static u32 s_watched; // block ends left to look at
static bool s_enabled;
static IdleSkipStats s_stats;

const IdleSkipStats& psx_idle_skip_stats() { return s_stats; }

void psx_idle_skip_init() {
    const char* value = getenv("PSX_IDLE_SKIP");
    s_enabled = value && value[0] == '1';
    s_stats = {};
    psx_idle_forget();
}

static void watch(u32 blocks) {
    s_watched = blocks;
    // every store has to be counted meanwhile
    if (blocks) {
        g_psx_slow_access |= SLOW_IDLE_DETECTOR;
    } else {
        g_psx_slow_access &= ~SLOW_IDLE_DETECTOR;
    }
}

void psx_idle_watch() {
    if (s_enabled) watch(WATCHED_BLOCKS);
}
int psx_idle_is_watching() { return s_watched != 0; }
void psx_idle_forget() {
    s_loop.head = 0;
    watch(0);
}

static void note_head(const CPUState* ctx, u32 pc) {
    s_loop.head = pc;
    memcpy(s_loop.gpr, ctx->gpr, sizeof s_loop.gpr);
    s_loop.hi = ctx->hi;
    s_loop.lo = ctx->lo;
    s_loop.cycle = psx_cycle_count;
    s_loop.stores = g_guest_store_count;
    s_loop.accesses = g_mmio_access_count;
}

// Whether the iteration since the last visit changed nothing but a countdown, whose register is stored.
static bool is_idle(const CPUState* ctx, u32* countdown) {
    *countdown = 0;
    if (g_guest_store_count != s_loop.stores || g_mmio_access_count != s_loop.accesses) return false;
    if (ctx->hi != s_loop.hi || ctx->lo != s_loop.lo) return false;
    for (u32 r = 1; r < 32; r++) {
        if (ctx->gpr[r] == s_loop.gpr[r]) continue;
        if (*countdown || ctx->gpr[r] != s_loop.gpr[r] - 1) return false;
        *countdown = r;
    }
    return true;
}

// Charges the iterations that end before the next device event.
static void skip(CPUState* ctx) {
    u64 event = psx_next_device_event();
    if (event <= psx_cycle_count) return;
    u64 iterations = (event - psx_cycle_count - 1) / s_loop.period;
    if (s_loop.countdown) {
        u32& left = ctx->gpr[s_loop.countdown];
        // the loop may end at 0 or below
        if ((i32)left < 2) return;
        iterations = std::min<u64>(iterations, left - 1);
        left -= (u32)iterations;
    }
    if (!iterations) return;
    psx_cycle_count += iterations * s_loop.period;
    s_stats.skips++;
    s_stats.cycles += iterations * s_loop.period;
    s_stats.last_pc = s_loop.head;
    s_stats.last_period = s_loop.period;
}

void psx_idle_note_check(CPUState* ctx, u32 pc) {
    if (!s_watched) return;
    u64 period = psx_cycle_count - s_loop.cycle;
    u32 countdown;
    if (pc != s_loop.head || !period || period > LONGEST_PERIOD || !is_idle(ctx, &countdown)) {
        s_loop.repeats = 0;
    } else if (period == s_loop.period && countdown == s_loop.countdown) {
        s_loop.repeats++;
    } else {
        s_loop.period = (u32)period;
        s_loop.countdown = countdown;
        s_loop.repeats = 1;
    }
    if (s_loop.repeats > REPEATS) {
        skip(ctx);
        s_watched = 1; // the event comes next
    }
    note_head(ctx, pc);
    watch(s_watched - 1);
}
