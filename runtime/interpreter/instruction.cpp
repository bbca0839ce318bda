#include "runtime/include/guest_instruction.h"

namespace {

// Which fields of an instruction name general registers, and how.
enum Use : u8 {
    NONE = 0,
    READS_RS = 1,
    READS_RT = 2,
    WRITES_RT = 4,
    WRITES_RD = 8,
    WRITES_RA = 16,
    LOADS_RT = 32 // written like WRITES_RT, but not touched: the load model follows it
};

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
    bool is_arithmetic =
        (function >= FN_ADD && function <= FN_NOR) || function == FN_SLT || function == FN_SLTU;
    return is_shift || is_arithmetic ? READS_RS | READS_RT | WRITES_RD : NONE;
}

constexpr u8 opcode_use(u32 opcode) {
    if (opcode >= OP_ADDI && opcode <= OP_XORI) return READS_RS | WRITES_RT;
    if (opcode >= OP_LB && opcode <= OP_LWR)
        return READS_RS | LOADS_RT; // LWL and LWR merge, but don't touch, the old rt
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
    return NONE;
}

struct Uses {
    u8 of_opcode[64], of_function[64];
};
constexpr Uses USES = [] {
    Uses uses = {};
    for (u32 n = 0; n < 64; n++) uses.of_opcode[n] = opcode_use(n), uses.of_function[n] = special_use(n);
    return uses;
}();

u8 use_of(Instruction i) {
    switch (i.opcode()) {
    case OP_SPECIAL: return USES.of_function[i.function()];
    case OP_REGIMM: return (u8)(READS_RS | (i.rt() & 16 ? WRITES_RA : NONE));
    case OP_COP0:
    case OP_COP2: return i.rs() & 16 ? NONE : i.rs() & 4 ? READS_RT : LOADS_RT;
    }
    return USES.of_opcode[i.opcode()];
}

u8 or_none(u32 reg) { return (u8)(reg ? reg : (u32)NO_LOAD); }

} // namespace

TouchedRegisters touched_registers(Instruction i) {
    u8 use = use_of(i);
    TouchedRegisters touched = {NO_LOAD, NO_LOAD, NO_LOAD};
    if (use & READS_RS) touched.a = or_none(i.rs());
    if (use & (READS_RT | WRITES_RT)) touched.b = or_none(i.rt());
    if (use & WRITES_RD) touched.c = or_none(i.rd());
    if (use & WRITES_RA) touched.c = 31;
    return touched;
}

u32 written_register(Instruction i) {
    u8 use = use_of(i);
    if (use & (WRITES_RT | LOADS_RT)) return i.rt();
    if (use & WRITES_RD) return i.rd();
    return use & WRITES_RA ? 31 : 0;
}

u32 read_registers(Instruction i) {
    u8 use = use_of(i);
    u32 read = 0;
    if (use & READS_RS) read |= 1u << i.rs();
    if ((use & READS_RT) || i.opcode() == OP_LWL || i.opcode() == OP_LWR) read |= 1u << i.rt();
    return read;
}

bool instruction_is_supported(Instruction i) {
    u32 op = i.opcode(), rs = i.rs();
    switch (op) {
    case OP_REGIMM: return (i.rt() & ~17u) == 0;
    case OP_COP0: return (rs & ~6u) == 0 || (rs == 16 && i.function() == 16);
    case OP_COP2: return (rs & ~6u) == 0 || (rs & 16);
    }
    return op <= OP_LUI || (op >= OP_LB && op <= OP_LWR) || (op >= OP_SB && op <= OP_SW) || op == OP_SWR ||
           op == OP_LWC2 || op == OP_SWC2;
}
