// Finds the translated code for a guest address, if the guest's memory still contains the code that it was made from.
#include "runtime/core/code_tables.h"

#include "common/text.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/events.h"
#include "runtime/core/game_start.h"
#include "runtime/core/misses.h"
#include "runtime/core/translated_code.h"
#include "runtime/hooks/sites.h"
#include "runtime/include/load_shadow.h"
#include "runtime/interpreter/interpreter.h"
#include "runtime/interpreter/lockstep.h"
#include "runtime/memory/code_tracking.h"
#include "runtime/memory/memory.h"
#include "runtime/overlay/native_code.h"

#include <algorithm>
#include <bitset>
#include <cstdio>
#include <cstdlib>
#include <cstring>

u64 g_dispatch_static_hits;

namespace {

const PsxCodeTables s_no_tables = {};
const PsxCodeTables* s_tables = &s_no_tables;

// One bit for each word of RAM and ROM, set if a table has a row for it. All other addresses can be ruled out quickly.
enum : u32 { RAM_WORDS = RAM_BYTES_MAX / 4, ROM_WORDS = BIOS_ROM_BYTES / 4 };
std::bitset<RAM_WORDS + ROM_WORDS> s_has_row;
bool is_uncached_ram(u32 address) { return !is_cached(address) && !(address & NOT_MAIN_RAM); }
bool s_has_uncached_row; // set if a table has code for uncached RAM, which is rare
u32 word_of(u32 address) { return address & NOT_MAIN_RAM ? RAM_WORDS + (address >> 2) % ROM_WORDS : (address & 0x7FFFFF) / 4; }

enum : u32 { SHELL_RAM = 0x30000, USER_RAM = 0x10000 };

// Watches code that was compared with its translation, so that it is compared again after a store into it.
void watch_code(const PsxCodeRange* ranges, u32 count) {
    for (u32 i = 0; i < count; i++) code_tracking_watch_code(ranges[i].start, ranges[i].length);
}

// --- The BIOS ---

const PsxBiosTables* s_bios; // tables of the active BIOS; null if it has no translated code

// Returns the key for an address in the BIOS's rows. Code that the BIOS copies to RAM has a single row for both copies.
u32 bios_key(u32 address) {
    const PsxBiosImage& image = psx_bios_image;
    u32 p = physical_address(address);
    if (!(address & NOT_MAIN_RAM)) {
        p &= g_psx_ram_mask;
        return p - SHELL_RAM < s_bios->shell_size ? p - SHELL_RAM + BIOS_ROM + s_bios->shell_rom_off : p;
    }
    const u32 in_kernel = p - BIOS_ROM - image.kbless_rom_off;
    return in_kernel < image.kbless_ram_hi - image.kbless_ram_lo ? in_kernel + image.kbless_ram_lo : p;
}

const PsxDispatchEntry* bios_row(u32 key) {
    if (key >= USER_RAM && key < BIOS_ROM) return nullptr; // only programs have code in this range
    const PsxDispatchEntry *first = s_bios->rows, *last = first + s_bios->row_count;
    const PsxDispatchEntry* row =
        std::lower_bound(first, last, key, [](const PsxDispatchEntry& e, u32 k) { return e.key < k; });
    return row != last && row->key == key ? row : nullptr;
}

// Returns whether RAM still contains this part of the BIOS's shell. A program may have been loaded over it.
bool shell_is_in_ram(const PsxDispatchEntry& row) {
    const u32 start = physical_address(row.lo), size = row.hi - row.lo;
    if (memcmp(memory_get_ram_ptr() + start, memory_get_bios_ptr() + s_bios->shell_rom_off + (start - SHELL_RAM), size))
        return false;
    code_tracking_watch_code(start, size);
    return true;
}

bool bios_code_is_unchanged(const PsxDispatchEntry& row) {
    if (memory_get_bios_checksum() != psx_bios_image.image_wordsum) return false;
    if (row.address & NOT_MAIN_RAM) return true;
    if (row.key < psx_bios_image.kbless_ram_hi) return psx_kernel_bless_dispatchable(row.key);
    return !game_has_started() && shell_is_in_ram(row);
}

// Finds the BIOS's code. Never returns NOT_NOW, because that would be cached, and nothing would clear the cache when these
// conditions change.
FoundCode find_bios(u32 pc) {
    const PsxDispatchEntry* row = s_bios ? bios_row(bios_key(pc)) : nullptr;
    if (!row || row->address != pc) return {};
    if (code_is_watched(row->lo, row->hi - row->lo) || !bios_code_is_unchanged(*row)) return {};
    return {FoundCode::CAN_RUN, row->function};
}

// --- The program ---

const PsxProgramTables* s_program; // tables for the loaded program; null if there are none

const PsxGameDispatchEntry* game_row_in_any_segment(u32 address) {
    if (!s_program || (address & 3)) return nullptr;
    u32 offset = physical_address(address) - s_program->text_lo;
    if (offset >= s_program->text_hi - s_program->text_lo || !s_program->index[offset / 4]) return nullptr;
    return &s_program->rows[s_program->index[offset / 4] - 1];
}
const PsxGameDispatchEntry* game_row(u32 address) {
    const PsxGameDispatchEntry* row = game_row_in_any_segment(address);
    return row && row->address == address ? row : nullptr;
}

bool game_code_is_watched(const PsxGameDispatchEntry* row) {
    const PsxCodeRange* ranges = s_program->ranges + row->first_range;
    for (u32 i = 0; i < row->range_count; i++)
        if (code_is_watched(ranges[i].start, ranges[i].length)) return true;
    return false;
}

bool game_code_is_unchanged(const PsxGameDispatchEntry* row) {
    return row->range_count && !game_code_is_watched(row) &&
           dirty_ram_text_native_ok_ranges(s_program->ranges + row->first_range, row->range_count);
}

FoundCode find_game(u32 pc) {
    const PsxGameDispatchEntry* row = game_row(pc);
    if (!row) return {};
    watch_code(s_program->ranges + row->first_range, row->range_count);
    if (!game_code_is_unchanged(row)) return {FoundCode::NOT_NOW};
    return {FoundCode::CAN_RUN, row->function};
}

// Finds the program's code or, if other code was loaded over it, the translation of that code.
FoundCode find_in_user_ram(u32 pc) {
    const FoundCode game = find_game(pc);
    if (game.kind == FoundCode::CAN_RUN) return game;
    const FoundCode overlay = overlay_code_find(pc);
    return overlay.kind == FoundCode::NONE ? game : overlay;
}

// --- What can run at an address ---

// Records that the code at pc was translated for another segment, so that the interpreter has to run it each time.
void note_other_segment(const CPUState* ctx, u32 pc) {
    const auto note = [&](u32 home, SegmentMissKind kind) {
        psx_segment_miss_record_kind(pc, home, ctx->gpr[31], ctx->gpr[29], (u32)interrupts_vblank_count(), kind);
    };
    if (const PsxGameDispatchEntry* row = game_row_in_any_segment(pc)) {
        if (row->address != pc) note(row->address, MISS_GAME);
    } else if (const PsxDispatchEntry* row = s_bios ? bios_row(bios_key(pc)) : nullptr) {
        if (row->address != pc) note(row->key, MISS_BIOS);
    }
}

// Caches lookups while every call has to pass the dispatcher. Code can't be allowed then (translated_code_allow), because
// allowed functions call each other directly. An entry is valid until translated_code_epoch changes.
struct Found {
    u32 pc, epoch;
    PsxCode code;
};
Found s_found[4096];
Found& found_at(u32 pc) { return s_found[pc / 4 % std::size(s_found)]; }

// Does nothing. This function is stored in place of code that can't run now, so that the address is only looked up again after
// something has changed.
PsxFlow run_nothing(CPUState*, i32 left, u64 next) { return {left, next}; }

FoundCode found_before(u32 pc) {
    if (const PsxCode code = psx_code_at(pc)) return {code == run_nothing ? FoundCode::NOT_NOW : FoundCode::CAN_RUN, code};
    const Found& found = found_at(pc);
    if (found.pc != pc || found.epoch != translated_code_epoch()) return {};
    return {FoundCode::CAN_RUN, found.code};
}

void keep_found(u32 pc, FoundCode found) {
    if (found.kind == FoundCode::NONE) return;
    if (found.kind == FoundCode::NOT_NOW) return translated_code_allow(pc, run_nothing);
    if (lockstep_needs_every_entry(pc)) return; // the lockstep checker has to see the guest arrive there
    if (g_dispatch_sees_calls)
        found_at(pc) = {pc, translated_code_epoch(), found.function};
    else
        translated_code_allow(pc, found.function);
}

bool has_text(const PsxProgramTables* program, u32 load_address, const u8* bytes, u32 size) {
    u32 lo = physical_address(load_address), text_lo = program->text_lo, text_hi = program->text_hi;
    if (text_lo < lo || text_lo >= text_hi || text_hi - lo > size) return false;
    return sha256_text(std::span(bytes + (text_lo - lo), text_hi - text_lo)) == program->text_sha256;
}

// A BIOS that runs interpreted from whatever image is loaded.
const PsxBiosImage s_plain_image = {0x500, 0x4BA0, 0x1E4D4, SHELL_RAM, 0, BIOS_ROM_BYTES, 0, 0, "", "OPENBIOS", 1};
const PsxBiosBackend s_plain_bios = {&s_plain_image, OpenBIOS_psx_dispatch, OpenBIOS_psx_dispatch_call, nullptr, 0, nullptr, 0,
                                     nullptr};

} // namespace

