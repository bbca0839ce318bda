#include "translator/emit.h"

#include "translator/loops.h"

#include "runtime/include/translated_code.h"

#include <algorithm>
#include <cstdarg>
#include <set>

namespace {

enum : u32 { RA = 31 };

// The C text of one place in the function.
class Text {
public:
    __attribute__((format(printf, 2, 3))) void line(const char* format, ...) {
        char buffer[512];
        va_list args;
        va_start(args, format);
        vsnprintf(buffer, sizeof buffer, format, args);
        va_end(args);
        text.append(4 * (1 + depth), ' ').append(buffer).append("\n");
    }
    void open(const std::string& condition) {
        text.append(4 * (1 + depth), ' ').append("if (" + condition + ") {\n");
        depth++;
    }
    void close() {
        depth--;
        line("}");
    }
    std::string text;
    u32 depth = 0;
};

std::string format(const char* format, ...) __attribute__((format(printf, 1, 2)));
std::string format(const char* format, ...) {
    char buffer[512];
    va_list args;
    va_start(args, format);
    vsnprintf(buffer, sizeof buffer, format, args);
    va_end(args);
    return buffer;
}

std::string reg(u32 n) {
    return n == 0 ? "0u" : n == HI ? "hi" : n == LO ? "lo" : n == READY ? "ready" : format("r%u", n);
}
std::string in_context(u32 n) { return n == HI ? "ctx->hi" : n == LO ? "ctx->lo" : format("ctx->gpr[%u]", n); }

u32 pack(LoadShadow shadow) {
    if (shadow.is_none()) return 0;
    return (u32)shadow.reg << (SHADOW_REG + 1) | shadow.slots | (shadow.pending ? (u32)SHADOW_PENDING : 0);
}

// How the guest leaves a part: in a shadow known now, or in the one that `shadow` holds then.
struct Leaving {
    bool is_known;
    LoadShadow shadow;
};

// The same part is written up to four times, for what is known on the way in.
struct Version {
    u32 start;
    bool in_shadow; // of an earlier load
    bool again;     // in a loop's second pass or a later one
    friend auto operator<=>(const Version&, const Version&) = default;
};

class FunctionWriter {
public:
    FunctionWriter(const Image& image, const Routine& routine, const std::string& name)
        : all_(image, routine), loops_(find_loops(all_)), routine_(routine), name_(name) {
        places_.push_back(format("{0x%08Xu, 0, SINCE_LOAD, 0, 0, 0}", routine.entry));
    }

    std::string write() {
        Text start = write_start(), enter = write_entries();
        while (!wanted_.empty()) {
            Version version = *wanted_.begin();
            wanted_.erase(wanted_.begin());
            if (!texts_.count(version)) write_part(version);
        }
        return assemble(start, enter);
    }

private:
    // --- Places to stop at ---

    // In front of the instruction at `now`.
    u32 place_at(const Moment& now) {
        std::string since = is_early(now) ? std::to_string(now.n) : "SINCE_LOAD";
        places_.push_back(format("{0x%08Xu, %u, %s, %u, %u, %u}", part_->start + 4 * now.n, now.cycles, since.c_str(),
                                 now.shadow.reg, now.shadow.slots, now.shadow.pending));
        return (u32)places_.size() - 1;
    }

    // Where the registers are written back that may have changed by now. `in_shadow`: of an earlier load, in `shadow`.
    std::string stop_label(Registers changed, bool in_shadow) {
        return format("stop_%llx%s", (unsigned long long)changed, in_shadow ? "_in_shadow" : "");
    }
    std::string jump_to_stop(bool in_shadow) {
        hold(changed_);
        stops_.insert({changed_, in_shadow});
        return "goto " + stop_label(changed_, in_shadow);
    }
    std::string stop(const Moment& now) {
        return format("{ at = %u; %s; }", place_at(now), jump_to_stop(is_early(now)).c_str());
    }

    // --- Registers ---

