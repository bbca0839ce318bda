#include "runtime/include/guest_instruction.h"

namespace {

constexpr u8 special_use(u32 function) {
    switch (function) {
    case FN_SLL:
    case FN_SRL:
    case FN_SRA: return READS_RT | WRITES_RD;
    case FN_JR:
    case FN_MTHI:
    case FN_MTLO: return READS_RS;
    case FN_JALR: return READS_RS | WRITES_RD;
    case FN_MFHI:
    case FN_MFLO: return WRITES_RD;
    case FN_MULT:
    case FN_MULTU:
    case FN_DIV:
    case FN_DIVU: return READS_RS | READS_RT;
    }
    bool is_shift = function >= FN_SLLV && function <= FN_SRAV && function != FN_SLLV + 1;
    bool is_arithmetic = (function >= FN_ADD && function <= FN_NOR) || function == FN_SLT || function == FN_SLTU;
    return is_shift || is_arithmetic ? READS_RS | READS_RT | WRITES_RD : 0;
}

constexpr u8 opcode_use(u32 opcode) {
    if (opcode >= OP_ADDI && opcode <= OP_XORI) return READS_RS | WRITES_RT;
    // LWL and LWR merge with the old value of rt, but don't count as reading it.
    if (opcode >= OP_LB && opcode <= OP_LWR) return READS_RS | LOADS_RT;
    switch (opcode) {
    case OP_JAL: return WRITES_RA;
    case OP_LUI: return WRITES_RT;
    case OP_BEQ:
    case OP_BNE:
    case OP_SB:
    case OP_SH:
    case OP_SWL:
    case OP_SW:
    case OP_SWR: return READS_RS | READS_RT;
    case OP_BLEZ:
    case OP_BGTZ:
    case OP_LWC2:
    case OP_SWC2: return READS_RS;
    }
    return 0;
}

} // namespace

constexpr RegisterUses g_register_uses = [] {
    RegisterUses uses = {};
    for (u32 n = 0; n < 64; n++) uses.of_opcode[n] = opcode_use(n), uses.of_function[n] = special_use(n);
    return uses;
}();

u32 written_register(Instruction i) {
    u8 use = register_use(i);
    if (use & (WRITES_RT | LOADS_RT)) return i.rt();
    if (use & WRITES_RD) return i.rd();
    return use & WRITES_RA ? 31 : 0;
}

u32 read_registers(Instruction i) {
    u8 use = register_use(i);
    u32 read = 0;
    if (use & READS_RS) read |= 1u << i.rs();
    if ((use & READS_RT) || i.opcode() == OP_LWL || i.opcode() == OP_LWR) read |= 1u << i.rt();
    return read;
}
