// Declarations that the interpreter's files share.
//
// There are two ways to run an instruction. step.cpp runs any instruction from its word, one at a time. fast.cpp runs decoded
// instructions in long stretches: arithmetic, loads, stores and branches in cached code. If an instruction needs more from the
// rest of the runtime, fast.cpp calls step.cpp for it, or stops there, and interpreter.cpp lets step.cpp run it.
#pragma once

#include "runtime/include/guest_instruction.h"
#include "runtime/include/guest_runtime.h"
#include "runtime/include/translated_code.h"
#include "runtime/interpreter/interpreter.h"
#include "runtime/interpreter/operations.h"
#include "runtime/precision/precision.h"

// --- One instruction (step.cpp) ---

// Runs the instruction at pc, and the delay slot if it is a branch. Returns the next address. Sets `transferred` to true if a
// branch, jump or exception led there. In that case the block is over, and the caller has to end it.
u32 interpreter_step(CPUState* ctx, u32 pc, bool* transferred);
u32 interpreter_step_word(CPUState* ctx, u32 pc, u32 word, bool* transferred);

// Returns whether the branch closes a loop. A branch that links doesn't, because it is a call.
inline bool is_loop(Instruction i, u32 from, u32 to) {
    const bool is_branch = (i.opcode() >= OP_BEQ && i.opcode() <= OP_BGTZ) || (i.opcode() == OP_REGIMM && !(i.rt() & 16));
    return is_branch && to <= from;
}

// Returns whether a loaded value is still pending. The instruction after a load sees the register's old value.
bool load_delay_is_armed();
void land_load_delay(CPUState* ctx);

// The operands of an instruction, for precise geometry.
struct MovedValues {
    Instruction instruction;
    u32 a, b;    // values of rs and rt before the instruction ran
    u32 address; // address in memory, for loads and stores
    u32 loaded;  // value that a load has read, but not yet written to its register
};
// Reports to precise geometry what an instruction has moved. Call after the instruction has run.
void interpreter_note_moves(CPUState* ctx, const MovedValues& moved);

// --- Runs of decoded instructions (fast.cpp) ---

enum class Stop {
    ODD_INSTRUCTION, // the instruction at pc is left to interpreter_step or the dispatcher
    BLOCK_END,       // the guest continues at pc, and devices or interrupts are due
    RETURNED         // the guest is at return_pc, or has no next address
};
struct FastRun {
    u32 pc;
    Stop why;
};
// Runs decoded instructions from pc on. Call only if interpreter_can_run_fast(ctx, pc) returns true.
FastRun interpreter_run_fast(CPUState* ctx, u32 pc, u32 return_pc);
inline bool interpreter_can_run_fast(const CPUState* ctx, u32 pc) {
    if (pc >= 0xA0000000) return false; // uncached code is slow on the console, too
    bool is_plain =
        !g_psx_slow_access && !(g_pgxp_active && (g_pgxp_watchers & PGXP_SEES_ALL)) && !(ctx->cop0[COP0_SR] & SR_ISOLATE_CACHE);
    bool has_one_shadow = ctx->load_pending == NO_LOAD || !ctx->load_ready[ctx->load_cur];
    return is_plain && has_one_shadow && !load_delay_is_armed();
}

// --- Decoded instructions (decode.cpp) ---

struct Op {
    OpKind kind;
    u8 a, b, c; // register numbers; most ops compute c = a op b, or c = a op imm
    u32 imm;    // immediate, shift or target address
};
static_assert(sizeof(Op) == 8);

enum : u32 { BLOCK_OPS = 64 }; // instructions in a block of memory, as guest_memory.h watches it
struct DecodedBlock {
    // The last entry leads to the next block, or holds the delay slot of a branch before it.
    Op ops[BLOCK_OPS + 1];
    u32 touched[BLOCK_OPS + 1]; // for each instruction, a bit for each register that it names
    u32 words[BLOCK_OPS + 1];   // the words that the ops were decoded from
    u64 overwritten;            // a bit for each word that the program itself has written since
    // A bit for each word at which fast.cpp stops after a jump, because translated code can take over there or the
    // place has to be recorded.
    u64 translated;
    bool is_decoded;
};
// Returns the valid block around an address of cached code, or null.
DecodedBlock* interpreter_block(u32 address);
// The blocks of cached RAM, for access without a call. An entry may be null although interpreter_block would return a block.
extern DecodedBlock* g_interpreter_ram_blocks[WATCH_BLOCKS];
enum : u32 { NOT_CACHED_RAM = 0x7F800003 }; // address bits that are clear for instructions in cached RAM

// Called by fast.cpp after it has written into a decoded block, at this byte offset in RAM.
void interpreter_note_own_write(u32 offset);
// Returns whether the instruction at pc was odd because the program had written it. If so, the instruction is decoded again.
bool interpreter_decode_again(u32 pc);
// Call once pc has been recorded (runtime/overlay/evidence.h). From then on, fast.cpp only stops there if
// translated code can take over.
void interpreter_ignore_place(u32 pc);

// Returns how many instructions run free after a load into `reg`. They begin at op `from` and end with the first one that
// touches the register, but there are at most `most`. Also returns `most` if control may leave the block before that. `entered`
// is the op at which straight-line execution began.
u32 free_slots(const DecodedBlock& block, u32 entered, u32 from, u32 reg, u32 most);

// --- Arithmetic that both ways share (the rest is in guest_arithmetic.h) ---

struct HiLo {
    u32 lo, hi;
};
inline HiLo multiply_signed(u32 a, u32 b) {
    u64 product = (u64)((i64)(i32)a * (i32)b);
    return {(u32)product, (u32)(product >> 32)};
}
inline HiLo multiply_unsigned(u32 a, u32 b) {
    u64 product = (u64)a * b;
    return {(u32)product, (u32)(product >> 32)};
}
inline HiLo divide_signed(u32 a, u32 b) {
    HiLo result;
    psx_divide(a, b, &result.lo, &result.hi);
    return result;
}
inline HiLo divide_unsigned(u32 a, u32 b) {
    HiLo result;
    psx_divide_unsigned(a, b, &result.lo, &result.hi);
    return result;
}
