/* Counts guest time, for translated code and the interpreter. Valid C.
 *
 * Charging cycles only raises the counter. Devices and interrupts are handled when a block ends (psx_block_end), and before a
 * device register is accessed. The cycles of a block may therefore be added in one sum or one by one; the guest can't tell the
 * difference. Whenever the runtime is called, psx_cycle_count must include everything that was charged so far. */
#ifndef RUNTIME_GUEST_CYCLES_H
#define RUNTIME_GUEST_CYCLES_H

#include "runtime/include/cpu_state.h"
#include "runtime/include/guest_arithmetic.h"
#include "runtime/include/guest_memory.h"

#ifdef __cplusplus
extern "C" {
#endif

extern u64 psx_cycle_count; /* guest processor cycles since boot; there are 33,868,800 per second */

/* The cycle from which on a block end has something to do. This is the cycle of the next device event, or 0 while an interrupt
 * is pending. Set it to 0 to make the next block end check. */
extern u64 psx_next_service_cycle;

/* Factor for the cycles that instructions are charged, as a 16.16 number. 0x10000 is the console's own speed. */
extern u32 g_psx_gcs_recip_q16;
void psx_cyc_charge_scaled(u32 cycles);

void psx_block_end_slow(CPUState* ctx, u32 next);

/* Ends a block. The guest continues at `next`.
 *
 * If an interrupt is taken, its handler runs inside this call, which returns once the guest is back at `next`. So write all
 * registers to ctx before the call, and read them again after it. If the guest continues elsewhere, such as in another thread,
 * the call doesn't return. */
static inline void psx_block_end(CPUState* ctx, u32 next) {
    if (__builtin_expect(psx_cycle_count >= psx_next_service_cycle, 0)) psx_block_end_slow(ctx, next);
}

static inline void psx_cyc_charge(u32 cycles) {
    if (__builtin_expect(g_psx_gcs_recip_q16 == 0x10000, 1)) {
        psx_cycle_count += cycles;
    } else {
        psx_cyc_charge_scaled(cycles);
    }
}

/* --- What instructions cost ---
 * An instruction takes one cycle, except in the shadow of a load. Until the loaded register is touched, as many
 * instructions are free as the load took cycles. Only one load at a time casts a shadow. load_ready[load_cur] is the
 * number of free instructions that are left, and all other entries are 0.
 *
 * The *_cost functions update that state and return the cycles, for callers that add up the cycles of a block. The
 * psx_cyc_* functions also charge them. */

/* Returns the cost of any instruction except LB to LWR. a, b and c are the general registers that it names, as source or
 * destination. Pass NO_LOAD for none and for r0. */
static inline u32 psx_step_cost(CPUState* ctx, u32 a, u32 b, u32 c) {
    u8* left = &ctx->load_ready[ctx->load_cur];
    u32 cycles = *left == 0;
    *left = (u8)(*left - !cycles);
    ctx->load_ready[a] = 0;
    ctx->load_ready[b] = 0;
    ctx->load_ready[c] = 0;
    u32 loaded = ctx->load_pending;
    ctx->load_last = (u8)loaded;
    if (loaded != NO_LOAD) {
        *left = 0;
        ctx->load_cur = (u8)loaded;
        ctx->load_ready[loaded] = (u8)ctx->load_latency;
        ctx->load_pending = NO_LOAD;
    }
    return cycles;
}

static inline void psx_cyc_step(CPUState* ctx, u32 a, u32 b, u32 c) { psx_cyc_charge(psx_step_cost(ctx, a, b, c)); }

/* Returns the cost of a load into rt, including the instruction's own step. `latency` is that of the memory. Right after
 * another load, the processor still has the bus, which saves two cycles. */
static inline u32 psx_load_cost(CPUState* ctx, u32 rt, u32 latency) {
    u8* left = &ctx->load_ready[ctx->load_cur];
    u32 cycles = (*left == 0) + latency + (ctx->load_pending == NO_LOAD ? 2 : 0);
    *left = 0;
    ctx->load_cur = 0;
    ctx->load_latency = latency;
    ctx->load_pending = (u8)rt;
    return cycles;
}

/* Charges MFC0, which behaves like a load that takes no time. Call after the instruction's step. */
static inline void psx_cyc_mfc0(CPUState* ctx, u32 rt) {
    ctx->load_latency = 0;
    ctx->load_pending = (u8)rt;
}

/* --- Loads --- */

enum { RAM_LATENCY = 5 };

u32 psx_cyc_load_word_slow(CPUState* ctx, u32 address, u32 rt);
u32 psx_cyc_load_half_slow(CPUState* ctx, u32 address, u32 rt);
u32 psx_cyc_load_byte_slow(CPUState* ctx, u32 address, u32 rt);

static inline int psx_load_is_plain(u32 address) {
    return !(address & NOT_MAIN_RAM) && address < 0xC0000000u && !g_psx_slow_access;
}

/* Charge a load and return the value, zero-extended. The caller writes rt. LWL and LWR load the aligned word. */
static inline u32 psx_cyc_load_word(CPUState* ctx, u32 address, u32 rt) {
    if (__builtin_expect(!psx_load_is_plain(address), 0)) return psx_cyc_load_word_slow(ctx, address, rt);
    psx_cyc_charge(psx_load_cost(ctx, rt, RAM_LATENCY));
    u32 value;
    memcpy(&value, g_psx_ram + (address & g_psx_ram_mask), 4);
    return value;
}

static inline u32 psx_cyc_load_half(CPUState* ctx, u32 address, u32 rt) {
    if (__builtin_expect(!psx_load_is_plain(address), 0)) return psx_cyc_load_half_slow(ctx, address, rt);
    psx_cyc_charge(psx_load_cost(ctx, rt, RAM_LATENCY));
    u16 value;
    memcpy(&value, g_psx_ram + (address & g_psx_ram_mask), 2);
    return value;
}

static inline u32 psx_cyc_load_byte(CPUState* ctx, u32 address, u32 rt) {
    if (__builtin_expect(!psx_load_is_plain(address), 0)) return psx_cyc_load_byte_slow(ctx, address, rt);
    psx_cyc_charge(psx_load_cost(ctx, rt, RAM_LATENCY));
    return g_psx_ram[address & g_psx_ram_mask];
}

/* Charges the latency of the memory for LWC2, and returns the value. Call after the instruction's step and psx_gte_stall. */
u32 psx_cyc_lwc2_read(CPUState* ctx, u32 address);

/* --- Instruction cache ---
 * Call psx_icache_fetch before the instruction's step. In uncached code (from 0xA0000000 on), call it for every
 * instruction. In cached code, call it at the start of a block and of each 16-byte line. More calls do no harm. */

/* For each line, only the entry for its first word is used, so that a mask alone finds the line. The entry is the address of
 * the first instruction that the line holds. The line always holds everything after that instruction, too. In an empty line,
 * the entry is the address of the next line. */
extern u32 g_psx_icache_tv[1024];

static inline u32* psx_icache_line(u32* lines, u32 pc) { return &lines[pc >> 2 & 0x3FC]; }
static inline int psx_line_holds(u32 line, u32 pc) { return pc - line < 16; }
/* Fills a line, from the word at pc to the line's end. Returns the cycles that this takes. */
static inline u32 psx_fill_line(u32* line, u32 pc) {
    *line = pc;
    return 7 - (pc >> 2 & 3);
}

void psx_icache_fetch_miss(CPUState* ctx, u32 pc);

static inline void psx_icache_fetch(CPUState* ctx, u32 pc) {
    if (__builtin_expect(!psx_line_holds(*psx_icache_line(g_psx_icache_tv, pc), pc), 0)) psx_icache_fetch_miss(ctx, pc);
}

/* --- Multiplier, divider, geometry engine ---
 * They run in parallel with the processor, which waits when it needs a result too early. */

void psx_muldiv_set(CPUState* ctx, u32 latency);
void psx_muldiv_wait(CPUState* ctx);
void psx_gte_wait(CPUState* ctx);

/* Call before MFHI and MFLO read their value. */
static inline void psx_muldiv_stall(CPUState* ctx) {
    if (psx_cycle_count < ctx->muldiv_ready_cycle) psx_muldiv_wait(ctx);
}

/* Call before MTC2, CTC2, LWC2 and SWC2. */
static inline void psx_gte_stall(CPUState* ctx) {
    if (psx_cycle_count < ctx->gte_ready_cycle) psx_gte_wait(ctx);
}

/* Call before MFC2 and CFC2 into rt. */
void psx_gte_read(CPUState* ctx, u32 rt);

#ifdef __cplusplus
}
#endif
#endif