bool code_is_watched(u32 start, u32 size) {
    return dispatch_watches_range(physical_address(start), size) || sites_in_range(start, size);
}

static bool row_may_run(u32 address) {
    FoundCode code = found_before(address);
    if (code.kind == FoundCode::NONE) {
        code = find_in_user_ram(0x80000000 | physical_address(address));
        keep_found(address, code);
    }
    return code.kind != FoundCode::NOT_NOW; // NONE means that the row belongs to the BIOS
}

bool has_translated_code(u32 address) { return s_has_row[word_of(address)] && row_may_run(address); }

static __attribute__((noinline)) bool row_takes_over(const CPUState* ctx, u32 pc) {
    if (!row_may_run(pc)) return overlay_code_refused(pc);
    if (!is_uncached_ram(pc) || s_has_uncached_row) return true;
    if (translated_code_can_run(ctx)) note_other_segment(ctx, pc);
    return false;
}
bool translated_code_takes_over(const CPUState* ctx, u32 pc) { return s_has_row[word_of(pc)] && row_takes_over(ctx, pc); }

static bool is_in_user_ram(u32 pc) { return !(pc & NOT_MAIN_RAM) && (pc & g_psx_ram_mask) >= USER_RAM; }

static FoundCode code_for(u32 pc) {
    FoundCode code = found_before(pc);
    if (code.kind != FoundCode::NONE) return code;
    if (is_in_user_ram(pc)) code = find_in_user_ram(pc);
    if (code.kind == FoundCode::NONE) code = find_bios(pc);
    keep_found(pc, code);
    return code;
}