    // Local variables must hold these now; those that no instruction before has written are read at the start.
    void hold(Registers registers) { read_at_start_ |= registers & ~held_; }
    std::string read(u32 n) {
        hold(bit(n));
        return reg(n);
    }
    void write(Text& c, u32 n, const std::string& value) {
        if (n) c.line("%s = %s;", reg(n).c_str(), value.c_str());
        held_ |= bit(n);
        changed_ |= bit(n);
    }
    void write_back(Text& c, Registers registers) {
        hold(registers);
        for (u32 n = 1; n < READY; n++)
            if (registers & bit(n)) c.line("%s = %s;", in_context(n).c_str(), reg(n).c_str());
        if (registers & bit(READY)) c.line("psx_result_due(ctx, ready);");
    }
    static void read_all(Text& c, Registers registers) {
        for (u32 n = 1; n < READY; n++)
            if (registers & bit(n)) c.line("%s = %s;", reg(n).c_str(), in_context(n).c_str());
        if (registers & bit(READY)) c.line("ready = psx_result_ready(ctx);");
    }

    // --- Instructions ---

    // The moment at which a function stops that finds this instruction odd; in a delay slot that is the branch.
    const Moment& stop_moment(const Moment& now) const { return part_->moments[now.n - in_slot_]; }

    void load(Text& c, const Moment& now, Instruction i) {
        static const struct {
            u32 opcode, align;
            const char* value;
        } kinds[] = {{OP_LB, 0, "(u32)(i8)RAM_BYTE(a)"},  {OP_LBU, 0, "RAM_BYTE(a)"},
                     {OP_LH, 1, "(u32)(i16)RAM_HALF(a)"}, {OP_LHU, 1, "RAM_HALF(a)"},
                     {OP_LW, 3, "RAM_WORD(a)"},           {OP_LWL, 0, "psx_lwl(%s, RAM_WORD(a & ~3u), a)"},
                     {OP_LWR, 0, "psx_lwr(%s, RAM_WORD(a & ~3u), a)"}};
        auto& kind = *std::find_if(std::begin(kinds), std::end(kinds), [&](auto& k) { return k.opcode == i.opcode(); });
        c.line("a = %s + 0x%Xu;", read(i.rs()).c_str(), i.signed_immediate());
        std::string leave = stop(stop_moment(now));
        c.line("if (RARELY(a & (ODD_ADDRESS | %u))) %s", kind.align, leave.c_str());
        uses_address_ = true;
        if (!i.rt()) return;
        std::string value = kind.value;
        if (size_t at = value.find("%s"); at != std::string::npos) value.replace(at, 2, read(i.rt()));
        write(c, i.rt(), value);
    }

    void store(Text& c, const Moment& now, Instruction i) {
        u32 op = i.opcode(), size = op == OP_SB ? 1 : op == OP_SH ? 2 : 4;
        const char* name = size == 1 ? "RAM_BYTE" : size == 2 ? "RAM_HALF" : "RAM_WORD";
        std::string value = read(i.rt());
        c.line("a = %s + 0x%Xu;", read(i.rs()).c_str(), i.signed_immediate());
        if (op == OP_SWL || op == OP_SWR)
            value = format("psx_%s(RAM_WORD(a & ~3u), %s, a)", op == OP_SWL ? "swl" : "swr", value.c_str());
        std::string leave = stop(stop_moment(now));
        u32 align = op == OP_SWL || op == OP_SWR ? 0 : size - 1;
        const char* where = op == OP_SWL || op == OP_SWR ? "a & ~3u" : "a";
        c.line("if (RARELY(a & (ODD_ADDRESS | %u))) %s", align, leave.c_str());
        c.line("if (RARELY(IS_WATCHED(a))) {");
        c.line("    if (!psx_store_watched(%s, %s, %u, 0x%08Xu)) %s", where, value.c_str(), size,
               part_->start + 4 * now.n, leave.c_str());
        c.line("} else {");
        c.line("    %s(%s) = %s%s;", name, where, size == 1 ? "(u8)" : size == 2 ? "(u16)" : "", value.c_str());
        c.line("}");
        uses_address_ = true;
    }

