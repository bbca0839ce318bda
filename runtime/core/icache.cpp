#include "runtime/core/icache.h"

#include "platform/environment.h"

#include <algorithm>

u32 g_psx_icache_tv[1024];
static bool s_enabled;

enum : u32 {
    LINE = 16,   // bytes
    INVALID = 2, // added to a word's address; instructions lie on multiples of 4
    UNCACHED = 0xA0000000,
    UNCACHED_FETCH = 4
};

void psx_icache_reset() {
    s_enabled = env_on("PSX_ICACHE", true);
    std::fill_n(g_psx_icache_tv, 1024, INVALID);
}

bool psx_icache_is_modelled() { return s_enabled; }

// Sets a line's four words; bit n of `valid` is word n.
static void set_line(u32 address, u32 valid) {
    u32 line = address & ~(LINE - 1);
    u32* words = &g_psx_icache_tv[line >> 2 & 0x3FF];
    for (u32 i = 0; i < 4; i++) {
        words[i] = line + 4 * i;
        if (!(valid >> i & 1)) words[i] |= INVALID;
    }
}

u32 psx_icache_fill(u32 pc) {
    if (!s_enabled) return 0;
    if (pc >= UNCACHED) return UNCACHED_FETCH;
    // a line is filled from the missed word to its end
    u32 word = pc >> 2 & 3;
    set_line(pc, 0xF << word);
    return 7 - word;
}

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
    // A line is valid from some word to its end, as fetching fills it: who runs code looks no further than where it comes in.
    u32 valid = cache_control & TAG_TEST ? value << 8 * (address & 3) & 0xF : 0;
    if (valid & ~valid >> 1 & 7) valid = 0;
    set_line(address, valid);
}
