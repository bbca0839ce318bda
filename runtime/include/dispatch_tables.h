/* Tables that map guest addresses to translated code. The translator writes them, the dispatcher reads them.
 * Valid C.
 *
 * The runtime itself carries no generated code: the program that links it hands over one PsxCodeTables record
 * (psx_use_code_tables in runtime/core/dispatch.h). Without one everything is interpreted. */
#ifndef RUNTIME_DISPATCH_TABLES_H
#define RUNTIME_DISPATCH_TABLES_H

#include "runtime/include/bios_backend.h"
#include "runtime/include/cpu_state.h"

typedef void (*PsxCodeFunction)(CPUState* ctx);

/* One entry address of the translated BIOS. Kernel code that was copied to RAM is keyed by its RAM address,
 * shell code by its ROM address, everything else by its physical address. Sorted by key. */
typedef struct PsxDispatchEntry {
    u32 key;
    u32 reserved; /* 0 */
    PsxCodeFunction function;
} PsxDispatchEntry;

/* Guest code whose bytes must be unchanged before a translated function may run. */
typedef struct PsxCodeRange {
    u32 start;
    u32 length; /* bytes */
} PsxCodeRange;

/* One entry address of the translated program, in its KSEG0 form. Sorted by address. */
typedef struct PsxGameDispatchEntry {
    u32 address;
    u32 resume_pc; /* 0 enters `function` at its top, else the address inside it */
    u32 first_range;
    u32 range_count; /* a row without ranges never runs natively */
    PsxCodeFunction function;
} PsxGameDispatchEntry;

/* The same address in one build of an overlay; it may run while the live bytes hash to code_hash. */
typedef struct PsxOverlayVariant {
    const PsxCodeRange* ranges;
    u32 range_count;
    u32 code_hash;
    PsxCodeFunction function;
} PsxOverlayVariant;

/* One entry address of compiled-in overlay code (KSEG0) with its builds. Sorted by address. */
typedef struct PsxOverlayEntry {
    u32 address;
    u32 first_variant;
    u32 variant_count;
} PsxOverlayEntry;

typedef struct PsxCodeTables {
    /* The BIOS: rows, and the backend's image profile, kernel bodies and patch ranges. Null without one. */
    const PsxBiosBackend* bios;
    const PsxDispatchEntry* bios_rows;
    u32 bios_row_count;

    /* One program. Its rows are used only while the loaded program's text has this SHA-256. */
    const char* text_sha256; /* 64 lowercase hex digits, over the bytes from text_lo to text_hi */
    u32 text_lo, text_hi;    /* physical, half-open */
    const PsxGameDispatchEntry* game_rows;
    u32 game_row_count;
    const PsxCodeRange* game_ranges;
    u32 game_range_count;
    const u16* game_index; /* one for each text word: 0, or row + 1 */
    u32 game_index_count;

    /* Its overlays. The hash arrays hold 1 << overlay_hash_bits slots; address 0 marks an empty one. */
    const PsxOverlayEntry* overlay_entries;
    u32 overlay_entry_count;
    const PsxOverlayVariant* overlay_variants;
    const u32* overlay_hash_address;
    const u32* overlay_hash_index;
    u32 overlay_hash_bits;
} PsxCodeTables;

#endif
