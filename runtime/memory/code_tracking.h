// Determines which translated code may still run. Translated code is only valid while the guest bytes that it was
// made from are unchanged.
#pragma once

#include "runtime/include/dispatch_tables.h"

// --- Pages whose code must not run natively ---
int dirty_ram_is_dirty(u32 address);
// Returns true for all user memory if PSX_FORCE_INTERP=1, and for the BIOS's shell if PSX_SHELLWIN_INTERP=1.
bool code_must_be_interpreted(u32 address);
void dirty_ram_mark_executable_range(u32 address, u32 size);
void dirty_ram_clear_image_baseline();
void dirty_ram_reset_for_boot();

// --- Text of the running program ---
// Bounds of the translated program's text. If there is no translated program, g_overlay_region_floor is 0x10000, and all
// user memory is interpreted.
extern u32 g_text_image_lo;
extern u32 g_overlay_region_floor;
void dirty_ram_register_text_image(u32 load_address, const u8* bytes, u32 size);
// Accepts new code as part of the original text. Later checks compare memory with the new code.
void dirty_ram_text_bless(u32 address, const u8* bytes, u32 size);
int dirty_ram_text_native_ok_ranges(const PsxCodeRange* ranges, u32 count);

struct TextMismatch {
    u32 range_lo, range_len, address, live_byte, image_byte;
};
void dirty_ram_text_exact_mismatch_stats(u64* count, TextMismatch* last);
u64 dirty_ram_text_native_blocked();
u64 dirty_ram_text_diverged_pages();
// Return whether a page (4 KiB) of RAM differs from the original text. The first function compares the page now. The second one
// returns what the dispatcher's checks have found so far.
bool dirty_ram_text_page_modified(u32 page);
bool dirty_ram_text_page_diverged(u32 page);

// --- Kernel code copied from ROM to RAM ---
int psx_kernel_bless_dispatchable(u32 entry);
void psx_kernel_bless_note_range(u32 address, u32 size);
void psx_kernel_bless_reset_for_boot();
void psx_kernel_bless_resync_after_restore();
struct KernelBlessStats {
    u32 bodies;
    u64 blessed, mismatches, native_hits, verifies, invalidations;
    u32 patch_ranges;
    u64 patch_skips;
};
void psx_kernel_bless_stats(KernelBlessStats* out);

// --- Watched pages of overlay code ---
u32 overlay_watch_pagegen_sum(u32 address, u32 size);

// --- Savestates ---
u32 dirty_ram_get_bitmap_word(u32 index);
u32 dirty_ram_get_bitmap_word_count();
void dirty_ram_set_bitmap_words(const u32* words, u32 count);
void overlay_watch_invalidate_after_ram_restore();

// Called by the bus before a store into a watched block changes its bytes.
void code_tracking_note_store(u32 index, u32 size, u32 value);

// --- Translated code that runs ---
// Watches the bytes that translated code was made from. If a store changes them, no translated code may run until it has been
// checked again (runtime/core/translated_code.h).
void code_tracking_watch_code(u32 address, u32 size);
bool code_tracking_is_code(u32 index);
