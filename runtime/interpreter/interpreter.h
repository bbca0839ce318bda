// Runs guest code that has no translation, with the same results and the same guest time as translated code.
#pragma once

#include "runtime/include/cpu_state.h"

#include <map>

// Interprets from pc until control reaches return_pc (0: none) or an address that the dispatcher wants to
// see, and leaves the next address in ctx->pc. The first instruction runs in any case. Guest calls don't nest on
// the host's stack. Interrupts are taken after each branch or jump. 0 when there is no code at pc.
int interpreter_run(CPUState* ctx, u32 pc, u32 return_pc);

// Runs part of a function, from `start` until control reaches `end` after it, with the functions that it calls. False, with
// ctx->pc set to the address: control left the part in another way, or `most_cycles` were used up.
bool dirty_ram_run_span(CPUState* ctx, u32 start, u32 end, u64 most_cycles);

// Until this cycle, interpreter_run ignores places where translated code could take over.
extern u64 g_interpreter_stays_until;

// Call after a long jump out of a run: drops a loaded value that hasn't reached its register yet.
void interpreter_drop_load();

// --- Decoded instructions ---
// Memory reports a store into a block of RAM (256 bytes) that had WATCH_DECODED set, before the bytes change.
void interpreter_note_code_write(u32 block);
// Call when much of memory has changed, or the set of addresses that the dispatcher has to see.
void interpreter_forget_decoded_code();

// --- Diagnostics ---
extern u64 g_dirty_ram_blocks_run; // calls of interpreter_run
extern u64 g_dirty_ram_insns_run;  // instructions run one at a time: all but the common ones in cached code
struct UnsupportedInstruction {
    const char* reason; // null when none was met
    u32 pc, word;
    u32 ra, sp; // the guest's registers then
    u64 count;
};
extern UnsupportedInstruction g_interpreter_unsupported;

// Where interpreter_run was called for, by physical address. Recorded from the first call of this function on.
struct InterpreterEntry {
    u64 calls;
    u64 insns; // as in g_dirty_ram_insns_run
    u32 ra;    // at the latest call
};
const std::map<u32, InterpreterEntry>& interpreter_entries();
