/* Tables that map guest addresses to translated code. The translator writes them, the dispatcher reads them.
 * Valid C.
 *
 * The runtime itself carries no generated code: the program that links it hands over one PsxCodeTables record
 * (psx_use_code_tables in runtime/core/dispatch.h). Without one everything is interpreted. */
#ifndef RUNTIME_DISPATCH_TABLES_H
#define RUNTIME_DISPATCH_TABLES_H

#include "runtime/include/bios_backend.h"
#include "runtime/include/translated_code.h"

/* Guest code whose bytes must be unchanged before a translated function may run. */
typedef struct PsxCodeRange {
    u32 start;
    u32 length; /* bytes */
} PsxCodeRange;

/* --- The BIOS --- */

/* One entry address of the translated BIOS. Kernel code that was copied to RAM is keyed by its RAM address,
 * shell code by its ROM address, everything else by its physical address. Sorted by key. */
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
    u32 shell_size, shell_rom_off; /* the shell's place in the image, from which it is copied to RAM */
} PsxBiosTables;

/* --- A program --- */

/* One entry address, in the segment that the program uses. Sorted by address. */
typedef struct PsxGameDispatchEntry {
    u32 address;
    u32 resume_pc; /* 0 for the top of `function`, else the address inside it */
    u32 first_range;
    u32 range_count;
    PsxCode function;
} PsxGameDispatchEntry;

/* Used only while the loaded program is the one that the tables were made from. */
typedef struct PsxProgramTables {
    const char* name;
    const char* text_sha256; /* 64 lowercase hex digits, over the bytes from text_lo to text_hi */
    u32 text_lo, text_hi;    /* physical, half-open */
    const PsxGameDispatchEntry* rows;
    u32 row_count;
    const PsxCodeRange* ranges;
    u32 range_count;
    const u16* index; /* one for each word of the text: 0, or row + 1 */
} PsxProgramTables;

/* --- An overlay --- */

/* One entry address (KSEG0). Other overlays may have other code there, so the function runs only while the live bytes of
 * its ranges hash to code_hash. Sorted by address. */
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
    const PsxBiosBackend* bios;              /* null without one */
    const PsxProgramTables* const* programs; /* this list and the next one end with a null */
    const PsxOverlayTables* const* overlays;
} PsxCodeTables;

/* Defined by the libraries of generated code. Players get the first; the second also has the tests' programs. */
extern const PsxCodeTables g_translated_code, g_translated_tests;

#ifdef __cplusplus
}
#endif
#endif