    // `left` as the multiplier sees it: behind the instruction.
    std::string time_behind(const Moment& now) {
        const Moment& next = part_->moments[now.n + 1];
        bool is_early_still = is_early(next) && next.n < part_->count;
        std::string early = is_early_still ? format(" - psx_early(shadow, %u)", next.n) : "";
        return format("left - %u%s", next.cycles, early.c_str());
    }

    // --- Multiplier and divider ---

    void start_calculation(Text& c, const Moment& now, const std::string& latency) {
        write(c, READY, time_behind(now) + " - (i32)" + latency);
        is_result_there_ = false;
    }

    void wait_for_result(Text& c, const Moment& now) {
        if (!is_result_there_) {
            c.line("wait = psx_result_wait(%s - %s);", time_behind(now).c_str(), read(READY).c_str());
            c.line("left -= wait;");
        } else if (part_->ends_waiting) {
            c.line("wait = 0;");
        }
        is_result_there_ = uses_wait_ = true;
    }

    // Overflow may be an exception.
    void add(Text& c, const Moment& now, const char* operation, u32 to, const std::string& a, const std::string& b) {
        c.line("if (RARELY(__builtin_%s_overflow((i32)%s, (i32)%s, &sum))) %s", operation, a.c_str(), b.c_str(),
               stop(stop_moment(now)).c_str());
        uses_sum_ = true;
        write(c, to, "(u32)sum");
    }

    void special(Text& c, const Moment& now, Instruction i) {
        std::string a = read(i.rs()), b = read(i.rt());
        const char *x = a.c_str(), *y = b.c_str();
        u32 rd = i.rd(), shift = i.shift();
        auto multiply = [&](const char* type, const char* wide, const char* latency) {
            c.line("product = (u64)((%s)(%s)%s * (%s)%s);", wide, type, x, type, y);
            start_calculation(c, now, format(latency, x, x));
            write(c, LO, "(u32)product");
            write(c, HI, "(u32)(product >> 32)");
            uses_product_ = true;
        };
        auto divide = [&](const char* function) {
            c.line("%s(%s, %s, &lo, &hi);", function, x, y);
            start_calculation(c, now, "DIVIDE_LATENCY");
            held_ |= bit(HI) | bit(LO);
            changed_ |= bit(HI) | bit(LO);
        };
        switch (i.function()) {
        case FN_SLL: return write(c, rd, shift ? format("%s << %u", y, shift) : b);
        case FN_SRL: return write(c, rd, format("%s >> %u", y, shift));
        case FN_SRA: return write(c, rd, format("(u32)((i32)%s >> %u)", y, shift));
        case FN_SLLV: return write(c, rd, format("%s << (%s & 31)", y, x));
        case FN_SRLV: return write(c, rd, format("%s >> (%s & 31)", y, x));
        case FN_SRAV: return write(c, rd, format("(u32)((i32)%s >> (%s & 31))", y, x));
        case FN_MFHI: wait_for_result(c, now); return write(c, rd, read(HI));
        case FN_MFLO: wait_for_result(c, now); return write(c, rd, read(LO));
        case FN_MTHI: return write(c, HI, a);
        case FN_MTLO: return write(c, LO, a);
        case FN_MULT: return multiply("i32", "i64", "psx_mult_latency(%s ^ (u32)((i32)%s >> 31))");
        case FN_MULTU: return multiply("u32", "u64", "psx_mult_latency(%s)");
        case FN_DIV: return divide("psx_divide");
        case FN_DIVU: return divide("psx_divide_unsigned");
        case FN_ADD: return add(c, now, "add", rd, a, b);
        case FN_SUB: return add(c, now, "sub", rd, a, b);
        case FN_ADDU: return write(c, rd, i.rt() == 0 ? a : i.rs() == 0 ? b : format("%s + %s", x, y));
        case FN_SUBU: return write(c, rd, format("%s - %s", x, y));
        case FN_AND: return write(c, rd, format("%s & %s", x, y));
        case FN_OR: return write(c, rd, i.rt() == 0 ? a : format("%s | %s", x, y));
        case FN_XOR: return write(c, rd, format("%s ^ %s", x, y));
        case FN_NOR: return write(c, rd, format("~(%s | %s)", x, y));
        case FN_SLT: return write(c, rd, format("(i32)%s < (i32)%s", x, y));
        case FN_SLTU: return write(c, rd, format("%s < %s", x, y));
        }
    }