bool run_translated(CPUState* ctx, u32 pc, u32 return_pc) {
    if (!s_has_row[word_of(pc)] || !translated_code_can_run(ctx)) return false;
    const FoundCode code = code_for(pc);
    if (code.kind == FoundCode::NOT_NOW) return overlay_code_refused(pc);
    const bool has_run = code.kind == FoundCode::CAN_RUN && translated_code_run(ctx, code.function, pc, return_pc);
    if (!has_run) note_other_segment(ctx, pc);
    g_dispatch_static_hits += has_run && !is_in_user_ram(pc);
    return has_run;
}

void code_tables_renew() {
    s_has_row.reset();
    s_has_uncached_row = false;
    s_bios = psx_bios_active ? psx_bios_active->tables : nullptr;
    auto note = [](u32 address) {
        if (code_must_be_interpreted(address)) return;
        s_has_row.set(word_of(address));
        s_has_uncached_row |= is_uncached_ram(address);
    };
    auto note_rows = [&](const auto* rows, u32 count) {
        for (u32 i = 0; i < count; i++) note(rows[i].address);
    };
    if (s_bios) note_rows(s_bios->rows, s_bios->row_count);
    if (s_program) note_rows(s_program->rows, s_program->row_count);
    overlay_code_for_each_address(note);
    translated_code_forbid_all();
    interpreter_forget_decoded_code();
}

