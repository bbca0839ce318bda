#include "runtime/memory/code_tracking.h"

#include "platform/environment.h"
#include "platform/memory.h"
#include "runtime/core/translated_code.h"
#include "runtime/diagnostics/access_trace.h"
#include "runtime/include/bios_backend.h"
#include "runtime/interpreter/interpreter.h"
#include "runtime/interpreter/lockstep.h"
#include "runtime/memory/memory_local.h"
#include "runtime/overlay/evidence.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

static u32 s_overlay_generation[WATCH_BLOCKS];
u32 g_text_image_lo = 0x10000;
u32 g_overlay_region_floor = 0x10000;

namespace {

enum : u32 { KERNEL_END = 0x10000, PAGES = RAM_BYTES_MAX >> 12 };

template <u32 COUNT> struct Bits {
    u32 words[COUNT / 32];
    bool test(u32 i) const { return words[i >> 5] >> (i & 31) & 1; }
    void set(u32 i) { words[i >> 5] |= 1u << (i & 31); }
    void set(u32 first, u32 end) {
        for (u32 next; first < end; first = next) {
            next = std::min(end, (first | 31) + 1);
            words[first >> 5] |= ~0u >> (32 - (next - first)) << (first & 31);
        }
    }
    void clear(u32 i) { words[i >> 5] &= ~(1u << (i & 31)); }
    void clear_all() { memset(words, 0, sizeof words); }
};

Bits<PAGES> s_dirty_pages;            // pages whose code must not run translated
Bits<RAM_BYTES_MAX / 4> s_code_words; // words from which a translated function was made
Bits<WATCH_BLOCKS> s_diverged;        // blocks that have differed from the original text

// The running program's text, as it was when the program was loaded.
u8* s_text;
u32 s_text_lo, s_text_hi;
u64 s_native_blocked, s_diverged_blocks, s_mismatches;
TextMismatch s_last_mismatch;

u32 fold(u32 address) {
    u32 p = physical_address(address);
    return (address & NOT_MAIN_RAM) ? p : p & g_psx_ram_mask;
}

u32 blocks_end(u32 hi) { return (hi + (1 << WATCH_SHIFT) - 1) >> WATCH_SHIFT; }

void watch_code(u32 lo, u32 hi, u8 watch) {
    s_code_words.set(lo / 4, (hi + 3) / 4);
    for (u32 block = lo >> WATCH_SHIFT; block < blocks_end(hi); block++) g_psx_block_watch[block] |= watch;
}

} // namespace

// --- Pages whose code must not run natively ---

void dirty_ram_reset_for_boot() {
    s_dirty_pages.clear_all();
    // All code in the kernel's RAM was written there by the guest, so these pages start out dirty.
    for (u32 page = 0; page < KERNEL_END >> 12; page++) s_dirty_pages.set(page);
    clear_pages(s_code_words.words);
    s_diverged.clear_all();
    s_diverged_blocks = 0;
    for (u8& watch : g_psx_block_watch) watch &= WATCH_TRACED;
    for (u32& generation : s_overlay_generation) generation++;
    translated_code_forbid_all();
    interpreter_forget_decoded_code();
}

bool code_must_be_interpreted(u32 address) {
    enum : u32 { SHELL = 0x30000, SHELL_END = 0x5B000 };
    static const bool all = env_on("PSX_FORCE_INTERP"), shell = env_on("PSX_SHELLWIN_INTERP");
    u32 p = fold(address);
    if (p >= g_psx_ram_size) return false;
    return (all && p >= KERNEL_END) || (shell && p >= SHELL && p < SHELL_END);
}

int dirty_ram_is_dirty(u32 address) {
    u32 p = fold(address);
    if (p >= g_psx_ram_size) return 0;
    if (p >= KERNEL_END && (p >= g_overlay_region_floor || p < g_text_image_lo)) return 1;
    return code_must_be_interpreted(address) || s_dirty_pages.test(p >> 12);
}

