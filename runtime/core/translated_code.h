// The dispatcher's side of translated functions (runtime/include/translated_code.h).
#pragma once

#include "runtime/include/translated_code.h"

// --- What may run now ---
// Translated code is looked up once, checked against the guest's memory, and allowed from then on. Anything that could
// invalidate it, such as a store that changes code, a new program or a watched address, forbids all of it, so that it is looked
// up again.
void translated_code_allow(u32 address, PsxCode code);
void translated_code_forbid_all();
u32 translated_code_epoch(); // changes each time that all code is forbidden
// Returns whether translated code may run at all. It may not while every memory access has to be seen, for example.
bool translated_code_can_run(const CPUState* ctx);

// --- Running ---
// Runs the code for pc, and all allowed code that follows, until the guest reaches return_pc or an address without allowed
// code. ctx->pc is then the next address. Returns false if nothing was run.
bool translated_code_run(CPUState* ctx, PsxCode code, u32 pc, u32 return_pc);

// --- Functions of separately built libraries (runtime/include/overlay_library.h) ---
// Calls such a function from translated code.
PsxFlow translated_code_call_function(CPUState* ctx, i32 left, u64 next, void (*function)(CPUState*), void (*flush_cycles)());
// Calls translated code from such a function. Begins at ctx->pc, or at `entry` if that is 0.
extern "C" void psx_run_as_function(CPUState* ctx, PsxCode code, u32 entry);

// --- For the lockstep checker ---
// Calls the code once, for at most `cycles` cycles. Returns false if nothing was run.
bool translated_code_run_stretch(CPUState* ctx, PsxCode code, u64 next, u32 cycles);
void translated_code_put_shadow(CPUState* ctx, u32 shadow);
