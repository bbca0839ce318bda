// Decodes guest instructions: their fields, and what both the interpreter and the translator derive from them.
#pragma once

#include "common/types.h"
#include "runtime/include/cpu_state.h"

struct Instruction {
    u32 word;

    u32 opcode() const { return word >> 26; }
    u32 rs() const { return word >> 21 & 31; }
    u32 rt() const { return word >> 16 & 31; }
    u32 rd() const { return word >> 11 & 31; }
    u32 shift() const { return word >> 6 & 31; }
    u32 function() const { return word & 63; }
    u32 code() const { return word >> 6 & 0xFFFFF; } // the code field of SYSCALL and BREAK
    u32 immediate() const { return word & 0xFFFF; }
    u32 signed_immediate() const { return (u32)(i32)(i16)word; }

    u32 branch_target(u32 pc) const { return pc + 4 + (signed_immediate() << 2); }
    u32 jump_target(u32 pc) const { return ((pc + 4) & 0xF0000000) | (word << 2 & 0x0FFFFFFC); }
};

// clang-format off
enum Opcode : u32 {
    OP_SPECIAL, OP_REGIMM, OP_J, OP_JAL, OP_BEQ, OP_BNE, OP_BLEZ, OP_BGTZ,
    OP_ADDI, OP_ADDIU, OP_SLTI, OP_SLTIU, OP_ANDI, OP_ORI, OP_XORI, OP_LUI,
    OP_COP0, OP_COP2 = 18,
    OP_LB = 32, OP_LH, OP_LWL, OP_LW, OP_LBU, OP_LHU, OP_LWR,
    OP_SB = 40, OP_SH, OP_SWL, OP_SW, OP_SWR = 46,
    OP_LWC2 = 50, OP_SWC2 = 58
};

enum Function : u32 {
    FN_SLL = 0, FN_SRL = 2, FN_SRA, FN_SLLV, FN_SRLV = 6, FN_SRAV,
    FN_JR, FN_JALR, FN_SYSCALL = 12, FN_BREAK,
    FN_MFHI = 16, FN_MTHI, FN_MFLO, FN_MTLO, FN_MULT = 24, FN_MULTU, FN_DIV, FN_DIVU,
    FN_ADD = 32, FN_ADDU, FN_SUB, FN_SUBU, FN_AND, FN_OR, FN_XOR, FN_NOR, FN_SLT = 42, FN_SLTU
};

enum BranchRt : u32 { RT_BLTZ = 0, RT_BGEZ = 1, RT_BLTZAL = 16, RT_BGEZAL = 17 };
// clang-format on

inline bool is_load(Instruction i) { return i.opcode() >= OP_LB && i.opcode() <= OP_LWR; }
inline bool is_store(Instruction i) { return (i.opcode() >= OP_SB && i.opcode() <= OP_SWR) || i.opcode() == OP_SWC2; }
inline bool is_gte_command(Instruction i) { return i.opcode() == OP_COP2 && (i.rs() & 16); }
// Returns whether the instruction is a command or move of the geometry engine. These take longer while the engine is still
// busy.
inline bool uses_geometry_engine(Instruction i) {
    return i.opcode() == OP_COP2 || i.opcode() == OP_LWC2 || i.opcode() == OP_SWC2;
}

inline bool is_control_transfer(Instruction i) {
    u32 op = i.opcode();
    return (op >= OP_REGIMM && op <= OP_BGTZ) || (op == OP_SPECIAL && (i.function() & ~1u) == FN_JR);
}

// Says which fields of an instruction name general registers, and how they are used.
enum RegisterUse : u8 {
    READS_RS = 1,
    READS_RT = 2,
    WRITES_RT = 4,
    WRITES_RD = 8,
    WRITES_RA = 16,
    LOADS_RT = 32 // writes rt as well, but as a load, which doesn't count as touching it
};
struct RegisterUses {
    u8 of_opcode[64], of_function[64]; // `of_function` is for SPECIAL
};
extern const RegisterUses g_register_uses;
inline u8 register_use(Instruction i) {
    switch (i.opcode()) {
    case OP_SPECIAL: return g_register_uses.of_function[i.function()];
    case OP_REGIMM: return i.rt() & 16 ? READS_RS | WRITES_RA : READS_RS;
    case OP_COP0:
    case OP_COP2: return i.rs() & 16 ? 0 : i.rs() & 4 ? READS_RT : LOADS_RT;
    }
    return g_register_uses.of_opcode[i.opcode()];
}

// Returns whether the processor supports the instruction. Unknown functions of SPECIAL count as supported, because they do
// nothing.
inline bool instruction_is_supported(Instruction i) {
    u32 op = i.opcode(), rs = i.rs();
    switch (op) {
    case OP_REGIMM: return (i.rt() & ~17u) == 0;
    case OP_COP0: return (rs & ~6u) == 0 || (rs == 16 && i.function() == 16);
    case OP_COP2: return (rs & ~6u) == 0 || (rs & 16);
    }
    return op <= OP_LUI || (op >= OP_LB && op <= OP_LWR) || (op >= OP_SB && op <= OP_SW) || op == OP_SWR || op == OP_LWC2 ||
           op == OP_SWC2;
}

// The general registers that an instruction touches, as source or destination. Touching a register ends the free slots of a
// load into it. NO_LOAD stands for none and for r0.
//
// Registers that are loaded don't count. Loads only touch their base register, and MFC0 to CFC2 touch none.
struct TouchedRegisters {
    u8 a, b, c;
};
inline TouchedRegisters touched_registers(Instruction i) {
    const auto named = [](bool is_named, u32 reg) { return (u8)(is_named && reg ? reg : (u32)NO_LOAD); };
    const u8 use = register_use(i);
    const u8 c = use & WRITES_RA ? (u8)31 : named(use & WRITES_RD, i.rd());
    return {named(use & READS_RS, i.rs()), named(use & (READS_RT | WRITES_RT), i.rt()), c};
}

// Returns the general register that the instruction writes, or 0 if there is none.
u32 written_register(Instruction i);
// Returns the general registers that the instruction reads, with one bit for each.
u32 read_registers(Instruction i);
