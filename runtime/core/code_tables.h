// The dispatcher's look into the tables of translated code.
#pragma once

#include "runtime/include/dispatch_tables.h"

// What there is for an address.
struct FoundCode {
    enum Kind : u32 {
        NONE,    // nothing was made for it
        NOT_NOW, // something was, but memory holds other code, or host code has to see the guest there
        CAN_RUN
    } kind = NONE;
    PsxCode function = nullptr; // with CAN_RUN
};

// Whether translated code begins or can be resumed at the address, in whatever segment. It may still be refused when its
// turn comes.
bool has_translated_code(u32 address);
// For the interpreter in the midst of its run: whether it has to leave for that code. In uncached RAM it stays, and the code is
// reported as missed: it was made for cached addresses.
bool translated_code_takes_over(const CPUState* ctx, u32 pc);
// Whether a function of the program was made from the code at this address, in its middle or anywhere, and is still in memory.
// It runs only in the segment that it was made for.
enum CodeSegment { ANY_SEGMENT, SAME_SEGMENT };
bool program_code_covers(u32 address, CodeSegment segment);
// There is other translated code than before, or less.
void code_tables_renew();
// Whether host code has to see the guest pass somewhere in there.
bool code_is_watched(u32 start, u32 size);
// Runs it, if the guest code that it was made from is unchanged. ctx->pc is the next address then.
bool run_translated(CPUState* ctx, u32 pc, u32 return_pc);
