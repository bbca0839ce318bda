/* Tables that map guest addresses to translated code. The translator writes them, and the dispatcher reads them. Valid C.
 *
 * The runtime itself contains no generated code. The program that links it passes one PsxCodeTables record to
 * psx_use_code_tables (runtime/core/dispatch.h). Without that record, everything is interpreted. */
#ifndef RUNTIME_DISPATCH_TABLES_H
#define RUNTIME_DISPATCH_TABLES_H

#include "runtime/include/bios_backend.h"
#include "runtime/include/translated_code.h"

/* Guest code whose bytes must be unchanged before a translated function may run. */
typedef struct PsxCodeRange {
    u32 start;
    u32 length; /* in bytes */
} PsxCodeRange;

/* --- The BIOS --- */

/* One entry address of the translated BIOS. The key of kernel code that was copied to RAM is its RAM address, the key of shell
 * code is its ROM address, and the key of everything else is its physical address. Sorted by key. */
typedef struct PsxDispatchEntry {
    u32 key;
    u32 address; /* where the code runs, segment included */
    PsxCode function;
    u32 lo, hi; /* bounds of the guest code that the function was made from */
} PsxDispatchEntry;

#ifdef __cplusplus
extern "C" {
#endif

typedef struct PsxBiosTables {
    const PsxDispatchEntry* rows;
    u32 row_count;
    u32 shell_size, shell_rom_off; /* place of the shell in the image, from which it is copied to RAM */
} PsxBiosTables;

/* --- A program --- */

/* One entry address of a program, in the segment that the program uses. Sorted by address. */
typedef struct PsxGameDispatchEntry {
    u32 address;
    u32 resume_pc; /* 0 to enter `function` at its top, or else the address at which to resume */
    u32 first_range;
    u32 range_count;
    PsxCode function;
} PsxGameDispatchEntry;

/* The translated code of a program. It is only used while the loaded program is the one that the tables were made from. */
typedef struct PsxProgramTables {
    const char* name;
    const char* text_sha256; /* hash of the bytes from text_lo to text_hi, as 64 lowercase hex digits */
    u32 text_lo, text_hi;    /* bounds of the program's code: physical addresses, half-open */
    const PsxGameDispatchEntry* rows;
    u32 row_count;
    const PsxCodeRange* ranges;
    u32 range_count;
    const u16* index; /* for each word of the text: the index of its row + 1, or 0 if it has none */
} PsxProgramTables;

/* --- An overlay --- */

/* One entry address of an overlay (KSEG0). Other overlays may have other code there, so the function only runs while the
 * current bytes of its ranges hash to code_hash. Sorted by address. */
typedef struct PsxOverlayEntry {
    u32 address;
    u32 first_range;
    u32 range_count;
    u32 code_hash; /* CRC-32 */
    PsxCode function;
} PsxOverlayEntry;

typedef struct PsxOverlayTables {
    const PsxOverlayEntry* rows;
    u32 row_count;
    const PsxCodeRange* ranges;
} PsxOverlayTables;

typedef struct PsxCodeTables {
    const PsxBiosBackend* bios;              /* null if there is none */
    const PsxProgramTables* const* programs; /* this list and the next one end with a null */
    const PsxOverlayTables* const* overlays;
} PsxCodeTables;

/* Defined by the libraries of generated code. Players get the first record. The second one also has the programs of the
 * tests. */
extern const PsxCodeTables g_translated_code, g_translated_tests;

#ifdef __cplusplus
}
#endif
#endif
