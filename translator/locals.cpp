#include "translator/locals.h"

#include "runtime/include/translated_code.h"

#include <bit>

static std::string name_of(u32 n) {
    return n == 0 ? "0u" : n == HI ? "hi" : n == LO ? "lo" : n == READY ? "ready" : format("r%u", n);
}
static std::string in_context(u32 n) { return n == HI ? "ctx->hi" : n == LO ? "ctx->lo" : format("ctx->gpr[%u]", n); }

std::string Locals::read(u32 n) {
    read_at_start_ |= bit(n) & ~held;
    return name_of(n);
}

void Locals::write(Text& c, u32 n, const std::string& value) {
    if (n) c.line(name_of(n) + " = " + value + ";");
    wrote(bit(n));
}

void Locals::wrote(Registers registers) {
    held |= registers;
    changed |= registers;
}

void Locals::write_back(Text& c, Registers registers) {
    read_at_start_ |= registers & ~held;
    for (u32 n = 1; n < READY; n++)
        if (registers & bit(n)) c.line(in_context(n) + " = " + name_of(n) + ";");
    if (registers & bit(READY)) c.line("psx_result_due(ctx, ready);");
}

void Locals::read_all(Text& c, Registers registers) {
    for (u32 n = 1; n < READY; n++)
        if (registers & bit(n)) c.line(name_of(n) + " = " + in_context(n) + ";");
    if (registers & bit(READY)) c.line("ready = psx_result_ready(ctx);");
}

static std::string stop_label(Registers changed, bool is_early) {
    return format("stop_%llx%s", (unsigned long long)changed, is_early ? "_early" : "");
}

std::string Locals::stop(const Moment& now, u32 address, u32 paid_early) {
    std::string since = now.is_early() ? std::to_string(now.n) : "SINCE_LOAD";
    places_.push_back(format("{0x%08Xu, %u, %s, %u, %u, %u, %u}", address, now.cycles, since.c_str(), now.shadow.reg,
                             now.shadow.slots, now.shadow.pending | now.shadow.free << 1, paid_early));
    const bool has_say = now.is_early() || paid_early;
    stops_.insert({changed, has_say});
    read_at_start_ |= changed & ~held;
    return format("{ at = %zu; goto %s; }", places_.size(), stop_label(changed, has_say).c_str());
}

void Locals::declare(Text& c, Registers used, u32 entry) const {
    if (can_stop()) {
        c.line("static const PsxPlace places[] = {");
        c.line("    {0x%08Xu, 0, SINCE_LOAD, 0, 0, 0, 0},", entry);
        for (const std::string& place : places_) c.line("    " + place + ",");
        c.line("};");
    }
    for (u32 n = 1; n < READY; n++)
        if (used & bit(n)) c.line("u32 " + name_of(n) + ";");
    for (u32 n = 1; n < 32; n++)
        if (bases_ & bit(n)) c.line("u8* m%u; u32 w%u;", n, n);
    c.line("u32 a, target, wait, shadow, at, entry;");
    c.line("i32 sum, taken, ready;");
    c.line("u64 product, arrival;");
    c.line("PsxFlow flow;");
}

// Writes the code that stops jump to: a chain of labels, from the most registers to the fewest. Each label writes back the
// registers that the next one doesn't.
void Locals::write_stops(Text& c) {
    if (!can_stop()) return;
    std::set<Registers> sets;
    for (auto [registers, is_early] : stops_) {
        sets.insert(registers);
        if (is_early) continue;
        c.label(stop_label(registers, false));
        c.line("shadow = 0;");
        c.line("goto %s;", stop_label(registers, true).c_str());
    }
    for (Registers registers : sets) {
        Registers next = 0;
        for (Registers other : sets)
            if (other != registers && !(other & ~registers) && std::popcount(other) > std::popcount(next)) next = other;
        c.label(stop_label(registers, true));
        write_back(c, registers & ~next);
        c.line("goto %s;", next ? stop_label(next, true).c_str() : "step_aside");
    }
    c.label("step_aside");
}
