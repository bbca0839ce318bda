// Checks translated code against the interpreter: every stretch of it is run, undone, and run again instruction by
// instruction. What comes out has to be the same, to the cycle. The first difference is narrowed down to one block.
#pragma once

#include "runtime/include/translated_code.h"

#include <cstring>
#include <string>

// The frames to check, by number. With `last` 0, the checker is off and costs nothing.
void ls_set_window(u32 first, u32 last);
// In these frames, only counts how often translated code is entered, and compares nothing.
void ls_set_record_only(bool on);

struct LockstepDifference {
    const char* kind; // "none", "reg", "hi", "lo", "gte-data", "gte-ctrl", "cycles", "pc", "write-val", "write-addr"
    u32 frame;
    u32 block; // where translated code was entered
    u32 pc;    // the wrong instruction, if it could be determined
    u32 address, reg;
    u64 expected, actual; // by the interpreter, by translated code
    u32 same_stores;      // before the first wrong one
    // All registers at the end of that block.
    u32 interpreted[32], translated[32];
    bool found() const { return strcmp(kind, "none") != 0; }
};
const LockstepDifference& ls_difference();
// {"found", "kind", "frame", "block", "pc", "addr", "interp_expected", "compiled_actual", "reg", "blocks_checked",
// "window"}, and the members of ls_get_trace_json
int ls_get_diverge_json(char* buffer, int size);
// "div_idx": same_stores; "trace": all registers that differ, each as "rNUMBER:INTERPRETED=TRANSLATED"
std::string ls_get_trace_json();

// How a stretch ended, run by either engine.
struct LockstepEnd {
    const CPUState* cpu;
    u64 cycles; // that the stretch took
    u32 stores;
};
// Chooses by the entry address which translated code is checked, and gets the results. With a judge the checker continues
// after a difference; without one it stops at the first.
struct LockstepJudge {
    bool (*wants)(u32 entry);
    void (*agreed)(u32 entry);
    void (*differed)(const LockstepDifference& difference, const LockstepEnd& interpreted, const LockstepEnd& translated);
};
void lockstep_set_judge(const LockstepJudge* judge); // null: none

struct LockstepCounters {
    u64 checked;
    u64 skipped;     // stretches that began with something only the interpreter runs
    u32 first, last; // the window
};
LockstepCounters lockstep_counters();

// --- For code that runs translated code ---
extern int g_ls_mode;
bool lockstep_wants_to_check(u32 entry);
// Whether the judge still wants a check each time that translated code is entered at this address.
bool lockstep_needs_every_entry(u32 entry);
bool lockstep_is_recording();
// Runs and checks `code` instead of a plain call, up to where it first steps aside; ctx->pc is then the next address.
// False if the code has no entry there.
bool lockstep_run(CPUState* ctx, PsxCode code, u64 next);
// Called by psx_step_aside, with all state in ctx: ends the stretch and doesn't return.
[[noreturn]] void lockstep_end_stretch(u32 pc);
// Called by the bus, before the bytes change.
void lockstep_note_store(u32 index, u32 size, u32 value);
