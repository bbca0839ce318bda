/* The types and functions that the translator's C code uses. Valid C.
 *
 * A translated function keeps guest registers in local variables, and counts down the cycles until a device or an interrupt
 * is due. If it might not get through the next few blocks before that, it lets the interpreter run them.
 *
 * Translated code only does what needs little from the rest of the runtime: arithmetic, geometry commands, accesses to RAM
 * and the scratchpad, branches, and calls of other translated functions. For everything else, the function writes its state
 * back and steps aside (psx_step_aside).
 * The interpreter takes over, and the function is entered again when the interpreter arrives at one of its entries.
 *
 * Calls nest on the host's stack, but a host frame only predicts where the guest will return to. If the guest turns out to
 * be elsewhere, the function returns to its caller, and so on, down to the dispatcher if necessary. */
#ifndef RUNTIME_TRANSLATED_CODE_H
#define RUNTIME_TRANSLATED_CODE_H

#include "runtime/include/gte.h"
#include "runtime/include/guest_runtime.h"

#ifdef __cplusplus
extern "C" {
#endif

#define RARELY(condition) __builtin_expect((condition) != 0, 0)

/* Functions that are rarely called preserve all registers, so that the calling code doesn't have to save any. Translated
 * code must therefore be built by the same compiler as the runtime, and without vector registers, which aren't preserved. */
#if defined(__x86_64__) && defined(__GNUC__) && !defined(__clang__)
#define KEEPS_REGISTERS __attribute__((no_caller_saved_registers))
#else
#define KEEPS_REGISTERS
#endif

/* --- Going from function to function --- */

typedef struct PsxFlow {
    /* Cycles that may pass before the next block end has something to do. 64 bits wide, so that it
     * gets a register of its own. */
    i64 left;
    /* The guest's next address. The upper half holds the load shadow in which the guest continues. */
    u64 next;
} PsxFlow;

typedef PsxFlow (*PsxCode)(CPUState* ctx, i32 left, u64 next);

/* A flag in the guest's next address. It is set if translated code can't continue, for example because guest code may have
 * changed. Every translated function then has to return. */
enum { MUST_RETURN = 1 };

/* The translated code that may run now, for each word of RAM and of the ROM. A function that is called with an address in
 * another segment than its own returns without doing anything. */
extern PsxCode g_psx_ram_code[0x800000 / 4];
extern PsxCode g_psx_rom_code[0x80000 / 4];

static inline PsxCode psx_code_at(u32 address) {
    return address & NOT_MAIN_RAM ? g_psx_rom_code[(address & 0x7FFFF) >> 2] : g_psx_ram_code[(address & 0x7FFFFF) >> 2];
}

extern char* g_psx_stack_floor; /* calls may nest on the host's stack down to this address */

static inline int psx_stack_is_full(void) {
#if defined(__x86_64__)
    char* top;
    __asm__("mov %%rsp, %0" : "=r"(top));
#else
    char* top = (char*)__builtin_frame_address(0);
#endif
    return top < g_psx_stack_floor;
}

/* Runs the guest function at `next`, unless it isn't translated or the stack is nearly full. If the next address in the result
 * is the return address, the function has returned. */
static inline __attribute__((always_inline)) PsxFlow psx_call(CPUState* ctx, i32 left, u64 next) {
    PsxCode code = psx_code_at((u32)next);
    PsxFlow nowhere = {left, next};
    if (RARELY(!code || psx_stack_is_full())) return nowhere;
    return code(ctx, left, next);
}

/* --- Time --- */

extern u64 g_psx_until; /* the cycle at which `left` will be 0 */

/* If fewer cycles than this are left, the interpreter takes over until devices and interrupts have had their turn. */
enum { SHORTEST_STRETCH = 128 };

/* The shadow of a load, as translated functions pass it on: the instructions after a load run free while the load is under
 * way. The cycles that the shadow saves in a block are credited when the block is entered (SHADOW_EARLY), so that the block
 * itself always costs the same. */
enum {
    SHADOW_SLOTS = 0xFF,      /* number of free instructions from here on, or from where the block was entered */
    SHADOW_REG = 8,           /* first bit of the register's number, which is stored doubled */
    SHADOW_EARLY = 16,        /* first bit of the number of credited cycles */
    SHADOW_PENDING = 1 << 24, /* set if the last instruction was the load itself */
    /* Set if the load was right before the block. The block's first instruction isn't free then. */
    SHADOW_LATE = 1 << 25,
    /* Set together with one of the two flags above if that instruction is free after all, thanks to an earlier load. */
    SHADOW_FREE = 1 << 26,
    SHADOW_ODD = SHADOW_PENDING | SHADOW_LATE
};

/* Returns how many of the credited cycles haven't been saved yet, `since` instructions into the block. */
static inline u32 psx_early(u32 shadow, u32 since) {
    if (!shadow) return 0;
    u32 count = shadow >> SHADOW_EARLY & 0xFF, late = (shadow & (SHADOW_LATE | SHADOW_FREE)) == SHADOW_LATE;
    u32 run = since > late ? since - late : 0;
    return run < count ? count - run : 0;
}

/* Returns whether the instruction cache holds this instruction. `pc` is a constant and usually the start of a cache line, so
 * this compiles to a single comparison. */
static inline int psx_is_fetched(u32 pc) { return pc - *psx_icache_line(g_psx_icache_tv, pc) <= (pc & 12); }
/* Fills a line of the instruction cache from this word on, and returns the number of cycles that this takes. Within a
 * block, the fetch also ends the shadow in which the block was entered: the caller has to charge credited cycles that
 * haven't been saved yet (psx_early). */
static inline u32 psx_fetch_line(u32 pc) { return psx_fill_line(psx_icache_line(g_psx_icache_tv, pc), pc); }

/* A flag in a count of instructions. It is set if the first load among them is from the scratchpad. */
enum { SCRATCHPAD_FIRST = 1 << 16 };

/* Enters a block of `count` instructions in the shadow of a load: fetches the first instruction, and credits the cycles that
 * the shadow saves in the block. Returns the new `left`, with the new shadow in the upper half. */
KEEPS_REGISTERS u64 psx_arrive(i32 left, u32 shadow, u32 pc, u32 count);
/* Returns what remains of a shadow after the block. */
KEEPS_REGISTERS u32 psx_shadow_after(u32 shadow, u32 pc, u32 count);

enum { QUICK_SLOTS = 4 };
/* Fast versions of the two functions above, for shadows with at most QUICK_SLOTS slots. `free` has two bits for each
 * register: the number of instructions that run free at the start of the block after a load into that register, minus 1.
 * `touched` has a bit for each register that the block names. */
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

/* A place where a translated function may have to step aside, with everything that is known about it at translation time.
 * The first place in a function's list is the function's own address. */
typedef struct PsxPlace {
    u32 pc;
    u16 cycles; /* since `left` was last updated */
    /* Instructions since the block was entered, or SINCE_LOAD if no earlier shadow reaches this place. */
    u8 since;
    /* The shadow of the block's own load. Bits of `flags`: 1 if it is pending, 2 if it is free (load_shadow.h). */
    u8 reg, slots, flags;
    /* Number of cycles that were paid in advance if a fetch has ended that shadow. psx_step_aside gets
     * SHADOW_ENDED as `shadow` in this case. */
    u8 paid_early;
} PsxPlace;
enum { SINCE_LOAD = 0xFF, SHADOW_ENDED = 1 };

/* Runs the interpreter from places[at] until it reaches an address that the dispatcher knows. The caller must have written
 * all registers back to ctx. */
PsxFlow psx_step_aside(CPUState* ctx, i32 left, u32 shadow, const PsxPlace* places, u32 at);

/* A block at which a function can be entered, other than by a call. */
typedef struct PsxEntry {
    u32 pc, count; /* address and number of instructions */
} PsxEntry;
enum { NO_ENTRY = ~0u };

/* Finds the entry for the guest's next address and enters its block (psx_arrive). */
PsxFlow psx_enter(i32 left, u64 next, const PsxEntry* entries, u32 count, u32* entry);

/* A function that only loads constants and jumps on. */
enum { PSX_STUB_COUNT = 4, PSX_STUB_REGISTERS = 3 };
typedef struct PsxStub {
    PsxPlace start;
    u32 target;
    u64 free; /* see psx_arrive_fast */
    u32 touched, count;
    u8 registers[PSX_STUB_REGISTERS];
    u32 values[PSX_STUB_REGISTERS];
} PsxStub;
PsxFlow psx_run_stub(CPUState* ctx, i32 left, u64 next, const PsxStub* stub);

/* --- Memory --- */

/* Address bits that are clear in all addresses of main RAM, whatever their segment. */
enum { OUTSIDE_RAM_BITS = 0x5F800000 };

typedef u32 __attribute__((may_alias)) PsxWord;
typedef u16 __attribute__((may_alias)) PsxHalf;

#define RAM_WORD(address) (*(PsxWord*)(g_psx_ram + ((address)&g_psx_ram_mask)))
#define RAM_HALF(address) (*(PsxHalf*)(g_psx_ram + ((address)&g_psx_ram_mask)))
#define RAM_BYTE(address) (g_psx_ram[(address)&g_psx_ram_mask])

#define AT_WORD(from, offset) (*(PsxWord*)((from) + (offset)))
#define AT_HALF(from, offset) (*(PsxHalf*)((from) + (offset)))
#define AT_BYTE(from, offset) ((from)[offset])

/* Returns whether any of the bytes between two addresses may be outside RAM, or in another mirror of it. The addresses must
 * be less than 2 MiB apart. */
static inline int psx_may_leave_ram(u32 first, u32 last, u32 align) {
    return (((first | last) & (OUTSIDE_RAM_BITS | align)) | ((first ^ last) & 0xFFE00000u)) != 0;
}

#define IS_SCRATCHPAD(address, align) (((address) & (0x5FFFFC00u | (align))) == 0x1F800000u)
#define SCRATCHPAD_WORD(address) (*(PsxWord*)(g_psx_scratchpad + ((address)&0x3FF)))
#define SCRATCHPAD_HALF(address) (*(PsxHalf*)(g_psx_scratchpad + ((address)&0x3FF)))
#define SCRATCHPAD_BYTE(address) (g_psx_scratchpad[(address)&0x3FF])

/* Stores into a watched block of RAM, or outside RAM. Returns 0 without storing anything if the interpreter has to do it,
 * because the store would change code, is traced, or goes neither to RAM nor to the scratchpad. */
KEEPS_REGISTERS int psx_store_slow(u32 address, u32 value, u32 size, u32 pc);

#define IS_WATCHED(address) g_psx_block_watch[((address)&g_psx_ram_mask) >> WATCH_SHIFT]

/* --- Multiplier and divider --- */

/* Set and return the time at which the multiplier's or divider's result is ready, as the value that `left` will have then. */
static inline void psx_result_due(CPUState* ctx, i32 ready) { ctx->muldiv_ready_cycle = g_psx_until - (u64)ready; }
static inline i32 psx_result_ready(const CPUState* ctx) {
    i64 ready = (i64)(g_psx_until - ctx->muldiv_ready_cycle);
    return ready > 1 << 30 ? 1 << 30 : (i32)ready;
}
/* Returns how many cycles to wait for a result that will be ready in `cycles`. The last of them passes while the
 * result moves to its register. */
static inline u32 psx_result_wait(i32 cycles) { return cycles > 1 ? (u32)cycles : 0; }
/* Returns what is left of a shadow after waiting: each cycle uses up a free instruction. */
static inline u32 psx_wait_in_shadow(u32 shadow, u32 wait) {
    u32 slots = shadow & SHADOW_SLOTS;
    return wait < slots ? shadow - wait : 0;
}

/* --- Geometry engine --- */

/* Returns whether the geometry engine is switched on. While it is off, its instructions raise a fault
 * if the program handles faults. */
static inline int psx_has_gte(const CPUState* ctx) { return ctx->cop0[COP0_SR] >> 30 & 1; }

/* Returns the number of cycles until the last command is done. */
static inline u32 psx_gte_busy(const CPUState* ctx, i32 left) {
    i64 busy = (i64)(ctx->gte_ready_cycle - g_psx_until) + left;
    return busy > 0 ? (u32)busy : 0;
}

/* Runs a command. Returns the number of cycles for which it had to wait for the previous one. */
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
