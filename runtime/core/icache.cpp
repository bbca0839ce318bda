#include "runtime/core/icache.h"

#include "common/bytes.h"
#include "platform/environment.h"

#include <bit>

u32 g_psx_icache_tv[1024];
static bool s_enabled;

enum : u32 { LINE = 16, LINES = 256, UNCACHED = 0xA0000000, UNCACHED_FETCH = 4 };

void psx_icache_reset() {
    s_enabled = env_on("PSX_ICACHE", true);
    for (u32 address = 0; address < LINES * LINE; address += LINE) *psx_icache_line(g_psx_icache_tv, address) = address + LINE;
}

bool psx_icache_is_modeled() { return s_enabled; }

void psx_icache_fetch_miss(CPUState* ctx, u32 pc) {
    u32 wait = psx_icache_fill(pc);
    if (!wait) return;
    // The wait is longer than the shadow of any load, so no shadow is left after it.
    ctx->load_ready[ctx->load_cur] = 0;
    ctx->load_cur = 0;
    psx_cyc_charge(wait);
}

u32 psx_icache_fill(u32 pc) {
    if (!s_enabled) return 0;
    return pc >= UNCACHED ? (u32)UNCACHED_FETCH : psx_fill_line(psx_icache_line(g_psx_icache_tv, pc), pc);
}

void psx_icache_isc_store(u32 cache_control, u32 address, u32 value) {
    enum : u32 { CACHE_ENABLE = 1 << 11, TAG_TEST = 1 << 2 };
    if (!s_enabled || !(cache_control & CACHE_ENABLE) || !(cache_control & 7)) return;
    // Fetching fills a line from some word to its end, so only such combinations of valid words are modeled. With any other
    // combination, the line counts as empty.
    const u32 valid = cache_control & TAG_TEST ? value << 8 * (address & 3) & 0xF : 0;
    const u32 first = (u32)std::countr_zero(valid | 1 << 4);
    *psx_icache_line(g_psx_icache_tv, address) = address - address % LINE + 4 * (valid == (0xF << first & 0xF) ? first : 4);
}

// --- Savestates ---

enum : u32 { INVALID = 2 }; // added to the address of a word that isn't valid; the address itself is a multiple of 4

void psx_icache_snapshot_write(u8* out) {
    for (u32 place = 0; place < LINES * LINE; place += LINE) {
        const u32 from = *psx_icache_line(g_psx_icache_tv, place), first = (from - place) % (LINES * LINE);
        for (u32 at = 0; at < LINE; at += 4) store_le32(out + place + at, from - first + at + (at < first) * INVALID);
    }
}

void psx_icache_snapshot_read(const u8* data) {
    for (u32 place = 0; place < LINES * LINE; place += LINE) {
        const u32 word = load_le32(data + place), line = word - word % (LINES * LINE) + place;
        u32 first = LINE;
        while (first && load_le32(data + place + first - 4) == line + first - 4) first -= 4;
        *psx_icache_line(g_psx_icache_tv, place) = line + first;
    }
}