    void instruction(Text& c, const Moment& now, Instruction i) {
        if (i.word == 0) return;
        u32 rt = i.rt(), imm = i.signed_immediate();
        if (is_load(i)) return load(c, now, i);
        if (i.opcode() == OP_SPECIAL) return special(c, now, i);
        if (i.opcode() >= OP_SB) return store(c, now, i);
        std::string a = read(i.rs());
        const char* x = a.c_str();
        switch (i.opcode()) {
        case OP_ADDI: return add(c, now, "add", rt, a, format("0x%Xu", imm));
        case OP_ADDIU: return write(c, rt, i.rs() ? format("%s + 0x%Xu", x, imm) : format("0x%Xu", imm));
        case OP_SLTI: return write(c, rt, format("(i32)%s < %d", x, (i32)imm));
        case OP_SLTIU: return write(c, rt, format("%s < 0x%Xu", x, imm));
        case OP_ANDI: return write(c, rt, format("%s & 0x%Xu", x, i.immediate()));
        case OP_ORI: return write(c, rt, i.rs() ? format("%s | 0x%Xu", x, i.immediate()) : format("0x%Xu", i.immediate()));
        case OP_XORI: return write(c, rt, format("%s ^ 0x%Xu", x, i.immediate()));
        case OP_LUI: return write(c, rt, format("0x%Xu", i.immediate() << 16));
        }
    }

    // --- The instruction cache inside of a part ---

    void fetch_line(Text& c, const Moment& now) {
        u32 address = part_->start + 4 * now.n;
        if (is_fetched_for_certain(version_, address)) return;
        bool is_shadowed = now.shadow.slots && !now.shadow.pending;
        std::string condition = format("RARELY(!psx_is_fetched(0x%08Xu))", address);
        if (is_shadowed && in_slot_) {
            c.line("if (%s) %s", condition.c_str(), stop(stop_moment(now)).c_str());
        } else if (is_shadowed) {
            c.open(condition.c_str());
            c.line("u32 fill = psx_fetch_line(0x%08Xu);", address);
            c.open("fill");
            c.line("left -= %u + (i32)fill;", now.cycles);
            jump(c, *all_.find(address));
            c.close();
            c.close();
        } else if (is_early(now)) {
            c.open(condition.c_str());
            c.line("u32 fill = psx_fetch_line(0x%08Xu);", address);
            c.line("if (fill) { left -= fill + psx_early(shadow, %u); shadow = 0; }", now.n);
            c.close();
        } else {
            c.line("if (%s) left -= psx_fetch_line(0x%08Xu);", condition.c_str(), address);
        }
    }

    // --- Going on elsewhere ---

    // Labels: where a part begins, where its first instruction still has to be fetched, and where shadows are over.
    enum Label : char { BEGIN = 'L', FETCH = 'F', JOIN = 'J' };
    static std::string label(Label kind, Version version) {
        char letter = kind == BEGIN && version.in_shadow ? 'S' : (char)kind;
        return format("%c_%08X%s", letter, version.start, version.again ? "_again" : "");
    }

    const Loop* loop_of(u32 address) const {
        for (const Loop& loop : loops_)
            if (loop.contains(address)) return &loop;
        return nullptr;
    }
    // The version of a part that the one being written leads to.
    Version next_version(const Part& part, bool in_shadow) const {
        const Loop* loop = loop_of(part.start);
        if (!loop || !part_ || !loop->contains(part_->start)) return {part.start, in_shadow, false};
        return {part.start, in_shadow, (again_ && loop == loop_of(part_->start)) || begins_again_};
    }
    // A pass is over that may have fetched everything for the next one.
    const Loop* loop_that_begins_again(const Part& part) const {
        const Loop* loop = part_ ? loop_of(part.start) : nullptr;
        bool is_back = loop && part.start == loop->head && loop->contains(part_->start);
        return is_back && !(again_ && loop == loop_of(part_->start)) ? loop : nullptr;
    }
    static std::string has_all_lines(const Loop& loop) {
        std::string all;
        for (auto [line, address] : loop.lines) all += format("%spsx_is_fetched(0x%08Xu)", all.empty() ? "" : " && ", address);
        return all;
    }
    bool is_fetched_for_certain(Version version, u32 address) const {
        return version.again && loop_of(version.start)->has_fetched(address);
    }