void dirty_ram_mark_executable_range(u32 address, u32 size) {
    u32 lo = fold(address);
    if (size == 0 || lo >= g_psx_ram_size) return;
    psx_kernel_bless_note_range(lo, size);
    u32 hi = std::min<u64>((u64)lo + size, g_psx_ram_size);
    for (u32 page = lo >> 12; page <= (hi - 1) >> 12; page++) s_dirty_pages.set(page);
}

void dirty_ram_clear_image_baseline() {
    if (g_overlay_region_floor <= KERNEL_END) return;
    u32 end = std::min(g_overlay_region_floor, g_psx_ram_size) >> 12;
    for (u32 page = std::max<u32>(g_text_image_lo, KERNEL_END) >> 12; page < end; page++) s_dirty_pages.clear(page);
}

// --- Text of the running program ---

void dirty_ram_register_text_image(u32 load_address, const u8* bytes, u32 size) {
    u32 lo = fold(load_address);
    if (!bytes || size == 0 || lo >= g_psx_ram_size) return;
    size = std::min(size, g_psx_ram_size - lo);
    u8* copy = (u8*)realloc(s_text, size);
    if (!copy) return;
    memcpy(copy, bytes, size);
    s_text = copy;
    s_text_lo = lo;
    s_text_hi = lo + size;
    s_diverged.clear_all();
    s_native_blocked = s_diverged_blocks = s_mismatches = 0;
    s_last_mismatch = {};
}

void dirty_ram_text_bless(u32 address, const u8* bytes, u32 size) {
    u32 p = fold(address);
    u32 lo = std::max(p, s_text_lo), hi = std::min<u64>((u64)p + size, s_text_hi);
    if (!s_text || lo >= hi) return;
    if (memcmp(s_text + (lo - s_text_lo), bytes + (lo - p), hi - lo) == 0) return;
    memcpy(s_text + (lo - s_text_lo), bytes + (lo - p), hi - lo);
    for (u32 block = lo >> WATCH_SHIFT; block < blocks_end(hi); block++) s_diverged.clear(block);
}

static bool same_as_text(u32 lo, u32 size) {
    const u8 *live = ram + lo, *image = s_text + (lo - s_text_lo);
    if (memcmp(live, image, size) == 0) return true;
    u32 at = 0;
    while (live[at] == image[at]) at++;
    s_mismatches++;
    s_last_mismatch = {lo, size, lo + at, live[at], image[at]};
    const u32 block = (lo + at) >> WATCH_SHIFT;
    s_diverged_blocks += !s_diverged.test(block);
    s_diverged.set(block);
    return false;
}

int dirty_ram_text_native_ok_ranges(const PsxCodeRange* ranges, u32 count) {
    if (!s_text) return 0;
    for (u32 i = 0; i < count && ranges[i].length; i++) {
        u32 lo = fold(ranges[i].start), size = ranges[i].length;
        bool inside = lo >= s_text_lo && lo < s_text_hi && size <= s_text_hi - lo;
        if (inside && same_as_text(lo, size)) continue;
        s_native_blocked++;
        return 0;
    }
    return 1;
}

void dirty_ram_text_exact_mismatch_stats(u64* count, TextMismatch* last) {
    *count = s_mismatches;
    *last = s_last_mismatch;
}
u64 dirty_ram_text_native_blocked() { return s_native_blocked; }
u64 dirty_ram_text_diverged_pages() { return s_diverged_blocks; }

bool dirty_ram_text_page_modified(u32 page) {
    const u32 lo = std::max(page << 12, s_text_lo), hi = std::min((page + 1) << 12, s_text_hi);
    return lo < hi && memcmp(g_psx_ram + lo, s_text + (lo - s_text_lo), hi - lo) != 0;
}
bool dirty_ram_text_page_diverged(u32 page) {
    bool diverged = false;
    for (u32 at = page << 12; at < (page + 1) << 12; at += 1 << WATCH_SHIFT) diverged |= s_diverged.test(at >> WATCH_SHIFT);
    return diverged;
}

