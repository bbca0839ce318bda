// Records which guest code runs interpreted, the first time that the guest gets there. Overlay libraries are made from that.
//
// This doesn't slow down the interpreter: it leaves its fast loop only at blocks that haven't run before, just as it does where
// translated code takes over.
#pragma once

#include "runtime/include/cpu_state.h"

#include <vector>

extern bool g_code_evidence; // whether this is on
void code_evidence_start();
void code_evidence_stop();

// --- While guest code runs ---
// Whether code_evidence_note has to be called when the guest goes to this address.
bool code_evidence_wants(u32 address);
// Call when the guest goes there. False if that was known.
bool code_evidence_note(const CPUState* ctx, u32 pc);
// Call when code in a block of RAM (256 bytes) is about to change, or may be.
void code_evidence_drop(u32 block);
// Call when the interpreter has written to this offset in RAM, in a block with code.
void code_evidence_note_write(u32 offset);
void code_evidence_drop_all();

// --- For the capture ---
struct CapturedWindow {
    u32 start, guard_bytes; // KSEG0; `bytes` has this many extra at its end, for a delay slot
    std::vector<u8> bytes;
    std::vector<u32> executed, entries; // addresses of instructions that ran, and of functions that were called
};
// The number of blocks that have run for the first time since the last capture.
u32 code_evidence_new_blocks();
u64 code_evidence_learned(); // the number of blocks that were ever new
// Returns the runs of 4 KiB pages with new code, and everything that ran in them. After that, nothing counts as new.
std::vector<CapturedWindow> code_evidence_capture();
