#include "translator/instructions.h"

#include "runtime/include/translated_code.h"

enum : u32 { RA = 31 };

std::string InstructionWriter::stop(u32 n) const {
    if (part_.has_slot() && n + 1 == part_.count) n--;
    return locals_.stop(at(n), address(n), paid_early(n));
}

u32 InstructionWriter::paid_early(u32 n) const {
    for (u32 k = lost_from_; k <= n; k++)
        if (!at(k).shadow.slots || at(k).shadow.pending) return 0;
    return n < lost_from_ ? 0 : all_.lost_by_fetch(part_, n);
}

// --- Memory ---

static u32 size_of(Instruction i) {
    switch (i.opcode()) {
    case OP_LB:
    case OP_LBU:
    case OP_SB: return 1;
    case OP_LH:
    case OP_LHU:
    case OP_SH: return 2;
    }
    return 4;
}
static bool is_unaligned(Instruction i) {
    return i.opcode() == OP_LWL || i.opcode() == OP_LWR || i.opcode() == OP_SWL || i.opcode() == OP_SWR;
}

// Returns the accessed memory in C: RAM_WORD(a) and the like, or AT_WORD(...) within a group (translator/reaches.h).
static std::string place(Instruction i, const Reach* reach, const char* memory) {
    const char* size = size_of(i) == 1 ? "BYTE" : size_of(i) == 2 ? "HALF" : "WORD";
    if (reach) return format("AT_%s(m%u, %d)", size, reach->base, (i32)i.signed_immediate() - reach->low);
    return format("%s_%s(a%s)", memory, size, is_unaligned(i) ? " & ~3u" : "");
}

void InstructionWriter::compute_address(Text& c, Instruction i) {
    c.line("a = " + read(i.rs()) + format(" + 0x%Xu;", i.signed_immediate()));
}

// Called for each access of a group. Before the first one, writes a check that all of them are to RAM.
void InstructionWriter::check_reach(Text& c, u32 n, const Reach& reach) {
    locals_.use_base(reach.base);
    if (reach.first != n) return;
    std::string base = read(reach.base);
    auto at_offset = [&](i32 offset) { return format("%s + 0x%Xu", base.c_str(), (u32)offset); };
    std::string low = at_offset(reach.low), high = at_offset(reach.high);
    c.line("if (RARELY(psx_may_leave_ram(%s, %s, %u))) %s", low.c_str(), high.c_str(), reach.align, stop(n).c_str());
    c.line("m%u = g_psx_ram + ((%s) & g_psx_ram_mask);", reach.base, low.c_str());
    if (reach.has_stores)
        c.line("w%u = IS_WATCHED(%s) | IS_WATCHED(%s);", reach.base, at_offset(reach.store_low).c_str(),
               at_offset(reach.store_high).c_str());
}

void InstructionWriter::load(Text& c, u32 n, Instruction i) {
    u32 align = is_unaligned(i) ? 0 : size_of(i) - 1;
    const Reach* reach = reaches_.of(n);
    bool is_to_scratchpad = all_.is_to_scratchpad(address(n));
    if (reach) {
        check_reach(c, n, *reach);
    } else {
        compute_address(c, i);
        const char* condition = is_to_scratchpad ? "!IS_SCRATCHPAD(a, %u)" : "a & (OUTSIDE_RAM_BITS | %u)";
        c.line("if (RARELY(" + format(condition, align) + ")) " + stop(n));
    }
    std::string value = place(i, reach, is_to_scratchpad ? "SCRATCHPAD" : "RAM");
    switch (i.opcode()) {
    case OP_LB: value = "(u32)(i8)" + value; break;
    case OP_LH: value = "(u32)(i16)" + value; break;
    case OP_LWL: value = format("psx_lwl(%s, %s, a)", read(i.rt()).c_str(), value.c_str()); break;
    case OP_LWR: value = format("psx_lwr(%s, %s, a)", read(i.rt()).c_str(), value.c_str()); break;
    case OP_LWC2: wait_for_engine(c, n); return set_engine(c, i.rt(), value);
    case OP_LW: {
        std::string from = reach ? read(i.rs()) + format(" + 0x%Xu", i.signed_immediate()) : "a";
        if (all_.carries_word(address(n))) c.line("if (RARELY(g_pgxp_active)) pgxp_follow_load(%u, %s);", i.rt(), from.c_str());
    }
    }
    locals_.write(c, i.rt(), value);
}