// --- Kernel code copied from ROM to RAM ---

namespace {

enum Verdict : u8 { UNKNOWN, BLESSED, DIFFERENT };
enum : u32 { MAX_BODIES = 4096 };

struct {
    int enabled = -1; // -1 until this is decided at the first use, when the BIOS is known
    u32 lo, span, rom_offset;
    const u32 (*patches)[2];
    u32 patch_count;
    u8 verdicts[MAX_BODIES];
    KernelBlessStats stats;
} s_kernel;

void decide_kernel_window() {
    const PsxBiosImage& image = psx_bios_image;
    s_kernel.lo = image.kbless_ram_lo;
    s_kernel.span = image.kbless_ram_hi - image.kbless_ram_lo;
    s_kernel.rom_offset = image.kbless_rom_off;
    s_kernel.patches = psx_bios_kernel_patch_ranges;
    s_kernel.patch_count = env_on("PSX_KERNEL_PATCH_RANGES", true) ? psx_bios_kernel_patch_range_count : 0;
    s_kernel.enabled = env_on("PSX_KERNEL_BLESS", true) && psx_bios_kernel_body_count <= MAX_BODIES && s_kernel.span;
    if (s_kernel.enabled && (u64)s_kernel.rom_offset + s_kernel.span > BIOS_ROM_BYTES) {
        fprintf(stderr, "FATAL: psx_bios_image kbless window [0x%X,+0x%X) exceeds the %u-byte ROM\n", s_kernel.rom_offset,
                s_kernel.span, BIOS_ROM_BYTES);
        exit(1);
    }
}

// Returns whether a function's code is the same as in ROM, except for the words that the kernel rewrites at run time.
bool body_matches_rom(u32 lo, u32 hi) {
    auto same = [](u32 from, u32 to) {
        return from >= to || memcmp(ram + from, bios_rom + s_kernel.rom_offset + (from - s_kernel.lo), to - from) == 0;
    };
    if (lo < s_kernel.lo || hi > s_kernel.lo + s_kernel.span || lo > hi) return false;
    u32 at = lo;
    for (u32 i = 0; i < s_kernel.patch_count; i++) {
        u32 from = s_kernel.patches[i][0], to = s_kernel.patches[i][1];
        if (to <= at || from >= hi) continue;
        if (!same(at, from)) return false;
        s_kernel.stats.patch_skips++;
        at = std::min(to, hi);
    }
    return same(at, hi);
}

void forget_verdict(u32 body) {
    if (s_kernel.verdicts[body] == UNKNOWN) return;
    s_kernel.verdicts[body] = UNKNOWN;
    s_kernel.stats.invalidations++;
}

} // namespace

int psx_kernel_bless_dispatchable(u32 entry) {
    if (s_kernel.enabled < 0) decide_kernel_window();
    if (!s_kernel.enabled || entry - s_kernel.lo >= s_kernel.span) return 0;
    const PsxBiosKernelBody *first = psx_bios_kernel_bodies, *last = first + psx_bios_kernel_body_count;
    const PsxBiosKernelBody* body =
        std::lower_bound(first, last, entry, [](const PsxBiosKernelBody& b, u32 e) { return b.entry < e; });
    if (body == last || body->entry != entry) return 0;
    u8& verdict = s_kernel.verdicts[body - first];
    if (verdict == UNKNOWN) {
        s_kernel.stats.verifies++;
        verdict = body_matches_rom(body->body_lo, body->body_hi) ? BLESSED : DIFFERENT;
        if (verdict == DIFFERENT) s_kernel.stats.mismatches++;
        watch_code(body->body_lo, body->body_hi, WATCH_KERNEL);
    }
    if (verdict == DIFFERENT) return 0;
    s_kernel.stats.native_hits++;
    return 1;
}