    void jump(Text& c, const Part& part, bool in_shadow = false) {
        Version version = next_version(part, in_shadow);
        wanted_.insert(version);
        c.line("goto %s;", label(BEGIN, version).c_str());
    }
    void jump_and_fetch(Text& c, const Part& part) {
        Version version = next_version(part, false);
        if (!is_cached(part.start) || is_fetched_for_certain(version, part.start)) return jump(c, part);
        fetches_.insert(version);
        wanted_.insert(version);
        c.line("goto %s;", label(FETCH, version).c_str());
    }

    // Whether it matters to the part that it was entered in a load's shadow, beyond the cycles that this saves. Such parts
    // are there twice, or their first instructions at least: most of the time no shadow reaches them.
    bool feels_shadow(const Part& part) const {
        if (part.is_thin || part.ends_waiting) return true;
        for (u32 n = 0; n < part.count && part.moments[n].is_early(); n++) {
            Instruction i = all_.at(part.start + 4 * n);
            bool starts_calculating = i.opcode() == OP_SPECIAL && (i.function() & ~3u) == FN_MULT;
            bool fetches = n && is_cached(part.start) && (part.start + 4 * n) % 16 == 0;
            if (i.opcode() >= OP_SB || starts_calculating || fetches) return true;
        }
        return false;
    }
    // Right behind another load the first one takes less.
    bool feels_pending_load(const Part& part) const {
        return feels_shadow(part) || (part.count && is_load(all_.at(part.start)));
    }

    // For a shadow that is only known then.
    void arrive(Text& c, const Part& part) {
        if (part.count == 0 || !is_cached(part.start)) {
            c.line("arrival = psx_arrive(left, shadow, 0x%08Xu, %u);", part.start, part.count);
        } else {
            u64 free = 0;
            for (u32 n = 0; n < 32; n++) free |= (u64)(all_.arrival(part, {(u8)n, 4, false}).saved - 1) << 2 * n;
            c.line("arrival = psx_arrive_quickly(left, shadow, 0x%08Xu, %u, 0x%llXull);", part.start, part.count,
                   (unsigned long long)free);
        }
        go_on_behind_arrival(c, part);
    }

    void go_on_behind_arrival(Text& c, const Part& part) {
        c.line("left = (i32)arrival;");
        if (feels_pending_load(part)) {
            c.line("shadow = (u32)(arrival >> 32);");
            c.open(feels_shadow(part) ? "shadow" : "RARELY(shadow & SHADOW_LATE)");
            jump(c, part, true);
            c.close();
        }
        jump(c, part);
    }

    void go_to_part(Text& c, const Part& part, Leaving leaving, bool is_fetched) {
        if (const Loop* loop = begins_again_ ? nullptr : loop_that_begins_again(part)) {
            c.open(has_all_lines(*loop));
            begins_again_ = true;
            go_to_part(c, part, leaving, true);
            begins_again_ = false;
            c.close();
        }
        auto go_clean = [&] { is_fetched ? jump(c, part) : jump_and_fetch(c, part); };
        if (!leaving.is_known) {
            c.open("shadow");
            arrive(c, part);
            c.close();
            return go_clean();
        }
        LoadShadow shadow = leaving.shadow;
        if (shadow.is_none()) return go_clean();
        u32 saved = all_.arrival(part, shadow).saved;
        u32 entered = pack(shadow) | saved << SHADOW_EARLY;
        if (shadow.pending && part.count) entered = (entered & ~(u32)SHADOW_PENDING) | SHADOW_LATE;
        is_fetched |= is_fetched_for_certain(next_version(part, true), part.start);
        bool has_to_fetch = !is_fetched && is_cached(part.start);
        bool is_felt = shadow.pending ? feels_pending_load(part) : feels_shadow(part);
        if (has_to_fetch && shadow.pending) {
            c.line("if (RARELY(!psx_is_fetched(0x%08Xu))) left -= psx_fetch_line(0x%08Xu);", part.start, part.start);
        } else if (has_to_fetch) {
            c.open(format("psx_is_fetched(0x%08Xu)", part.start).c_str());
        }
        if (saved) c.line("left += %u;", saved);
        if (is_felt) {
            c.line("shadow = 0x%Xu;", entered);
            jump(c, part, true);
        } else {
            jump(c, part);
        }
        if (!has_to_fetch || shadow.pending) return;
        c.close();
        jump_and_fetch(c, part);
    }

