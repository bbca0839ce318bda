// The operations that decoded code is made of.
#pragma once

// clang-format off
// These operations can be in a delay slot.
#define PLAIN_OPERATIONS(X)                                                                                  \
    X(NOP) X(ADD) X(SUB) X(ADDI) /* these may overflow */                                                    \
    X(ADDU) X(SUBU) X(AND) X(OR) X(XOR) X(NOR) X(SLT) X(SLTU) X(SLLV) X(SRLV) X(SRAV)                        \
    X(ADDIU) X(SLTI) X(SLTIU) X(ANDI) X(ORI) X(XORI) X(LUI) X(SLL) X(SRL) X(SRA)                             \
    X(MFHI) X(MFLO) X(MTHI) X(MTLO) X(MULT) X(MULTU) X(DIV) X(DIVU)                                          \
    X(LB) X(LBU) X(LH) X(LHU) X(LW) X(LWL) X(LWR) X(SB) X(SH) X(SW) X(SWL) X(SWR)

#define BRANCH_OPERATIONS(X) X(BEQ) X(BNE) X(BLEZ) X(BGTZ) X(BLTZ) X(BGEZ) X(J) X(JAL) X(JR) X(JALR)

enum OpKind : unsigned char {
#define X(name) DO_##name,
    PLAIN_OPERATIONS(X)
    BRANCH_OPERATIONS(X)
#undef X
    DO_NEXT_BLOCK, // follows a block's last instruction
    DO_ASIDE,      // step.cpp runs the instruction, then fast.cpp continues; for the geometry engine
    DO_ODD,        // fast.cpp stops before the instruction
    OP_KINDS,
    // Added to the kind of a cache line's last instruction, because the next instruction has to be fetched.
    AT_LINE_END = OP_KINDS
};
// clang-format on
inline OpKind base_kind(OpKind kind) { return kind >= AT_LINE_END ? (OpKind)(kind - AT_LINE_END) : kind; }
inline bool is_branch(OpKind kind) { return base_kind(kind) >= DO_BEQ && base_kind(kind) <= DO_JALR; }
inline bool is_ram_load(OpKind kind) { return base_kind(kind) >= DO_LB && base_kind(kind) <= DO_LWR; }
inline bool waits_for_hi_lo(OpKind kind) { return base_kind(kind) == DO_MFHI || base_kind(kind) == DO_MFLO; }
