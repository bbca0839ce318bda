/* The types and functions that the translator's C code is written with. Valid C.
 *
 * A translated function keeps guest registers in local variables and counts down the cycles until a device or an
 * interrupt is due. Where it can't be sure to get through the next few blocks before that, it lets the interpreter run
 * them. It does only what needs nothing from the rest of the runtime: arithmetic, RAM, branches, calls
 * of other translated functions. Everything else is the interpreter's: the function writes its state back, steps
 * aside (psx_step_aside) and is entered again where the interpreter arrives at one of its entries.
 *
 * Calls nest on the host's stack, but a host frame only predicts where the guest will return to. A function that finds
 * the guest elsewhere returns, down to the dispatcher if need be. */
#ifndef RUNTIME_TRANSLATED_CODE_H
#define RUNTIME_TRANSLATED_CODE_H

#include "runtime/include/gte.h"
#include "runtime/include/guest_runtime.h"

#ifdef __cplusplus
extern "C" {
#endif

#define RARELY(condition) __builtin_expect((condition) != 0, 0)

/* Functions that are rarely called preserve all registers, so that the code around the call needn't save any. Translated code
 * must be built by the same compiler as the runtime, and without vector registers, which aren't preserved. */
#if defined(__x86_64__) && defined(__GNUC__) && !defined(__clang__)
#define KEEPS_REGISTERS __attribute__((no_caller_saved_registers))
#else
#define KEEPS_REGISTERS
#endif

/* --- Going from function to function --- */

typedef struct PsxFlow {
    i64 left; /* cycles that may pass before a block end has something to do. 64 bits wide, so that it gets its own register */
    u64 next; /* the guest's next address; in the upper half, the load shadow that it continues in */
} PsxFlow;

typedef PsxFlow (*PsxCode)(CPUState* ctx, i32 left, u64 next);

/* A flag in an address: guest code may have changed, so every translated function has to return. */
enum { MUST_RETURN = 1 };

/* The translated code that may run now, for each word of RAM and of the ROM. A function that is called with an address in
 * another segment than its own returns without doing anything. */
extern PsxCode g_psx_ram_code[0x800000 / 4];
extern PsxCode g_psx_rom_code[0x80000 / 4];

static inline PsxCode psx_code_at(u32 address) {
    return address & NOT_MAIN_RAM ? g_psx_rom_code[(address & 0x7FFFF) >> 2] : g_psx_ram_code[(address & 0x7FFFFF) >> 2];
}

extern char* g_psx_stack_floor; /* of the host's stack: calls may nest down to here */

static inline int psx_stack_is_full(void) {
#if defined(__x86_64__)
    char* top;
    __asm__("mov %%rsp, %0" : "=r"(top));
#else
    char* top = (char*)__builtin_frame_address(0);
#endif
    return top < g_psx_stack_floor;
}

/* Runs the guest function at `next` if it is translated. The function has returned if the result's next address is the return
 * address. */
static inline __attribute__((always_inline)) PsxFlow psx_call(CPUState* ctx, i32 left, u64 next) {
    PsxCode code = psx_code_at((u32)next);
    PsxFlow nowhere = {left, next};
    if (RARELY(!code || psx_stack_is_full())) return nowhere;
    return code(ctx, left, next);
}

/* --- Time --- */

extern u64 g_psx_until; /* the cycle at which `left` will be 0 */

/* With fewer cycles left, the interpreter takes over until devices and interrupts have had their turn. */
enum { SHORTEST_STRETCH = 128 };

/* A load's shadow, as translated functions pass it on. The cycles that it saves in a block are credited when the block is
 * entered (`early`), so that the block itself always costs the same. */
enum {
    SHADOW_SLOTS = 0xFF,      /* free instructions from here on, or from where the block was entered */
    SHADOW_REG = 8,           /* twice the register's number, from this bit on */
    SHADOW_EARLY = 16,        /* cycles */
    SHADOW_PENDING = 1 << 24, /* the load was the last instruction */
    SHADOW_LATE = 1 << 25,    /* the load was right before the block, whose first instruction isn't free */
    SHADOW_FREE = 1 << 26,    /* with either of these: that instruction is free after all, thanks to an earlier load */
    SHADOW_ODD = SHADOW_PENDING | SHADOW_LATE
};

/* How many of the credited cycles haven't been saved yet, `since` instructions into the block. */
static inline u32 psx_early(u32 shadow, u32 since) {
    if (!shadow) return 0;
    u32 count = shadow >> SHADOW_EARLY & 0xFF, late = (shadow & (SHADOW_LATE | SHADOW_FREE)) == SHADOW_LATE;
    u32 run = since > late ? since - late : 0;
    return run < count ? count - run : 0;
}

/* `pc` is a constant, and mostly the start of a line: then this is a single comparison. */
static inline int psx_is_fetched(u32 pc) { return pc - *psx_icache_line(g_psx_icache_tv, pc) <= (pc & 12); }
/* Fills a line of the instruction cache from this word on, and returns the cycles that it takes. Within a block that also ends
 * the shadow in which the block was entered: credited cycles that haven't been saved yet (psx_early) have to be charged. */
static inline u32 psx_fetch_line(u32 pc) { return psx_fill_line(psx_icache_line(g_psx_icache_tv, pc), pc); }

/* A flag in a count of instructions: the first load among them is from the scratchpad. */
enum { SCRATCHPAD_FIRST = 1 << 16 };

/* Enters a block of `count` instructions in the shadow of a load: fetches the first one, and credits the cycles that the
 * shadow saves in the block. Returns the new `left`, with the new shadow in the upper half. */
KEEPS_REGISTERS u64 psx_arrive(i32 left, u32 shadow, u32 pc, u32 count);
/* Returns what remains of a shadow after the block. */
KEEPS_REGISTERS u32 psx_shadow_after(u32 shadow, u32 pc, u32 count);

enum { QUICK_SLOTS = 4 };
/* Fast versions for the usual shadows, with at most QUICK_SLOTS slots. `free` has two bits for each register: how many of the
 * first instructions run free in the shadow of a load into it, minus 1. `touched` has a bit for each register that the block
 * names. */
static inline __attribute__((always_inline)) u64 psx_arrive_fast(i32 left, u32 shadow, u32 pc, u32 count, u64 free) {
    u32 slots = shadow & SHADOW_SLOTS, early = (free >> (shadow >> SHADOW_REG & 63) & 3) + 1;
    if (RARELY((shadow & SHADOW_ODD) != 0) || RARELY(slots > QUICK_SLOTS)) return psx_arrive(left, shadow, pc, count);
    if (!psx_is_fetched(pc)) return (u32)left - psx_fetch_line(pc);
    if (early > slots) early = slots;
    return (u32)left + early + ((u64)(shadow | early << SHADOW_EARLY) << 32);
}
static inline __attribute__((always_inline)) u32 psx_shadow_after_fast(u32 shadow, u32 pc, u32 count, u32 touched) {
    if (RARELY(shadow & SHADOW_ODD)) return psx_shadow_after(shadow, pc, count);
    if ((shadow & SHADOW_SLOTS) <= count || (touched >> (shadow >> (SHADOW_REG + 1) & 31) & 1)) return 0;
    return (shadow & 0xFFFF) - count;
}

/* --- Stepping aside --- */

/* A place where a translated function may have to step aside, with everything that is known when it is translated. The first
 * one in a function's list is the function's own address. */
typedef struct PsxPlace {
    u32 pc;
    u16 cycles;           /* since `left` was last updated */
    u8 since;             /* instructions since the block was entered; SINCE_LOAD: no earlier shadow reaches this place */
    u8 reg, slots, flags; /* the shadow of the block's own load; 1: pending, 2: free (load_shadow.h) */
    u8 paid_early;        /* cycles that were paid in advance if a fetch has ended that shadow (`shadow` is SHADOW_ENDED) */
} PsxPlace;
enum { SINCE_LOAD = 0xFF, SHADOW_ENDED = 1 };

/* Runs the interpreter from places[at] until it reaches an address that the dispatcher knows. All registers must be in ctx. */
PsxFlow psx_step_aside(CPUState* ctx, i32 left, u32 shadow, const PsxPlace* places, u32 at);

/* A block at which a function can be entered, other than by a call. */
typedef struct PsxEntry {
    u32 pc, count; /* instructions */
} PsxEntry;
enum { NO_ENTRY = ~0u };

/* Finds the entry for the guest's next address, and arrives there (psx_arrive). */
PsxFlow psx_enter(i32 left, u64 next, const PsxEntry* entries, u32 count, u32* entry);

/* A function that only loads constants and jumps on. */
enum { PSX_STUB_COUNT = 4, PSX_STUB_REGISTERS = 3 };
typedef struct PsxStub {
    PsxPlace start;
    u32 target;
    u64 free; /* for psx_arrive_fast and psx_shadow_after_fast */
    u32 touched, count;
    u8 registers[PSX_STUB_REGISTERS];
    u32 values[PSX_STUB_REGISTERS];
} PsxStub;
PsxFlow psx_run_stub(CPUState* ctx, i32 left, u64 next, const PsxStub* stub);

/* --- Memory --- */

/* Address bits that are clear for main RAM, whatever the segment. */
enum { OUTSIDE_RAM_BITS = 0x5F800000 };

typedef u32 __attribute__((may_alias)) PsxWord;
typedef u16 __attribute__((may_alias)) PsxHalf;

#define RAM_WORD(address) (*(PsxWord*)(g_psx_ram + ((address)&g_psx_ram_mask)))
#define RAM_HALF(address) (*(PsxHalf*)(g_psx_ram + ((address)&g_psx_ram_mask)))
#define RAM_BYTE(address) (g_psx_ram[(address)&g_psx_ram_mask])

#define AT_WORD(from, offset) (*(PsxWord*)((from) + (offset)))
#define AT_HALF(from, offset) (*(PsxHalf*)((from) + (offset)))
#define AT_BYTE(from, offset) ((from)[offset])

/* Whether anything between two addresses, less than 2 MiB apart, may be outside RAM, or in another mirror of it. */
static inline int psx_may_leave_ram(u32 first, u32 last, u32 align) {
    return (((first | last) & (OUTSIDE_RAM_BITS | align)) | ((first ^ last) & 0xFFE00000u)) != 0;
}

#define IS_SCRATCHPAD(address, align) (((address) & (0x5FFFFC00u | (align))) == 0x1F800000u)
#define SCRATCHPAD_WORD(address) (*(PsxWord*)(g_psx_scratchpad + ((address)&0x3FF)))
#define SCRATCHPAD_HALF(address) (*(PsxHalf*)(g_psx_scratchpad + ((address)&0x3FF)))
#define SCRATCHPAD_BYTE(address) (g_psx_scratchpad[(address)&0x3FF])

/* Stores into a watched block of RAM, or outside RAM. Returns 0, with nothing stored, if the interpreter has to do it: the
 * store would change code, is traced, or goes neither to RAM nor to the scratchpad. */
KEEPS_REGISTERS int psx_store_slow(u32 address, u32 value, u32 size, u32 pc);

#define IS_WATCHED(address) g_psx_block_watch[((address)&g_psx_ram_mask) >> WATCH_SHIFT]

/* --- Multiplier and divider --- */

/* The time at which the result is ready, as a value of `left`. */
static inline void psx_result_due(CPUState* ctx, i32 ready) { ctx->muldiv_ready_cycle = g_psx_until - (u64)ready; }
static inline i32 psx_result_ready(const CPUState* ctx) {
    i64 ready = (i64)(g_psx_until - ctx->muldiv_ready_cycle);
    return ready > 1 << 30 ? 1 << 30 : (i32)ready;
}
/* Returns how long to wait for a result that is ready in `cycles`: the last cycle passes while it moves to its register. */
static inline u32 psx_result_wait(i32 cycles) { return cycles > 1 ? (u32)cycles : 0; }
/* Returns what is left of a shadow after waiting: each cycle uses up a free instruction. */
static inline u32 psx_wait_in_shadow(u32 shadow, u32 wait) {
    u32 slots = shadow & SHADOW_SLOTS;
    return wait < slots ? shadow - wait : 0;
}

/* --- Geometry engine --- */

/* While the engine is switched off its instructions fault, and a program may handle that. */
static inline int psx_has_gte(const CPUState* ctx) { return ctx->cop0[COP0_SR] >> 30 & 1; }

/* Cycles until the last command is done. */
static inline u32 psx_gte_busy(const CPUState* ctx, i32 left) {
    i64 busy = (i64)(ctx->gte_ready_cycle - g_psx_until) + left;
    return busy > 0 ? (u32)busy : 0;
}

/* Runs a command and returns how long it waited for the previous one. */
static inline u32 psx_gte_command(CPUState* ctx, i32 left, u32 command) {
    u32 wait = psx_gte_busy(ctx, left);
    psx_cycle_count = g_psx_until - (u64)left + wait;
    gte_execute(ctx, command);
    return wait;
}

#ifdef __cplusplus
}
#endif
#endif