void InstructionWriter::store(Text& c, u32 n, Instruction i) {
    u32 size = size_of(i);
    std::string value = i.opcode() == OP_SWC2 ? format("ctx->gte_data[%u]", i.rt()) : read(i.rt());
    const Reach* reach = reaches_.of(n);
    std::string to = "a", is_odd = format("RARELY(a & (OUTSIDE_RAM_BITS | %u)) || RARELY(IS_WATCHED(a))", size - 1);
    if (reach) {
        check_reach(c, n, *reach);
        to = read(i.rs()) + format(" + 0x%Xu", i.signed_immediate());
        is_odd = format("RARELY(w%u)", reach->base);
    } else {
        compute_address(c, i);
    }
    if (i.opcode() == OP_SWC2) wait_for_engine(c, n);
    if (is_unaligned(i)) {
        const char* side = i.opcode() == OP_SWL ? "l" : "r";
        c.line("if (RARELY(a & OUTSIDE_RAM_BITS)) " + stop(n));
        value = format("psx_sw%s(RAM_WORD(a & ~3u), %s, a)", side, value.c_str());
        to = "a & ~3u";
        is_odd = "RARELY(IS_WATCHED(a))";
    }
    const char* cast = size == 1 ? "(u8)" : size == 2 ? "(u16)" : "";
    if (all_.is_to_scratchpad(address(n)) && !is_unaligned(i)) {
        c.line("if (IS_SCRATCHPAD(a, %u)) {", size - 1);
        c.line("    " + place(i, nullptr, "SCRATCHPAD") + " = " + cast + value + ";");
        c.line("} else if (" + is_odd + ") {");
    } else {
        c.line("if (" + is_odd + ") {");
    }
    c.line("    if (!psx_store_slow(%s, %s, %u, 0x%08Xu)) %s", to.c_str(), value.c_str(), size, address(n), stop(n).c_str());
    c.line("} else {");
    c.line("    " + place(i, reach, "RAM") + " = " + cast + value + ";");
    c.line("}");
    // The word is a position on the screen. Precise geometry remembers where the guest stores it.
    if (i.opcode() == OP_SWC2 && i.rt() >= 12 && i.rt() <= 15)
        c.line("if (RARELY(g_pgxp_active)) gte_precision_store_word(%s, %u);", to.c_str(), i.rt());
    // Precise geometry follows words that are passed on unchanged (translator/carried.h).
    if (i.opcode() != OP_SW || !all_.carries_word(address(n))) return;
    c.line("if (RARELY(g_pgxp_active) && pgxp_follow_store(%u, %s))", i.rt(), to.c_str());
    c.line("    pgxp_hooks_table.store(ctx, 0x%08Xu, %s, %s);", i.word, to.c_str(), value.c_str());
}

// --- Multiplier and divider ---

// Returns a C expression for `left` after the instruction's own cycle, which is when the multiplier and the geometry engine see
// it.
std::string InstructionWriter::time_after(u32 n) const {
    u32 cycles = at(n + 1).cycles;
    bool is_from_ram = all_.at(address(n)).opcode() == OP_LWC2 && !all_.is_to_scratchpad(address(n));
    bool is_early_still = is_early(at(n)) && n + 1 < part_.count;
    if (is_from_ram) cycles -= RAM_LATENCY - 1 + (at(n).shadow.pending ? 0 : 2);
    const u32 paid = paid_early(n + 1);
    return format("left - %u", cycles) + (is_early_still ? format(" - psx_early(shadow, %u)", n + 1) : "") +
           (paid ? format(" + (shadow ? %u : 0)", paid) : "");
}

void InstructionWriter::start_calculation(Text& c, u32 n, const std::string& latency) {
    locals_.write(c, READY, time_after(n) + " - (i32)" + latency);
    is_result_there_ = false;
}

void InstructionWriter::wait_for_result(Text& c, u32 n) {
    if (!is_result_there_) {
        c.line("wait = psx_result_wait(%s - %s);", time_after(n).c_str(), read(READY).c_str());
        c.line("left -= wait;");
    } else if (part_.ends_waiting) {
        c.line("wait = 0;");
    }
    is_result_there_ = true;
}

void InstructionWriter::multiply(Text& c, u32 n, Instruction i) {
    bool is_signed = i.function() == FN_MULT;
    std::string a = read(i.rs()), b = read(i.rt());
    const char* factor = is_signed ? "(i64)(i32)" : "(u64)";
    c.line("product = (u64)(%s%s * %s%s);", factor, a.c_str(), factor, b.c_str());
    start_calculation(c, n, format(is_signed ? "psx_mult_latency_s((i32)%s)" : "psx_mult_latency_u(%s)", a.c_str()));
    locals_.write(c, LO, "(u32)product");
    locals_.write(c, HI, "(u32)(product >> 32)");
}

