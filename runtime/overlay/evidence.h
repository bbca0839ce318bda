// Which guest code runs interpreted, noted the first time that the guest comes there: what overlay libraries are made from.
//
// The interpreter costs nothing more meanwhile. It leaves its fast loop where a block of code was never seen to run, as it
// does where translated code takes over, and passes it by from then on.
#pragma once

#include "runtime/include/cpu_state.h"

#include <vector>

extern bool g_code_evidence; // whether it is noted at all
void code_evidence_start();
void code_evidence_stop();

// --- For those who run guest code ---
// Whether the interpreter has to tell when the guest goes to this address.
bool code_evidence_wants(u32 address);
// It does. False when that was known.
bool code_evidence_note(const CPUState* ctx, u32 pc);
// Code in a block of RAM (256 bytes) is about to change, or may be.
void code_evidence_drop(u32 block);
// The interpreter wrote a word at this index into RAM, in a block with code.
void code_evidence_note_write(u32 index);
void code_evidence_drop_all();

// --- For the capture ---
struct CapturedWindow {
    u32 start, guard_bytes; // KSEG0; these bytes come behind the window, for a delay slot
    std::vector<u8> bytes;
    std::vector<u32> executed, entries; // addresses of instructions that ran, and of functions that were called
};
// Blocks of code that nobody captured since they were first seen to run.
u32 code_evidence_news();
u64 code_evidence_learned(); // all that were ever new
// Everything that ran, in stretches of 4 KiB pages around the news. Then nothing is new any more.
std::vector<CapturedWindow> code_evidence_capture();
