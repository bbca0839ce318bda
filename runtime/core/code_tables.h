// Looks up translated code for the dispatcher.
#pragma once

#include "runtime/include/dispatch_tables.h"

// The result of a lookup.
struct FoundCode {
    enum Kind : u32 {
        NONE,    // no translated code, or only the BIOS's, which can't run now
        NOT_NOW, // translated, but memory has changed, or host code has to see the guest there
        CAN_RUN
    } kind = NONE;
    PsxCode function = nullptr; // only valid with CAN_RUN; may also be set with NOT_NOW
};

// Returns whether translated code begins or can be resumed at the address, in any segment. run_translated may still refuse.
bool has_translated_code(u32 address);
// Returns whether the interpreter has to hand over to translated code at pc. In uncached RAM it usually continues, because the
// code was made for cached addresses; this is reported as a miss.
bool translated_code_takes_over(const CPUState* ctx, u32 pc);
// Returns whether the address lies anywhere in the guest code of one of the program's translated functions, and that code is
// still in memory. SAME_SEGMENT only accepts functions that can run in the address's segment.
enum CodeSegment { ANY_SEGMENT, SAME_SEGMENT };
bool program_code_covers(u32 address, CodeSegment segment);
// Call this after the set of translated code has changed.
void code_tables_renew();
// Returns whether host code watches an address in this range.
bool code_is_watched(u32 start, u32 size);
// Runs the translated code for pc if the guest code that it was made from is unchanged. ctx->pc is then the next address.
// Returns false if nothing was run.
bool run_translated(CPUState* ctx, u32 pc, u32 return_pc);
