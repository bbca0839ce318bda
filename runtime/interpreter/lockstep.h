// Checks translated code against the interpreter. Every stretch of translated code is run, undone, and run again instruction by
// instruction. The results have to be identical, to the cycle. The first difference is narrowed down to one block.
#pragma once

#include "runtime/include/translated_code.h"

#include <cstring>
#include <string>

// Sets the numbers of the frames to check. If `last` is 0, the checker is off and costs nothing.
void ls_set_window(u32 first, u32 last);
// If on, the checker only counts how often translated code is entered in these frames, and compares nothing.
void ls_set_record_only(bool on);

struct LockstepDifference {
    const char* kind; // "none", "reg", "hi", "lo", "gte-data", "gte-ctrl", "cycles", "pc", "write-val", "write-addr"
    u32 frame;
    u32 block; // address of the wrong block
    u32 pc;    // address of the wrong instruction, if it could be determined
    u32 address, reg;
    u64 expected, actual; // results of the interpreter and of translated code
    u32 same_stores;      // number of identical stores before the first wrong one
    // All registers at the end of that block.
    u32 interpreted[32], translated[32];
    bool found() const { return strcmp(kind, "none") != 0; }
};
const LockstepDifference& ls_difference();
// Writes the difference as a JSON object with the members "found", "kind", "frame", "block", "pc", "addr", "interp_expected",
// "compiled_actual", "reg", "blocks_checked" and "window", and those of ls_get_trace_json.
int ls_get_diverge_json(char* buffer, int size);
// Returns two JSON members: "div_idx" is same_stores, and "trace" lists all registers that differ, each as
// "rNUMBER:INTERPRETED=TRANSLATED".
std::string ls_get_trace_json();

// The state in which one of the two engines ended a stretch.
struct LockstepEnd {
    const CPUState* cpu;
    u64 cycles; // duration of the stretch
    u32 stores;
};
// Chooses which translated code is checked, by its entry address, and receives the results. With a judge, the checker continues
// after a difference. Without one, it stops at the first difference.
struct LockstepJudge {
    bool (*wants)(u32 entry);
    void (*agreed)(u32 entry);
    void (*differed)(const LockstepDifference& difference, const LockstepEnd& interpreted, const LockstepEnd& translated);
};
void lockstep_set_judge(const LockstepJudge* judge); // null removes the judge

struct LockstepCounters {
    u64 checked;
    // Stretches that began with an instruction that only the interpreter runs.
    u64 skipped;
    u32 first, last; // the frames to check
};
LockstepCounters lockstep_counters();

// --- For code that runs translated code ---
extern int g_ls_mode;
bool lockstep_wants_to_check(u32 entry);
// Returns whether the judge wants a check each time that translated code is entered at this address.
bool lockstep_needs_every_entry(u32 entry);
bool lockstep_is_recording();
// Runs and checks `code` up to the place where it first steps aside, instead of calling it. ctx->pc is the next address then.
// Returns false if the code has no entry at `next`.
bool lockstep_run(CPUState* ctx, PsxCode code, u64 next);
// Ends the stretch and doesn't return. Called by psx_step_aside with all state in ctx.
[[noreturn]] void lockstep_end_stretch(u32 pc);
// Records a store. Called by the bus before the bytes change.
void lockstep_note_store(u32 index, u32 size, u32 value);
