#include "runtime/core/icache.h"

#include "platform/environment.h"
#include "runtime/include/translated_code.h"

#include <algorithm>
#include <bit>

u32 g_psx_icache_tv[1024];
static bool s_enabled;

enum : u32 {
    INVALID = 2, // added to a word's address; instructions lie on multiples of 4
    UNCACHED = 0xA0000000,
    UNCACHED_FETCH = 4
};

// A line's words are valid from some word to its end.
static void set_line(u32 address, u32 first_valid);

void psx_icache_reset() {
    s_enabled = env_on("PSX_ICACHE", true);
    std::fill_n(g_psx_icache_tv, 1024, INVALID);
}

bool psx_icache_is_modelled() { return s_enabled; }

void psx_icache_fetch_miss(CPUState* ctx, u32 pc) {
    u32 wait = psx_icache_fill(pc);
    if (!wait) return;
    // it outlasts any load
    ctx->load_ready[ctx->load_cur] = 0;
    ctx->load_cur = 0;
    psx_cyc_charge(wait);
}

void psx_icache_isc_store(u32 cache_control, u32 address, u32 value) {
    enum : u32 { CACHE_ENABLE = 1 << 11, TAG_TEST = 1 << 2 };
    if (!s_enabled || !(cache_control & CACHE_ENABLE) || !(cache_control & 7)) return;
    // As fetching fills it: who runs code looks no further than where it comes in.
    const u32 valid = cache_control & TAG_TEST ? value << 8 * (address & 3) & 0xF : 0;
    const u32 first = (u32)std::countr_zero(valid | 1 << 4);
    set_line(address, valid == (0xF << first & 0xF) ? first : 4);
}

// What follows keeps registers, or is a part of that.
#if defined(__x86_64__) && defined(__GNUC__) && !defined(__clang__)
#pragma GCC target("general-regs-only")
#endif

static void set_line(u32 address, u32 first_valid) {
    const u32 line = address & ~15u;
    u32* words = &g_psx_icache_tv[line >> 2 & 0x3FF];
    for (u32 i = 0; i < 4; i++) words[i] = line + 4 * i + (i < first_valid) * INVALID;
}

KEEPS_REGISTERS u32 psx_fetch_line(u32 pc) {
    const u32 word = pc >> 2 & 3;
    set_line(pc, word);
    return 7 - word;
}

u32 psx_icache_fill(u32 pc) {
    if (!s_enabled) return 0;
    return pc >= UNCACHED ? (u32)UNCACHED_FETCH : psx_fetch_line(pc);
}