    std::string flow_to(const std::string& address, Leaving leaving) {
        if (!leaving.is_known) return format("%s | (u64)shadow << 32", address.c_str());
        u32 shadow = pack(leaving.shadow);
        return shadow ? format("%s | 0x%Xull << 32", address.c_str(), shadow) : address;
    }

    // The function is over: the guest goes on at the address.
    void leave(Text& c, const std::string& address, Leaving leaving, bool is_return) {
        write_back(c, changed_);
        if (is_return) {
            c.line("return (PsxFlow){left, %s};", flow_to(address, leaving).c_str());
        } else {
            c.line("return psx_call(ctx, left, %s);", flow_to(address, leaving).c_str());
        }
    }

    void go_to(Text& c, u32 address, Leaving leaving, bool is_fetched = false) {
        if (const Part* part = all_.find(address)) return go_to_part(c, *part, leaving, is_fetched);
        leave(c, format("0x%08Xu", address), leaving, false);
    }

    // --- The end of a part ---

    Leaving settle(Text& c) {
        const Moment& end = part_->end_moment();
        if (end.cycles) c.line("left -= %u;", end.cycles);
        bool is_known = !in_shadow_ || !part_->is_thin;
        if (is_known && (end.shadow.is_none() || !part_->ends_waiting)) return {true, end.shadow};
        if (is_known) {
            c.line("shadow = 0x%Xu;", pack(end.shadow));
        } else if (part_->count) {
            u32 touched = 0;
            for (u32 n = 0; n < part_->count; n++)
                for (u32 r = 1; r < 32; r++) touched |= (u32)touches(all_.at(part_->start + 4 * n), r) << r;
            const char* how = is_cached(part_->start) ? "_quickly" : "";
            std::string mask = *how ? format(", 0x%Xu", touched) : "";
            c.line("if (shadow) shadow = psx_outlive%s(shadow, 0x%08Xu, %u%s);", how, part_->start, part_->count,
                   mask.c_str());
        }
        if (part_->ends_waiting) c.line("if (shadow) shadow = psx_wait_in_shadow(shadow, wait);");
        return {false, {}};
    }

    void call(Text& c, const std::string& target, Leaving leaving) {
        const Part* behind = all_.find(part_->behind());
        if (!behind) return leave(c, target, leaving, false);
        write_back(c, changed_);
        c.line("flow = psx_call(ctx, left, %s);", flow_to(target, leaving).c_str());
        c.line("if (RARELY((u32)flow.next != 0x%08Xu)) return flow;", part_->behind());
        c.line("left = flow.left;");
        c.line("shadow = (u32)(flow.next >> 32);");
        read_all(c, all_.used);
        uses_flow_ = true;
        go_to_part(c, *behind, {false, {}}, false);
    }

    void end_part(Text& c, const std::string& condition) {
        const Part& part = *part_;
        if (part.end == End::ODD) {
            c.line("%s", stop(part.end_moment()).c_str());
            return;
        }
        Leaving leaving = settle(c);
        bool same_line = part.behind() % 16 != 0;
        switch (part.end) {
        case End::FALLS: return go_to(c, part.behind(), leaving, same_line && part.count);
        case End::JUMP:
            return go_to(c, part.target, leaving);
        case End::BRANCH:
            c.open(condition.c_str());
            go_to(c, part.target, leaving);
            c.close();
            return go_to(c, part.behind(), leaving, same_line);
        case End::CALL:
            return call(c, format("0x%08Xu", part.target), leaving);
        case End::JUMP_REG:
        case End::CALL_REG: break;
        case End::ODD: return;
        }
        if (part.end == End::CALL_REG) return call(c, "target", leaving);
        if (!part.table.empty()) {
            c.line("switch (target) {");
            for (u32 target : std::set<u32>(part.table.begin(), part.table.end())) {
                if (!all_.find(target)) continue;
                c.line("case 0x%08Xu:", target);
                c.depth++;
                go_to(c, target, leaving);
                c.depth--;
            }
            c.line("}");
        }
        leave(c, "target", leaving, all_.at(part.behind() - 8).rs() == RA);
    }

