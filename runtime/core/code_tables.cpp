#include "runtime/core/code_tables.h"

#include "common/crc32.h"
#include "common/sha256.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/events.h"
#include "runtime/core/misses.h"
#include "runtime/diagnostics/dispatch_trace.h"
#include "runtime/include/guest_runtime.h"
#include "runtime/interpreter/interpreter.h"
#include "runtime/memory/code_tracking.h"
#include "runtime/memory/memory.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

u64 g_dispatch_static_hits;
u32 g_debug_current_func_addr;
u32 g_psx_last_fn_entry;

namespace {

const PsxCodeTables s_no_tables = {};
const PsxCodeTables* s_tables = &s_no_tables;

// Where the BIOS image keeps what it copies to RAM. ROM addresses are physical.
enum : u32 {
    KERNEL_RAM = 0x500,
    KERNEL_RAM_END = 0x4BA0,
    KERNEL_ROM = 0x1FC1E4D4,
    SHELL_RAM = 0x30000,
    SHELL_RAM_END = 0x43D44,
    SHELL_ROM = 0x1FC0A500,
    ROM = 0x1FC00000,
    ROM_END = 0x1FC80000,
    USER_RAM = 0x10000
};

// --- The BIOS ----------------------------------------------------------------------------------------------

// One number for each word of kernel RAM and ROM: 0, or row + 1.
enum : u32 { KERNEL_WORDS = USER_RAM / 4, ROM_WORDS = (ROM_END - ROM) / 4 };
u16* s_bios_index;

u16* bios_index_slot(u32 key) {
    if (key < USER_RAM) return s_bios_index + key / 4;
    return key >= ROM && key < ROM_END ? s_bios_index + KERNEL_WORDS + (key - ROM) / 4 : nullptr;
}

void index_bios_rows() {
    free(s_bios_index);
    s_bios_index = nullptr;
    if (!s_tables->bios_row_count) return;
    s_bios_index = (u16*)calloc(KERNEL_WORDS + ROM_WORDS, sizeof(u16));
    for (u32 i = 0; s_bios_index && i < s_tables->bios_row_count && i < 0xFFFF; i++)
        if (u16* slot = bios_index_slot(s_tables->bios_rows[i].key)) *slot = (u16)(i + 1);
}

// Code copied to RAM has one row, whichever copy is run.
u32 bios_key(u32 address) {
    u32 p = address & 0x1FFFFFFF;
    if (!(address & NOT_MAIN_RAM)) {
        p &= g_psx_ram_mask;
        return p >= SHELL_RAM && p < SHELL_RAM_END ? p - SHELL_RAM + SHELL_ROM : p;
    }
    return p >= KERNEL_ROM && p < KERNEL_ROM + (KERNEL_RAM_END - KERNEL_RAM) ? p - KERNEL_ROM + KERNEL_RAM
                                                                             : p;
}

const PsxDispatchEntry* bios_row(u32 key) {
    if (!s_bios_index || (key & 3)) return nullptr;
    const u16* slot = bios_index_slot(key);
    return slot && *slot ? &s_tables->bios_rows[*slot - 1] : nullptr;
}

bool is_kernel(u32 key) { return key >= KERNEL_RAM && key < KERNEL_RAM_END; }

// The shell's rows hold while RAM still has the shell: any program may have been loaded over it.
bool shell_is_in_ram() {
    static u32 stamp;
    static bool known, same;
    u32 size = SHELL_RAM_END - SHELL_RAM;
    overlay_watch_set_range(SHELL_RAM, size);
    u32 now = overlay_watch_pagegen_sum(SHELL_RAM, size);
    if (!known || now != stamp)
        same = memcmp(memory_get_ram_ptr() + SHELL_RAM, memory_get_bios_ptr() + (SHELL_ROM - ROM), size) == 0;
    known = true;
    stamp = now;
    return same;
}

bool bios_code_is_unchanged(u32 address, u32 key) {
    if (memory_get_bios_checksum() != psx_bios_image.image_wordsum) return false;
    if (is_kernel(key)) return psx_kernel_bless_dispatchable(key);
    return (address & NOT_MAIN_RAM) || (!fntrace_is_game_started() && shell_is_in_ram());
}

// Reports code that runs under another segment than the one it was made for.
void note_segment(const CPUState* ctx, u32 address, u32 key) {
    u32 expected = is_kernel(key)                          ? key
                   : key >= SHELL_ROM && key <= 0x1FC1E243 ? key - SHELL_ROM + 0x80000000 + SHELL_RAM
                   : key >= ROM && key < ROM_END           ? key | 0xA0000000
                                                           : address;
    if ((address ^ expected) > 0x1FFFFFFF)
        psx_segment_miss_record_kind(address, key, ctx->gpr[31], ctx->gpr[29], (u32)interrupts_vblank_count(),
                                     MISS_BIOS);
}

bool run_bios(CPUState* ctx, u32 pc) {
    u32 key = bios_key(pc);
    const PsxDispatchEntry* row = bios_row(key);
    if (!row || !bios_code_is_unchanged(pc, key)) return false;
    g_debug_current_func_addr = key;
    note_segment(ctx, pc, key);
    g_dispatch_static_hits++;
    row->function(ctx);
    return true;
}

// --- The program -------------------------------------------------------------------------------------------

bool s_program_is_ours; // the loaded text is the one that the game rows were made from

const PsxGameDispatchEntry* game_row(u32 address) {
    u32 offset = (address & 0x1FFFFFFF) - s_tables->text_lo;
    if ((address & 3) || offset / 4 >= s_tables->game_index_count || !s_tables->game_index[offset / 4])
        return nullptr;
    const PsxGameDispatchEntry* row = &s_tables->game_rows[s_tables->game_index[offset / 4] - 1];
    return row->address == address ? row : nullptr;
}

bool game_code_is_unchanged(const PsxGameDispatchEntry* row) {
    return row->range_count &&
           dirty_ram_text_native_ok_ranges(s_tables->game_ranges + row->first_range, row->range_count);
}

bool run_game(CPUState* ctx, u32 pc) {
    const PsxGameDispatchEntry* row = s_program_is_ours ? game_row(pc) : nullptr;
    if (!row || !game_code_is_unchanged(row)) return false;
    ctx->pc = row->resume_pc;
    row->function(ctx);
    return true;
}

bool has_expected_text(u32 load_address, const u8* bytes, u32 size) {
    u32 lo = load_address & 0x1FFFFFFF, text_lo = s_tables->text_lo, text_hi = s_tables->text_hi;
    if (!s_tables->text_sha256 || text_lo < lo || text_lo >= text_hi || text_hi - lo > size) return false;
    u8 digest[32];
    char hex[65];
    psx_sha256_compute(bytes + (text_lo - lo), text_hi - text_lo, digest);
    for (u32 i = 0; i < 32; i++) snprintf(hex + 2 * i, 3, "%02x", digest[i]);
    return strcmp(hex, s_tables->text_sha256) == 0;
}

// --- Its overlays ------------------------------------------------------------------------------------------

struct Match {
    u32 stamp; // of the pages when they were last compared
    bool known, same;
};
Match* s_matches; // for each variant
u16* s_last_hits; // for each entry the variant that matched last
OverlayStats s_overlay_stats;

const PsxOverlayEntry* overlay_entry(u32 address) {
    if (!s_tables->overlay_entry_count || (address & 0xE0000000) != 0x80000000) return nullptr;
    u32 mask = (1u << s_tables->overlay_hash_bits) - 1, hash = (address >> 2) * 0x9E3779B1u;
    hash ^= hash >> 15;
    for (u32 slot = hash & mask; s_tables->overlay_hash_address[slot]; slot = (slot + 1) & mask)
        if (s_tables->overlay_hash_address[slot] == address)
            return &s_tables->overlay_entries[s_tables->overlay_hash_index[slot]];
    return nullptr;
}

bool variant_is_loaded(u32 index) {
    const PsxOverlayVariant& variant = s_tables->overlay_variants[index];
    Match& match = s_matches[index];
    s_overlay_stats.checks++;
    u32 stamp = 0, crc = 0xFFFFFFFF;
    for (u32 i = 0; i < variant.range_count; i++) {
        const PsxCodeRange& range = variant.ranges[i];
        if (range.start >= g_psx_ram_size || range.length > g_psx_ram_size - range.start) return false;
        overlay_watch_set_range(range.start, range.length);
        stamp += overlay_watch_pagegen_sum(range.start, range.length);
    }
    if (!match.known || match.stamp != stamp) {
        for (u32 i = 0; i < variant.range_count; i++)
            crc = crc32_update(crc, memory_get_ram_ptr() + variant.ranges[i].start, variant.ranges[i].length);
        match = {stamp, true, ~crc == variant.code_hash};
    }
    if (!match.same) s_overlay_stats.variant_misses++;
    return match.same;
}

const PsxOverlayVariant* find_variant(u32 address) {
    const PsxOverlayEntry* entry = overlay_entry(address);
    if (!entry || !s_matches || !s_last_hits) {
        s_overlay_stats.address_misses++;
        return nullptr;
    }
    u16& last = s_last_hits[entry - s_tables->overlay_entries];
    for (u32 i = 0; i < entry->variant_count; i++) {
        u32 n = (last + i) % entry->variant_count;
        if (!variant_is_loaded(entry->first_variant + n)) continue;
        last = (u16)n;
        return &s_tables->overlay_variants[entry->first_variant + n];
    }
    return nullptr;
}

bool run_overlay(CPUState* ctx, u32 pc) {
    if (!s_tables->overlay_entry_count) return false;
    const PsxOverlayVariant* variant = find_variant(pc);
    if (!variant) return false;
    s_overlay_stats.hits++;
    variant->function(ctx);
    return true;
}

void prepare_overlays() {
    free(s_matches);
    free(s_last_hits);
    u32 variants = 0;
    for (u32 i = 0; i < s_tables->overlay_entry_count; i++)
        variants = std::max(variants, s_tables->overlay_entries[i].first_variant +
                                          s_tables->overlay_entries[i].variant_count);
    s_matches = variants ? (Match*)calloc(variants, sizeof(Match)) : nullptr;
    s_last_hits = variants ? (u16*)calloc(s_tables->overlay_entry_count, sizeof(u16)) : nullptr;
}

// A BIOS that runs interpreted from whatever image is loaded.
const PsxBiosImage s_plain_image = {
    KERNEL_RAM, KERNEL_RAM_END, KERNEL_ROM - ROM, SHELL_RAM, 0, BIOS_ROM_BYTES, 0, 0, "", "OPENBIOS", 1};
const PsxBiosBackend s_plain_bios = {
    &s_plain_image, OpenBIOS_psx_dispatch, OpenBIOS_psx_dispatch_call, nullptr, 0, nullptr, 0};

} // namespace

