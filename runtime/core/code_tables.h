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
    PsxCode function = nullptr; // with CAN_RUN
};

// Whether translated code begins or can be resumed at the address, in any segment. run_translated may still refuse it.
bool has_translated_code(u32 address);
// For the interpreter while it runs: whether it has to hand over to translated code at pc. In uncached RAM it continues, and
// the code is reported as missed, because it was made for cached addresses.
bool translated_code_takes_over(const CPUState* ctx, u32 pc);
// Whether the address lies anywhere in the guest code of one of the program's translated functions, and that code is still in
// memory. A function runs only in the segment that it was made for.
enum CodeSegment { ANY_SEGMENT, SAME_SEGMENT };
bool program_code_covers(u32 address, CodeSegment segment);
// Call after the set of translated code has changed.
void code_tables_renew();
// Whether host code watches an address in this range.
bool code_is_watched(u32 start, u32 size);
// Runs the translated code for pc if the guest code that it was made from is unchanged; ctx->pc is then the next address.
// False: nothing was run.
bool run_translated(CPUState* ctx, u32 pc, u32 return_pc);
