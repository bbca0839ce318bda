#include "runtime/core/idle_skip.h"

#include "platform/environment.h"
#include "runtime/core/cycle_scale.h"
#include "runtime/core/cycles.h"
#include "runtime/include/guest_instruction.h"
#include "runtime/memory/memory.h"

#include <algorithm>
#include <cstring>

enum : u32 {
    NEARBY = 256,           // bytes; a guest that has moved less than this since the last event may be waiting
    MOST_BLOCKS = 64,       // blocks to watch until the guest has made two passes of the loop
    LONGEST_PERIOD = 32768, // the most cycles that a pass may take
    LONGEST_BACKOFF = 63,   // events to skip before looking again at a place that turned out busy
    MOST_SITES = 16
};

int g_idle_skip_enabled;
static bool s_skips_countdowns, s_skips_next_look;
static u32 s_witnesses;
static enum { BUSY, LOOKING, WATCHING } s_stage;
static u32 s_place;                    // where the guest was at the last look
static u32 s_backoff, s_looks_to_skip; // looks to skip at that place after the last failure, and how many are left
static u32 s_blocks_left;
static IdleSkipStats s_stats;
static u32 s_sites[MOST_SITES], s_site_count;

// The register or word that each pass of the loop counts down.
struct Countdown {
    u32 reg;  // 0 if there is none
    u8* word; // in memory; null if there is none
    bool operator==(const Countdown&) const = default;
};

// The guest's state when it last reached the beginning of the loop.
static struct {
    CPUState cpu;
    u32 head; // the loop's first address; 0 if it isn't known yet
    u64 cycle, stores, accesses;
    u32 fraction;     // 1/65536 cycles to add to `cycle`
    u8* changed_word; // the last word that the guest had changed by then
    u32 word_value;
    u32 passes;
    Countdown countdown;
    u32 block;  // the block that is running
    u32 matter; // registers whose exact value matters, one bit each
} s_loop;

const IdleSkipStats& psx_idle_skip_stats() { return s_stats; }

void psx_idle_skip_enable(int on) { g_idle_skip_enabled = s_skips_countdowns = on != 0; }
int psx_idle_skip_is_enabled() { return s_skips_countdowns && !s_witnesses; }
void psx_idle_skip_witness(IdleSkipWitness who, bool is_there) {
    s_witnesses = is_there ? s_witnesses | who : s_witnesses & ~(u32)who;
}

void psx_idle_skip_set_store_counter_sites(const u32* sites, u32 count) {
    s_site_count = std::min<u32>(count, MOST_SITES);
    std::copy_n(sites, s_site_count, s_sites);
}
static bool is_site(u32 pc) { return std::find(s_sites, s_sites + s_site_count, pc) != s_sites + s_site_count; }

void psx_idle_skip_init() {
    g_idle_skip_enabled = env_on("PSX_IDLE_SKIP", true);
    s_skips_countdowns = env_is_1("PSX_IDLE_SKIP");
    s_stats = {};
    s_place = s_backoff = s_looks_to_skip = 0;
    psx_idle_forget();
}

static void enter(decltype(s_stage) stage) {
    s_stage = stage;
    s_loop.head = 0;
    // Every store has to be counted while a loop is being watched.
    if (stage == WATCHING) {
        g_psx_slow_access |= SLOW_IDLE_DETECTOR;
    } else {
        g_psx_slow_access &= ~SLOW_IDLE_DETECTOR;
    }
}

// Starts over, because the event that the guest is waiting for may just have happened.
void psx_idle_look() {
    s_loop.head = 0;
    if (s_skips_next_look) {
        s_skips_next_look = false;
        return;
    }
    if (g_idle_skip_enabled && s_stage == BUSY) s_stage = LOOKING;
}
void psx_idle_skip_next_look() { s_skips_next_look = true; }
int psx_idle_is_looking() { return s_stage != BUSY; }
void psx_idle_forget() { enter(BUSY); }

static void look(u32 pc) {
    bool has_moved = pc - s_place + NEARBY >= 2 * NEARBY;
    s_place = pc;
    if (has_moved) s_backoff = s_looks_to_skip = 0;
    if (has_moved || s_looks_to_skip) {
        s_looks_to_skip -= s_looks_to_skip != 0;
        return enter(BUSY);
    }
    s_blocks_left = MOST_BLOCKS;
    enter(WATCHING);
}

static void give_up() {
    s_looks_to_skip = s_backoff = std::min<u32>(2 * s_backoff + 1, LONGEST_BACKOFF);
    enter(BUSY);
}

static u32 value_of(const u8* word) {
    u32 value = 0;
    if (word) memcpy(&value, word, sizeof value);
    return value;
}

