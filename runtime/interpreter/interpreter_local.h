// What the interpreter's files share.
#pragma once

#include "runtime/include/guest_instruction.h"
#include "runtime/include/guest_runtime.h"
#include "runtime/interpreter/interpreter.h"

// The unaligned accesses join a register with the aligned word around the address.
inline u32 merge_lwl(u32 reg, u32 word, u32 address) {
    u32 shift = 24 - 8 * (address & 3);
    return (reg & ((1u << shift) - 1)) | word << shift;
}
inline u32 merge_lwr(u32 reg, u32 word, u32 address) {
    u32 shift = 8 * (address & 3);
    return (reg & ~(0xFFFFFFFFu >> shift)) | word >> shift;
}
inline u32 merge_swl(u32 word, u32 reg, u32 address) {
    u32 shift = 24 - 8 * (address & 3);
    return (word & ~(0xFFFFFFFFu >> shift)) | reg >> shift;
}
inline u32 merge_swr(u32 word, u32 reg, u32 address) {
    u32 shift = 8 * (address & 3);
    return (word & ((1u << shift) - 1)) | reg << shift;
}

struct Quotient {
    u32 lo, hi;
};
inline Quotient divide_signed(u32 a, u32 b) {
    if (b == 0) return {(i32)a < 0 ? 1u : 0xFFFFFFFFu, a};
    if (a == 0x80000000 && b == 0xFFFFFFFF) return {a, 0};
    return {(u32)((i32)a / (i32)b), (u32)((i32)a % (i32)b)};
}
inline Quotient divide_unsigned(u32 a, u32 b) {
    if (b == 0) return {0xFFFFFFFF, a};
    return {a / b, a % b};
}

// Runs one instruction, a branch with its delay slot, and returns the next address. Ends the block after a control
// transfer and says so in `transferred`.
u32 interpreter_step(CPUState* ctx, u32 pc, bool* transferred);
