/* Guest memory for translated code and the interpreter. RAM is accessed inline, everything else through the bus. Valid C. */
#ifndef RUNTIME_GUEST_MEMORY_H
#define RUNTIME_GUEST_MEMORY_H

#include "runtime/include/cpu_state.h"

#include <string.h>

#ifdef __cplusplus
extern "C" {
#endif

extern u8* g_psx_ram; /* main RAM, always 8 MiB of host memory */
extern u8 g_psx_scratchpad[1024];
extern u32 g_psx_ram_mask; /* 0x1FFFFF, or 0x7FFFFF with 8 MiB of guest RAM */

/* The reasons why memory accesses have to be slow. Anything that must see every access (a recorder, a replay, a render pass,
 * the idle detector) sets its bit. While any bit is set, no access takes the inline path. */
enum {
    SLOW_LOCKSTEP = 1,
    SLOW_DATA_SHARDS = 2,
    SLOW_RENDER_PASS = 4,
    SLOW_STORE_CALLBACK = 8,
    SLOW_IDLE_DETECTOR = 16,
    SLOW_WATCH = 32,
    SLOW_LOAD_TIMING = 64, /* the inline path would charge loads wrongly */
    SLOW_INSTRUCTION_TRACE = 128
};
extern u32 g_psx_slow_access;

/* There is one byte for each 256-byte block of RAM. A store into a block with any bit set goes through the bus, which does what
 * the bit asks for. Blocks are this small because programs keep data right beside their code. */
enum { WATCH_SHIFT = 8, WATCH_BLOCKS = 0x800000 >> WATCH_SHIFT };
enum {
    WATCH_KERNEL = 1,   /* kernel code that was compared with the ROM */
    WATCH_DECODED = 2,  /* the interpreter holds decoded instructions of this block */
    WATCH_CODE = 4,     /* other code that was compared with what was translated */
    WATCH_LOCKSTEP = 8, /* set for all blocks while the lockstep checker runs */
    WATCH_TRACED = 16,  /* stores into this block are traced */
    WATCH_GUARDED = 32  /* some stores into this block are dropped */
};
extern u8 g_psx_block_watch[WATCH_BLOCKS];

/* Address of the latest store instruction whose store went through the bus. */
extern u32 g_debug_last_store_pc;

enum { SR_ISOLATE_CACHE = 0x10000 };
enum { NOT_MAIN_RAM = 0x1F800000 }; /* an address with none of these bits is main RAM, in every segment */

/* Returns whether a store can go straight to RAM. */
static inline int psx_store_is_plain(const CPUState* ctx, u32 address) {
    return !(address & NOT_MAIN_RAM) && !(ctx->cop0[COP0_SR] & SR_ISOLATE_CACHE) && !g_psx_slow_access &&
           address < 0xC0000000u && !g_psx_block_watch[(address & g_psx_ram_mask) >> WATCH_SHIFT];
}

static inline void psx_store_word(CPUState* ctx, u32 address, u32 value, u32 pc) {
    if (__builtin_expect(psx_store_is_plain(ctx, address), 1)) {
        memcpy(g_psx_ram + (address & g_psx_ram_mask), &value, 4);
        return;
    }
    g_debug_last_store_pc = pc;
    ctx->write_word(address, value);
}

static inline void psx_store_half(CPUState* ctx, u32 address, u32 value, u32 pc) {
    if (__builtin_expect(psx_store_is_plain(ctx, address), 1)) {
        u16 half = (u16)value;
        memcpy(g_psx_ram + (address & g_psx_ram_mask), &half, 2);
        return;
    }
    g_debug_last_store_pc = pc;
    ctx->write_half(address, value);
}

static inline void psx_store_byte(CPUState* ctx, u32 address, u32 value, u32 pc) {
    if (__builtin_expect(psx_store_is_plain(ctx, address), 1)) {
        g_psx_ram[address & g_psx_ram_mask] = (u8)value;
        return;
    }
    g_debug_last_store_pc = pc;
    ctx->write_byte(address, value);
}

/* The bus itself. The access fields of a CPUState normally point to these six functions. */
u32 psx_read_word(u32 address);
u32 psx_read_half(u32 address);
u32 psx_read_byte(u32 address);
void psx_write_word(u32 address, u32 value);
void psx_write_half(u32 address, u32 value);
void psx_write_byte(u32 address, u32 value);

#ifdef __cplusplus
}
#endif
#endif
