// Runs guest code that has no translation, with the same results and the same guest time as translated code.
#pragma once

#include "runtime/include/cpu_state.h"

#include <map>

// Interprets guest code from pc until control reaches return_pc (if not 0) or an address that the dispatcher has to see. Runs
// at least one instruction, and leaves the next address in ctx->pc. Returns 0 if the instruction at pc can't be run.
//
// Guest calls don't nest on the host's stack. Interrupts are taken after each branch or jump.
int interpreter_run(CPUState* ctx, u32 pc, u32 return_pc);

// Runs part of a function, from `start` until control reaches `end`, including the functions that it calls. Returns false if
// control left the part in another way, or if `most_cycles` were used up. ctx->pc is the next address in any case.
bool dirty_ram_run_span(CPUState* ctx, u32 start, u32 end, u64 most_cycles);

// Until this cycle, interpreter_run ignores places where translated code could take over.
extern u64 g_interpreter_stays_until;

// Drops a loaded value that hasn't reached its register yet. Call after a long jump out of interpreted code.
void interpreter_drop_load();

// --- Decoded instructions ---
// Discards the decoded code of a block of RAM (256 bytes). Called before a store into a block that has WATCH_DECODED set.
void interpreter_note_code_write(u32 block);
// Discards all decoded code. Call when much of memory has changed, or when the dispatcher has to see
// other addresses than before.
void interpreter_forget_decoded_code();

// --- Diagnostics ---
extern u32 g_load_pc; // address of the load that reads from a device or from watched memory now; 0 if there is none
extern u64 g_dirty_ram_blocks_run; // number of calls of interpreter_run
// Number of instructions that were run one at a time. Common instructions in cached code aren't counted.
extern u64 g_dirty_ram_insns_run;
struct UnsupportedInstruction {
    const char* reason; // why it isn't supported; null if there was no such instruction
    u32 pc, word;
    u32 ra, sp; // the guest's registers at that moment
    u64 count;
};
extern UnsupportedInstruction g_interpreter_unsupported;

// What was interpreted from one address on.
struct InterpreterEntry {
    u64 calls;
    u64 insns; // number of instructions, counted like g_dirty_ram_insns_run
    u32 ra;    // return address at the latest call
};
// Returns the entries by physical address. They are recorded from the first call of this function on.
const std::map<u32, InterpreterEntry>& interpreter_entries();