static void kernel_code_was_written(u32 index) {
    for (u32 i = 0; i < psx_bios_kernel_body_count && i < MAX_BODIES; i++)
        if (index >= psx_bios_kernel_bodies[i].body_lo && index < psx_bios_kernel_bodies[i].body_hi) forget_verdict(i);
}

void psx_kernel_bless_note_range(u32 address, u32 size) {
    if (s_kernel.enabled <= 0 || address >= s_kernel.lo + s_kernel.span || address + size <= s_kernel.lo) return;
    for (u32 i = 0; i < psx_bios_kernel_body_count; i++) forget_verdict(i);
}

void psx_kernel_bless_reset_for_boot() { s_kernel = {}; }
void psx_kernel_bless_resync_after_restore() { memset(s_kernel.verdicts, UNKNOWN, sizeof s_kernel.verdicts); }

void psx_kernel_bless_stats(KernelBlessStats* out) {
    *out = s_kernel.stats;
    out->bodies = psx_bios_kernel_body_count;
    out->patch_ranges = s_kernel.patch_count;
    out->blessed = std::count(s_kernel.verdicts, s_kernel.verdicts + MAX_BODIES, BLESSED);
}

// --- Watched blocks of overlay code ---

template <typename F> static void for_each_block(u32 address, u32 size, F visit) {
    u32 lo = fold(address);
    if (size == 0 || lo >= g_psx_ram_size) return;
    u32 hi = std::min<u64>((u64)lo + size, g_psx_ram_size);
    for (u32 block = lo >> WATCH_SHIFT; block < blocks_end(hi); block++) visit(block);
}

u32 overlay_watch_pagegen_sum(u32 address, u32 size) {
    u32 sum = 0;
    for_each_block(address, size, [&](u32 block) { sum += s_overlay_generation[block]; });
    return sum;
}

// --- Stores ---

void code_tracking_note_store(u32 index, u32 size, u32 value) {
    u32 block = index >> WATCH_SHIFT;
    u8 watch = g_psx_block_watch[block];
    if (watch & WATCH_DECODED) {
        g_psx_block_watch[block] &= (u8)~WATCH_DECODED;
        interpreter_note_code_write(block);
    }
    if (watch & WATCH_CODE) s_overlay_generation[block]++;
    if (watch & WATCH_LOCKSTEP) lockstep_note_store(index, size, value);
    if (watch & WATCH_TRACED) store_trace_note(index, size, value);
    if (!s_code_words.test(index / 4)) return;
    if (memcmp(ram + index, &value, size) != 0) {
        translated_code_forbid_all();
        s_code_words.clear(index / 4); // the word is watched again once its translated code may run again
    }
    if (watch & WATCH_KERNEL) kernel_code_was_written(index);
}

void code_tracking_watch_code(u32 address, u32 size) {
    u32 lo = fold(address);
    if (size && lo < g_psx_ram_size) watch_code(lo, std::min<u64>((u64)lo + size, g_psx_ram_size), WATCH_CODE);
}
bool code_tracking_is_code(u32 index) { return s_code_words.test(index / 4); }

// --- Savestates ---

u32 dirty_ram_get_bitmap_word(u32 index) { return index < PAGES / 32 ? s_dirty_pages.words[index] : 0; }
u32 dirty_ram_get_bitmap_word_count() { return ((g_psx_ram_size >> 12) + 31) >> 5; }

void dirty_ram_set_bitmap_words(const u32* words, u32 count) {
    memcpy(s_dirty_pages.words, words, 4 * std::min(count, dirty_ram_get_bitmap_word_count()));
}

void overlay_watch_invalidate_after_ram_restore() {
    code_evidence_drop_all();
    for (u32& generation : s_overlay_generation) generation++;
    s_diverged.clear_all();
    s_diverged_blocks = 0;
    psx_kernel_bless_resync_after_restore();
    translated_code_forbid_all();
    interpreter_forget_decoded_code();
}