void psx_use_code_tables(const PsxCodeTables* tables) {
    s_tables = tables ? tables : &s_no_tables;
    s_program = nullptr;
    overlay_code_use_built_in(s_tables->overlays);
}

const PsxBiosBackend* psx_builtin_bios() { return s_tables->bios ? s_tables->bios : &s_plain_bios; }

static u32 s_wanted_floor;
void psx_set_overlay_region_floor(u32 address) { s_wanted_floor = physical_address(address); }

static const PsxProgramTables* tables_of(u32 load_address, const u8* bytes, u32 size) {
    for (auto program = s_tables->programs; program && *program; program++)
        if (has_text(*program, load_address, bytes, size)) return *program;
    return nullptr;
}
bool psx_program_is_translated(u32 load_address, const u8* bytes, u32 size) { return tables_of(load_address, bytes, size); }

void psx_program_loaded(u32 load_address, const u8* bytes, u32 size) {
    dirty_ram_register_text_image(load_address, bytes, size);
    s_program = tables_of(load_address, bytes, size);
    g_text_image_lo = s_program ? s_program->text_lo : USER_RAM;
    g_overlay_region_floor = s_wanted_floor ? s_wanted_floor : s_program ? s_program->text_hi : USER_RAM;
    code_tables_renew();
}

int psx_game_address_in_text(u32 address) {
    u32 p = physical_address(address);
    return s_program && p >= s_program->text_lo && p < s_program->text_hi;
}
u32 loaded_function(u32 function) {
    const u32 p = physical_address(function);
    // Before the game starts, this memory holds the BIOS's shell.
    const bool is_games = game_has_started() && p >= USER_RAM && p < RAM_BYTES_MAX;
    return is_games && !psx_game_address_in_text(function) ? function : 0;
}
bool program_code_covers(u32 address, CodeSegment segment) {
    if (!psx_game_address_in_text(address)) return false;
    const u32 p = physical_address(address);
    const auto has = [&](const PsxCodeRange& range) { return p - physical_address(range.start) < range.length; };
    const PsxGameDispatchEntry* first = s_program->rows;
    const PsxGameDispatchEntry* row =
        std::upper_bound(first, first + s_program->row_count, p,
                         [](u32 p, const PsxGameDispatchEntry& e) { return p < physical_address(e.address); });
    // The rows of a function are mostly adjacent, and its code begins at the first of them or soon after.
    for (u32 looked_at = ~0u; row-- > first; looked_at = row->first_range) {
        const PsxCodeRange* ranges = s_program->ranges + row->first_range;
        const bool may_run = segment == ANY_SEGMENT || (row->address ^ address) >> 29 == 0;
        if (may_run && row->first_range != looked_at && std::any_of(ranges, ranges + row->range_count, has) &&
            dirty_ram_text_native_ok_ranges(ranges, row->range_count))
            return true;
    }
    return false;
}
int psx_game_is_function_entry(u32 address) {
    const PsxGameDispatchEntry* row = game_row(address);
    return row && !row->resume_pc;
}
int psx_game_text_native_ok(u32 address) {
    const PsxGameDispatchEntry* row = game_row(address);
    return row && game_code_is_unchanged(row);
}
