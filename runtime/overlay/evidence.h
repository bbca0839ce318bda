// Records guest code that runs interpreted, when the guest reaches it for the first time. Overlay libraries are made from these
// records.
//
// This doesn't slow down the interpreter. It leaves its fast loop only at blocks that haven't run before, just as it does where
// translated code takes over.
#pragma once

#include "runtime/include/cpu_state.h"

#include <vector>

extern bool g_code_evidence; // true while code is recorded
void code_evidence_start();
void code_evidence_stop();

// --- While guest code runs ---
// Returns whether code_evidence_note has to be called when the guest reaches this address.
bool code_evidence_wants(u32 address);
// Call when the guest reaches this address. Returns false if that isn't new, or if the address doesn't belong to a program.
bool code_evidence_note(const CPUState* ctx, u32 pc);
// Call when code in a block of RAM (256 bytes) is about to change, or may change.
void code_evidence_drop(u32 block);
// Call when the interpreter has written to this offset in RAM, in a block with code.
void code_evidence_note_write(u32 offset);
void code_evidence_drop_all();

// --- For the capture ---
struct CapturedWindow {
    // `start` is in KSEG0. `bytes` ends with `guard_bytes` extra bytes, for a delay slot.
    u32 start, guard_bytes;
    std::vector<u8> bytes;
    // Addresses of the instructions that ran, and of the functions that were called.
    std::vector<u32> executed, entries;
};
// Returns the number of blocks that have run for the first time since the last capture.
u32 code_evidence_new_blocks();
u64 code_evidence_learned(); // returns the number of blocks that were ever new
// Returns all runs of 4 KiB pages that contain new code, with everything that ran in them. Afterwards, no code counts as new.
std::vector<CapturedWindow> code_evidence_capture();