// --- Geometry engine ---

void InstructionWriter::check_engine(Text& c, u32 n) {
    if (!has_engine_) c.line("if (RARELY(!psx_has_gte(ctx))) " + stop(n));
    has_engine_ = true;
}

void InstructionWriter::wait_for_engine(Text& c, u32 n) {
    check_engine(c, n);
    if (!is_engine_done_) c.line("left -= psx_gte_busy(ctx, " + time_after(n) + ");");
    is_engine_done_ = true;
}

// Writes to a register of the geometry engine. Most registers simply hold what is written; the third element of a vector has
// only 16 bits.
void InstructionWriter::set_engine(Text& c, u32 reg, const std::string& value) {
    enum : u32 { PLAIN = 0x0FF03055, HALVES = 0x2A };
    if (PLAIN >> reg & 1) {
        c.line(format("ctx->gte_data[%u] = ", reg) + value + ";");
    } else if (HALVES >> reg & 1) {
        c.line(format("ctx->gte_data[%u] = (u32)(i16)", reg) + value + ";");
    } else {
        c.line(format("gte_write_data(ctx, %u, ", reg) + value + ");");
    }
}

void InstructionWriter::coprocessor2(Text& c, u32 n, Instruction i) {
    bool is_control = i.rs() & 2;
    if (is_gte_command(i)) {
        check_engine(c, n);
        c.line("left -= psx_gte_command(ctx, %s, 0x%Xu);", time_after(n).c_str(), i.word & 0x1FFFFFF);
        is_engine_done_ = false;
    } else if (i.rs() & 4) {
        wait_for_engine(c, n);
        if (!is_control) return set_engine(c, i.rd(), read(i.rt()));
        c.line("gte_write_ctrl(ctx, %u, %s);", i.rd(), read(i.rt()).c_str());
    } else {
        // After a wait for a result, the next instructions are free for as long as the wait took. If the next part can't
        // account for that, the interpreter takes over.
        check_engine(c, n);
        if (part_.ends_reading_engine && n + 1 == part_.count) {
            c.line("wait = psx_gte_busy(ctx, " + time_after(n) + ");");
            c.line("left -= wait;");
        } else if (!is_engine_done_) {
            c.line("if (psx_gte_busy(ctx, " + time_after(n) + ")) " + stop(n));
        }
        is_engine_done_ = true;
        locals_.write(c, i.rt(), format("ctx->gte_%s[%u]", is_control ? "ctrl" : "data", i.rd()));
        if (all_.carries_word(address(n)))
            c.line("if (RARELY(g_pgxp_active)) pgxp_hooks_table.cop2(ctx, 0x%08Xu, %s, 0);", i.word, read(i.rt()).c_str());
    }
}

// --- Arithmetic ---

// Writes an addition or subtraction that stops on overflow, because that may cause an exception.
void InstructionWriter::add(Text& c, u32 n, const char* operation, u32 to, const std::string& a, const std::string& b) {
    c.line("if (RARELY(__builtin_%s_overflow((i32)%s, (i32)%s, &sum))) %s", operation, a.c_str(), b.c_str(), stop(n).c_str());
    locals_.write(c, to, "(u32)sum");
}

// Returns a C expression for the register, or "" if the instruction doesn't read it. Unused fields may name any register.
std::string InstructionWriter::operand(Instruction i, u32 reg) {
    return !reg || (read_registers(i) >> reg & 1) ? read(reg) : "";
}

