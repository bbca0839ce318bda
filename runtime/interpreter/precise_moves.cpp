// Reports to precise geometry what an interpreted instruction has moved.
#include "runtime/interpreter/interpreter_local.h"

#include "runtime/memory/memory.h"

static bool is_arithmetic(Instruction i) {
    if (i.opcode() != OP_SPECIAL) return i.opcode() >= OP_ADDI && i.opcode() <= OP_LUI;
    const u32 f = i.function();
    return f <= FN_SRAV || (f >= FN_MFHI && f <= FN_MTLO) || f >= FN_ADD;
}

void interpreter_note_moves(CPUState* ctx, const MovedValues& m) {
    const Instruction i = m.instruction;
    const u32 op = i.opcode(), f = i.function();
    if (is_load(i)) return psx_pgxp_load(ctx, i.word, m.address, m.loaded);
    if (op == OP_LWC2 || op == OP_SWC2) {
        u32 word = 0;
        psx_peek_word(m.address, &word);
        return psx_pgxp_cop2(ctx, i.word, word, m.address);
    }
    if (is_store(i)) return psx_pgxp_store(ctx, i.word, m.address, op == OP_SB ? u8(m.b) : op == OP_SH ? u16(m.b) : m.b);
    if (op == OP_COP2 && !is_gte_command(i)) return psx_pgxp_cop2(ctx, i.word, ctx->gpr[i.rt()], 0);
    if (op == OP_SPECIAL && f >= FN_MULT && f <= FN_DIVU) return psx_pgxp_muldiv(ctx, i.word, ctx->hi, ctx->lo, m.a, m.b);
    if (!is_arithmetic(i)) return;
    if (op != OP_SPECIAL) return psx_pgxp_alu(ctx, i.word, ctx->gpr[i.rt()], m.a, 0);
    if (f <= FN_SRA) return psx_pgxp_alu(ctx, i.word, ctx->gpr[i.rd()], m.b, i.shift());
    if (f <= FN_SRAV) return psx_pgxp_alu(ctx, i.word, ctx->gpr[i.rd()], m.b, m.a);
    if (f == FN_MTHI || f == FN_MTLO) return psx_pgxp_alu(ctx, i.word, m.a, m.a, 0);
    psx_pgxp_alu(ctx, i.word, ctx->gpr[i.rd()], m.a, m.b);
}