    // --- A part ---

    // What a branch decides before its delay slot runs. Returns the condition.
    std::string branch(Text& c, const Moment& now, Instruction i) {
        if (part_->end == End::JUMP) return "";
        std::string a = read(i.rs()), b = i.opcode() == OP_REGIMM ? "0" : read(i.rt());
        const char *x = a.c_str(), *y = b.c_str();
        switch (i.opcode()) {
        case OP_SPECIAL:
            c.line("target = %s;", x);
            c.line("if (RARELY(target & 3)) %s", stop(now).c_str());
            if (i.function() == FN_JALR) write(c, i.rd(), format("0x%08Xu", part_->behind()));
            uses_target_ = true;
            return "";
        case OP_JAL: write(c, RA, format("0x%08Xu", part_->behind())); return "";
        case OP_REGIMM:
            if (i.rt() & 16) write(c, RA, format("0x%08Xu", part_->behind()));
            if (part_->end == End::CALL) return "";
            c.line("taken = (i32)%s %s 0;", x, i.rt() & 1 ? ">=" : "<");
            break;
        case OP_BEQ: c.line("taken = %s == %s;", x, y); break;
        case OP_BNE: c.line("taken = %s != %s;", x, y); break;
        case OP_BLEZ: c.line("taken = (i32)%s <= 0;", x); break;
        case OP_BGTZ: c.line("taken = (i32)%s > 0;", x); break;
        }
        uses_taken_ = true;
        return "taken";
    }

    void write_part(Version version) {
        const Part& part = *all_.find(version.start);
        part_ = &part;
        version_ = version;
        in_shadow_ = version.in_shadow;
        again_ = version.again;
        changed_ = part.changed;
        held_ = part.held;
        is_result_there_ = false;
        Text c;
        std::string condition;
        bool has_slot = part.end != End::FALLS && part.end != End::ODD;
        u32 joins = 0;
        while (part.moments[joins].is_early() && joins < part.count) joins++;
        bool can_join = joins + 2 * has_slot < part.count;
        if (part.looks_at_time) c.line("if (RARELY(left < %d)) %s", (i32)part.longest, stop(part.moments[0]).c_str());
        for (u32 n = 0; n < part.count; n++) {
            const Moment& now = part.moments[n];
            if (can_join && n == joins) {
                if (in_shadow_) {
                    Version main = {part.start, false, again_};
                    c.line("goto %s;", label(JOIN, main).c_str());
                    wanted_.insert(main);
                    texts_[version] = std::move(c.text);
                    return;
                }
                c.text += label(JOIN, version) + ": __attribute__((unused));\n";
            }
            u32 address = part.start + 4 * n;
            Instruction i = all_.at(address);
            in_slot_ = has_slot && n + 1 == part.count;
            if (n && is_cached(address) && address % 16 == 0) fetch_line(c, now);
            if (has_slot && n + 2 == part.count) {
                condition = branch(c, now, i);
            } else {
                instruction(c, now, i);
            }
        }
        in_slot_ = false;
        end_part(c, condition);
        texts_[version] = std::move(c.text);
    }

    // --- The function ---

    // The usual way in: a call.
    Text write_start() {
        Text c;
        go_to_part(c, *all_.find(routine_.entry), {false, {}}, false);
        return c;
    }

    // Where the interpreter or the dispatcher got to.
    Text write_entries() {
        Text c;
        c.line("switch (entry) {");
        for (auto& [address, part] : all_.parts) {
            if (!part.is_entry) continue;
            c.line("case %zu:", entries_.size());
            c.depth++;
            jump(c, part);
            c.depth--;
            entries_.push_back(format("{0x%08Xu, %u}", address, part.count));
        }
        c.line("}");
        return c;
    }