void InstructionWriter::special(Text& c, u32 n, Instruction i) {
    std::string a = operand(i, i.rs()), b = operand(i, i.rt()), shift = std::to_string(i.shift());
    auto set = [&](const std::string& value) { locals_.write(c, i.rd(), value); };
    auto move = [&](const std::string& value) {
        set(value);
        if (all_.carries_word(address(n)))
            c.line("if (RARELY(g_pgxp_active)) g_pgxp_registers[%u] = g_pgxp_registers[%u];", i.rd(), i.rs() | i.rt());
    };
    switch (i.function()) {
    case FN_SLL: return set(i.shift() ? b + " << " + shift : b);
    case FN_SRL: return set(b + " >> " + shift);
    case FN_SRA: return set("(u32)((i32)" + b + " >> " + shift + ")");
    case FN_SLLV: return set(b + " << (" + a + " & 31)");
    case FN_SRLV: return set(b + " >> (" + a + " & 31)");
    case FN_SRAV: return set("(u32)((i32)" + b + " >> (" + a + " & 31))");
    case FN_MFHI:
    case FN_MFLO: wait_for_result(c, n); return set(read(i.function() == FN_MFHI ? HI : LO));
    case FN_MTHI: return locals_.write(c, HI, a);
    case FN_MTLO: return locals_.write(c, LO, a);
    case FN_MULT:
    case FN_MULTU: return multiply(c, n, i);
    case FN_DIV:
    case FN_DIVU:
        c.line("psx_divide%s(%s, %s, &lo, &hi);", i.function() == FN_DIV ? "" : "_unsigned", a.c_str(), b.c_str());
        locals_.wrote(bit(HI) | bit(LO));
        return start_calculation(c, n, "DIVIDE_LATENCY");
    case FN_ADD: return add(c, n, "add", i.rd(), a, b);
    case FN_SUB: return add(c, n, "sub", i.rd(), a, b);
    case FN_ADDU:
        if (i.rt() == 0) return move(a);
        if (i.rs() == 0) return move(b);
        return set(a + " + " + b);
    case FN_SUBU: return set(a + " - " + b);
    case FN_AND: return set(a + " & " + b);
    case FN_OR: return i.rt() == 0 ? move(a) : set(a + " | " + b);
    case FN_XOR: return set(a + " ^ " + b);
    case FN_NOR: return set("~(" + a + " | " + b + ")");
    case FN_SLT: return set("(i32)" + a + " < (i32)" + b);
    case FN_SLTU: return set(a + " < " + b);
    }
}

void InstructionWriter::immediate(Text& c, u32 n, Instruction i) {
    std::string a = operand(i, i.rs()), zero_extended = format("0x%Xu", i.immediate());
    std::string sign_extended = format("0x%Xu", i.signed_immediate());
    auto set = [&](const std::string& value) { locals_.write(c, i.rt(), value); };
    switch (i.opcode()) {
    case OP_ADDI: return add(c, n, "add", i.rt(), a, sign_extended);
    case OP_ADDIU: return set(i.rs() ? a + " + " + sign_extended : sign_extended);
    case OP_SLTI: return set("(i32)" + a + " < (i32)" + sign_extended);
    case OP_SLTIU: return set(a + " < " + sign_extended);
    case OP_ANDI: return set(a + " & " + zero_extended);
    case OP_ORI: return set(i.rs() ? a + " | " + zero_extended : zero_extended);
    case OP_XORI: return set(a + " ^ " + zero_extended);
    case OP_LUI: return set(format("0x%Xu", i.immediate() << 16));
    }
}

void InstructionWriter::write(Text& c, u32 n) {
    Instruction i = all_.at(address(n));
    if (i.word == 0) return;
    if (is_load(i) || i.opcode() == OP_LWC2) return load(c, n, i);
    if (is_store(i)) return store(c, n, i);
    if (i.opcode() == OP_COP2) return coprocessor2(c, n, i);
    if (i.opcode() == OP_COP0) return locals_.write(c, i.rt(), format("ctx->cop0[%u]", i.rd()));
    if (i.opcode() == OP_SPECIAL) return special(c, n, i);
    immediate(c, n, i);
}

// --- Branches ---

std::string InstructionWriter::decide(Text& c, u32 n) {
    if (part_.end == End::JUMP) return "";
    Instruction i = all_.at(address(n));
    std::string a = operand(i, i.rs()), b = operand(i, i.rt());
    auto link = [&](u32 reg) { locals_.write(c, reg, format("0x%08Xu", part_.end_address())); };
    std::string condition;
    switch (i.opcode()) {
    case OP_SPECIAL:
        c.line("target = %s;", a.c_str());
        c.line("if (RARELY(target & 3)) %s", stop(n).c_str());
        if (i.function() == FN_JALR) link(i.rd());
        return "";
    case OP_JAL: link(RA); return "";
    case OP_REGIMM:
        if (i.rt() & 16) link(RA);
        if (part_.end == End::CALL) return "";
        condition = "(i32)" + a + (i.rt() & 1 ? " >= 0" : " < 0");
        break;
    case OP_BEQ: condition = a + " == " + b; break;
    case OP_BNE: condition = a + " != " + b; break;
    case OP_BLEZ: condition = "(i32)" + a + " <= 0"; break;
    case OP_BGTZ: condition = "(i32)" + a + " > 0"; break;
    }
    c.line("taken = " + condition + ";");
    return "taken";
}