bool has_translated_code(u32 address) {
    if (bios_row(bios_key(address))) return true;
    return (s_program_is_ours && game_row(address)) || overlay_entry(address);
}

bool run_translated(CPUState* ctx, u32 pc) {
    if (s_tables == &s_no_tables) return false;
    bool user_ram = !(pc & NOT_MAIN_RAM) && (pc & g_psx_ram_mask) >= USER_RAM;
    return (user_ram && (run_game(ctx, pc) || run_overlay(ctx, pc))) || run_bios(ctx, pc);
}

const OverlayStats& psx_overlay_static_stats() { return s_overlay_stats; }

void psx_use_code_tables(const PsxCodeTables* tables) {
    s_tables = tables ? tables : &s_no_tables;
    s_program_is_ours = false;
    index_bios_rows();
    prepare_overlays();
    interpreter_forget_decoded_code();
}

const PsxBiosBackend* psx_builtin_bios() { return s_tables->bios ? s_tables->bios : &s_plain_bios; }

void psx_program_loaded(u32 load_address, const u8* bytes, u32 size) {
    dirty_ram_register_text_image(load_address, bytes, size);
    s_program_is_ours = has_expected_text(load_address, bytes, size);
    g_text_image_lo = s_program_is_ours ? s_tables->text_lo : USER_RAM;
    g_overlay_region_floor = s_program_is_ours ? s_tables->text_hi : USER_RAM;
    if (s_program_is_ours) dirty_ram_watch_text_ranges(s_tables->game_ranges, s_tables->game_range_count);
    interpreter_forget_decoded_code();
}

int psx_game_address_in_text(u32 address) {
    u32 p = address & 0x1FFFFFFF;
    return s_program_is_ours && p >= s_tables->text_lo && p < s_tables->text_hi;
}
int psx_game_is_function_entry(u32 address) { return s_program_is_ours && game_row(address); }
int psx_game_text_native_ok(u32 address) {
    const PsxGameDispatchEntry* row = s_program_is_ours ? game_row(address) : nullptr;
    return row && game_code_is_unchanged(row);
}