// Returns the registers whose exact value matters: if they were lower, but still above 0, the block could do something else.
// The guest has just run the block.
static u32 registers_that_matter(const CPUState* ctx, u32 block) {
    enum : u32 { LONGEST = 256 }; // instructions
    Instruction branch = {0};
    u32 matter = 0, written = 0;
    for (u32 n = 0, word = 0; n < LONGEST && psx_peek_word(block + 4 * n, &word); n++) {
        const Instruction i = {word};
        if (!branch.word && is_control_transfer(i)) {
            branch = i;
            continue;
        }
        const bool counts_down = i.opcode() == OP_ADDIU && i.rs() == i.rt() && i.signed_immediate() == ~0u;
        if (!counts_down) matter |= read_registers(i);
        written |= 1u << written_register(i);
        if (!branch.word) continue;
        // A branch that compares a countdown with 0 or less goes the same way until the countdown ends.
        const auto matters_beside = [&](u32 reg, u32 other) {
            const bool is_above_0 = other && ((i32)ctx->gpr[other] > 0 || (written >> other & 1));
            return is_above_0 ? 1u << reg : 0;
        };
        const bool compares_two = branch.opcode() == OP_BEQ || branch.opcode() == OP_BNE;
        if (compares_two) matter |= matters_beside(branch.rs(), branch.rt()) | matters_beside(branch.rt(), branch.rs());
        return branch.opcode() == OP_SPECIAL ? matter | 1u << branch.rs() : matter;
    }
    return ~0u;
}

static void note_head(const CPUState* ctx, u32 pc) {
    s_loop.head = pc;
    s_loop.matter = 0;
    s_loop.changed_word = g_guest_changed_word;
    s_loop.word_value = value_of(g_guest_changed_word);
    memcpy(&s_loop.cpu, ctx, sizeof *ctx);
    s_loop.cycle = psx_cycle_count;
    s_loop.fraction = psx_cycle_fraction();
    s_loop.stores = g_guest_store_count;
    s_loop.accesses = g_mmio_access_count;
}

// Returns the word that the pass has counted down, if that was its only store.
static u8* counted_word() {
    u8* const word = g_guest_changed_word;
    const bool is_only = !s_witnesses && g_guest_store_count == s_loop.stores + 1 && word == s_loop.changed_word;
    return is_only && word && is_site(s_loop.head) && value_of(word) == s_loop.word_value - 1 ? word : nullptr;
}

// Returns whether the last pass has changed nothing but a countdown.
static bool is_as_before(const CPUState* ctx, Countdown& countdown) {
    countdown = {0, counted_word()};
    if (g_guest_store_count != s_loop.stores && !countdown.word) return false;
    CPUState& before = s_loop.cpu;
    const u32 can_count = countdown.word ? ~0u : psx_idle_skip_is_enabled() ? ~s_loop.matter : 0;
    for (u32 r = 1; r < 32 && !countdown.reg; r++)
        if (ctx->gpr[r] == before.gpr[r] - 1 && (can_count >> r & 1)) countdown.reg = r;
    if (countdown.reg) before.gpr[countdown.reg]--;
    return memcmp(&before, ctx, sizeof before) == 0;
}

// Charges all passes that end before the next device event. `period` is the length of a pass, in 1/65536 cycles.
static void skip(CPUState* ctx, u64 period) {
    if (g_psx_next_device_event <= psx_cycle_count) return;
    u64 passes = (((g_psx_next_device_event - psx_cycle_count) << 16) - psx_cycle_fraction() - 1) / period;
    const auto [reg, word] = s_loop.countdown;
    // Keeps the countdown above 0, because the loop may end at 0 or below.
    const auto keep_last = [&](u32 left) { passes = (i32)left < 2 ? 0 : std::min<u64>(passes, left - 1); };
    if (reg) keep_last(ctx->gpr[reg]);
    if (word) keep_last(value_of(word));
    if (!passes) return;
    if (reg) ctx->gpr[reg] -= (u32)passes;
    if (word) {
        const u32 left = value_of(word) - (u32)passes;
        memcpy(word, &left, sizeof left);
    }
    psx_charge_fractions(passes * period);
    s_stats = {s_stats.skips + 1, s_stats.cycles + (passes * period >> 16), s_loop.head, (u32)(period >> 16)};
}

// Called when the guest has returned to the beginning of the loop. The first pass fills the instruction cache; the second takes
// as long as all others will.
static void end_pass(CPUState* ctx, u32 pc) {
    // The loop reads a device whose answer may change each time, so no pass can be skipped.
    if (g_mmio_access_count != s_loop.accesses) return give_up();
    u64 period = ((psx_cycle_count - s_loop.cycle) << 16) + psx_cycle_fraction() - s_loop.fraction;
    Countdown countdown;
    bool is_waiting = is_as_before(ctx, countdown) && period && period <= (u64)LONGEST_PERIOD << 16;
    if (!is_waiting || (s_loop.passes && countdown != s_loop.countdown)) s_loop.passes = 0;
    s_loop.countdown = countdown;
    if (is_waiting && ++s_loop.passes == 2) {
        skip(ctx, period);
        s_backoff = 0;
        return enter(BUSY);
    }
    note_head(ctx, pc);
}

void psx_idle_note_check(CPUState* ctx, u32 pc) {
    if (s_stage == BUSY) return;
    if (s_stage == LOOKING) look(pc);
    if (s_stage != WATCHING) return;
    if (!s_blocks_left--) return give_up();
    if (psx_idle_skip_is_enabled() && s_loop.head) s_loop.matter |= registers_that_matter(ctx, s_loop.block);
    s_loop.block = pc;
    if (!s_loop.head || (is_site(pc) && !is_site(s_loop.head))) {
        s_loop.passes = 0;
        note_head(ctx, pc);
    } else if (pc == s_loop.head) {
        end_pass(ctx, pc);
    }
}