    std::string assemble(const Text& start, const Text& enter) {
        Text c;
        c.text = format("PsxFlow %s(CPUState* ctx, i32 left, u64 next) {\n", name_.c_str());
        if (!stops_.empty()) {
            c.line("static const PsxPlace places[] = {");
            for (const std::string& place : places_) c.line("    %s,", place.c_str());
            c.line("};");
        }
        c.line("static const PsxEntry entries[] = {");
        for (const std::string& entry : entries_) c.line("    %s,", entry.c_str());
        c.line("};");
        std::string registers;
        for (u32 n = 1; n < READY; n++)
            if (all_.used & bit(n)) registers += (registers.empty() ? "" : ", ") + reg(n);
        if (!registers.empty()) c.line("u32 %s;", registers.c_str());
        if (all_.used & bit(READY)) c.line("i32 ready;");
        c.line("u32 shadow%s%s%s;", uses_address_ ? ", a" : "", uses_wait_ ? ", wait" : "", uses_target_ ? ", target" : "");
        if (uses_product_) c.line("u64 product;");
        if (uses_sum_) c.line("i32 sum;");
        if (uses_taken_) c.line("int taken;");
        if (!stops_.empty()) c.line("u32 at;");
        c.line("u32 entry;");
        c.line("PsxFlow flow;");
        c.line("u64 arrival;");
        c.line("if (RARELY((u32)next != 0x%08Xu)) goto enter;", routine_.entry);
        c.line("shadow = (u32)(next >> 32);");
        read_all(c, read_at_start_);
        c.text += start.text;
        for (auto& [version, text] : texts_) {
            u32 address = version.start;
            if (fetches_.count(version)) {
                c.text += label(FETCH, version) + ":\n";
                c.line("if (RARELY(!psx_is_fetched(0x%08Xu))) left -= psx_fetch_line(0x%08Xu);", address, address);
            }
            c.text += label(BEGIN, version) + ": __attribute__((unused));\n";
            c.text += text;
        }
        for (auto [changed, in_shadow] : stops_) {
            c.text += stop_label(changed, in_shadow) + ":\n";
            write_back(c, changed);
            if (!in_shadow) c.line("shadow = 0;");
            c.line("goto step_aside;");
        }
        if (!stops_.empty()) {
            c.text += "step_aside:\n";
            c.line("flow = psx_step_aside(ctx, left, shadow, places, at);");
            c.line("left = flow.left;");
            c.line("next = flow.next;");
        }
        c.text += "enter:\n";
        c.line("flow = psx_enter(ctx, left, next, entries, %zu, &entry);", entries_.size());
        c.line("if (entry == NO_ENTRY) return flow;");
        c.line("left = flow.left;");
        read_all(c, all_.used);
        c.text += enter.text;
        c.line("return flow;");
        return c.text + "}\n";
    }

    Parts all_;
    std::vector<Loop> loops_;
    const Routine& routine_;
    std::string name_;

    const Part* part_ = nullptr;
    Registers changed_ = 0, held_ = 0; // at the instruction being written
    bool in_slot_ = false;
    bool is_result_there_ = false; // the multiplier's or divider's
    Version version_ = {};
    bool in_shadow_ = false, again_ = false, begins_again_ = false;
    bool is_early(const Moment& now) const { return in_shadow_ && now.is_early(); }

    std::vector<std::string> places_, entries_;
    std::set<std::pair<Registers, bool>> stops_;
    std::set<Version> fetches_; // those with a label FETCH
    std::map<Version, std::string> texts_;
    std::set<Version> wanted_;
    Registers read_at_start_ = 0;
    bool uses_address_ = false, uses_wait_ = false, uses_target_ = false, uses_product_ = false, uses_sum_ = false, uses_taken_ = false,
         uses_flow_ = false;
};

} // namespace

std::string write_function(const Image& image, const Routine& routine, const std::string& name) {
    return FunctionWriter(image, routine, name).write();
}
