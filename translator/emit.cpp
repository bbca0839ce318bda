#include "translator/emit.h"

#include "translator/instructions.h"
#include "translator/loops.h"

#include "runtime/include/translated_code.h"

#include <algorithm>

namespace {

enum : u32 { RA = 31 };

// How the guest leaves a part: in a shadow known now, or in the one that the variable `shadow` holds then.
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
    FunctionWriter(const Image& image, const Routine& routine)
        : all_(image, routine), loops_(find_loops(all_)), entry_(routine.entry) {}

    std::string write(const std::string& name) {
        Text start, entries;
        go_to_part(start, *all_.find(entry_), {false, {}}, false);
        write_entries(entries);
        while (!wanted_.empty()) {
            Version version = *wanted_.begin();
            wanted_.erase(wanted_.begin());
            if (!texts_.count(version)) write_part(version);
        }
        return assemble(name, start, entries);
    }

private:
    // --- Labels and loops ---

    // Where a part begins, where its first instruction still has to be fetched, and where shadows are over.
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
    bool is_again_in(const Loop* loop) const { return version_.again && loop == loop_of(part_->start); }

    // The version of a part that the one being written leads to.
    Version next_version(const Part& part, bool in_shadow) const {
        const Loop* loop = loop_of(part.start);
        if (!loop || !part_ || !loop->contains(part_->start)) return {part.start, in_shadow, false};
        return {part.start, in_shadow, is_again_in(loop) || begins_again_};
    }
    // A pass is over that may have fetched everything for the next one.
    const Loop* loop_that_begins_again(const Part& part) const {
        const Loop* loop = part_ ? loop_of(part.start) : nullptr;
        bool is_back = loop && part.start == loop->head && loop->contains(part_->start);
        return is_back && !is_again_in(loop) ? loop : nullptr;
    }
    static std::string has_all_lines(const Loop& loop) {
        std::string all;
        for (auto [line, address] : loop.lines)
            all += format("%spsx_is_fetched(0x%08Xu)", all.empty() ? "" : " && ", address);
        return all;
    }

    // --- The instruction cache ---

    bool is_fetched_for_certain(Version version, u32 address) const {
        return version.again && loop_of(version.start)->has_fetched(address);
    }
    // Whether the part being written has itself fetched the line up to this address.
    bool has_just_fetched(u32 address) const {
        u32 from = std::max(part_->start, address & ~15u);
        return from < part_->behind() && from <= address && (from | 15) >= address;
    }
    // `lost`: cycles that a load would have saved without the wait.
    static void fetch(Text& c, u32 address, u32 lost = 0) {
        std::string more = lost ? format(" + %u", lost) : "";
        c.line("if (RARELY(!psx_is_fetched(0x%08Xu))) left -= psx_fetch_line(0x%08Xu)%s;", address, address,
               more.c_str());
    }

    // In front of an instruction that begins a line inside of the part. Fetching it ends shadows.
    void fetch_line(Text& c, const InstructionWriter& instructions, const Moment& now) {
        u32 address = part_->start + 4 * now.n;
        if (is_fetched_for_certain(version_, address)) return;
        bool is_shadowed = now.shadow.slots && !now.shadow.pending,
             in_slot = part_->has_slot() && now.n + 1 == part_->count;
        if (!is_shadowed && !instructions.is_early(now)) return fetch(c, address, now.shadow.free);
        c.open(format("RARELY(!psx_is_fetched(0x%08Xu))", address));
        if (is_shadowed && in_slot) {
            c.line(instructions.stop(now.n));
        } else {
            c.line("u32 fill = psx_fetch_line(0x%08Xu);", address);
            c.open("fill");
            if (is_shadowed) {
                c.line("left -= %u + (i32)fill;", now.cycles);
                jump_clean(c, *all_.find(address), true);
            } else {
                c.line("left -= fill + psx_early(shadow, %u);", now.n);
                c.line("shadow = 0;");
            }
            c.close();
        }
        c.close();
    }

    // --- Going on in another part ---

    // The variable `shadow` tells what earlier load the part is entered in the shadow of.
    void jump(Text& c, const Part& part, bool in_shadow) {
        Version version = next_version(part, in_shadow);
        wanted_.insert(version);
        c.line("goto %s;", label(BEGIN, version).c_str());
    }
    void jump_clean(Text& c, const Part& part, bool is_fetched) {
        Version version = next_version(part, false);
        c.line("shadow = 0;");
        if (is_fetched || !is_cached(part.start) || is_fetched_for_certain(version, part.start))
            return jump(c, part, false);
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
            if (is_store(i) || starts_calculating || uses_geometry_engine(i) || fetches) return true;
        }
        return false;
    }
    // In a shadow that is only known then.
    void arrive(Text& c, const Part& part) {
        if (part.count == 0 || !is_cached(part.start)) {
            c.line("arrival = psx_arrive(left, shadow, 0x%08Xu, %u);", part.start, part.key);
        } else {
            u64 free = 0;
            for (u32 n = 0; n < 32; n++) free |= (u64)(all_.arrival(part, {(u8)n, 4}).saved - 1) << 2 * n;
            c.line("arrival = psx_arrive_quickly(left, shadow, 0x%08Xu, %u, 0x%llXull);", part.start,
                   part.key, (unsigned long long)free);
        }
        c.line("left = (i32)arrival;");
        c.line("shadow = (u32)(arrival >> 32);");
        begin(c, part);
    }

    // It has been fetched, and the shadow has been looked at.
    void begin(Text& c, const Part& part) {
        if (feels_shadow(part)) {
            c.open("shadow");
            jump(c, part, true);
            c.close();
        }
        jump(c, part, false);
    }

    void arrive_in(Text& c, const Part& part, LoadShadow shadow, bool is_fetched) {
        Arrival arrival = all_.arrival(part, shadow);
        if (!arrival.saved && arrival.left.is_none()) return jump_clean(c, part, is_fetched);
        is_fetched |= is_fetched_for_certain(next_version(part, true), part.start) || !is_cached(part.start);
        if (!is_fetched) {
            LoadShadow fetched = shadow;
            fetched.end_by_fetch();
            c.open(format("RARELY(!psx_is_fetched(0x%08Xu))", part.start));
            if (fetched.is_none()) {
                jump_clean(c, part, false);
            } else {
                c.line("left -= psx_fetch_line(0x%08Xu);", part.start);
                if (!(fetched == shadow)) arrive_in(c, part, fetched, true);
            }
            c.close();
        }
        if (arrival.saved) c.line("left += %u;", arrival.saved);
        c.line("shadow = 0x%Xu;", pack_entered(shadow, arrival.saved, part.count));
        jump(c, part, feels_shadow(part));
    }

    void go_to_part(Text& c, const Part& part, Leaving leaving, bool is_fetched) {
        if (const Loop* loop = begins_again_ ? nullptr : loop_that_begins_again(part)) {
            c.open(has_all_lines(*loop));
            begins_again_ = true;
            go_to_part(c, part, leaving, true);
            begins_again_ = false;
            c.close();
        }
        if (leaving.is_known && !leaving.shadow.is_none())
            return arrive_in(c, part, leaving.shadow, is_fetched);
        if (!leaving.is_known) {
            c.open("shadow");
            arrive(c, part);
            c.close();
        }
        jump_clean(c, part, is_fetched);
    }

    // --- Going on anywhere ---

    static std::string flow_to(const std::string& address, Leaving leaving) {
        if (!leaving.is_known) return address + " | (u64)shadow << 32";
        u32 shadow = pack(leaving.shadow);
        return shadow ? address + format(" | 0x%Xull << 32", shadow) : address;
    }

    // The function is over: the guest goes on at the address.
    void leave(Text& c, const std::string& address, Leaving leaving, bool is_return) {
        locals_.write_back(c, locals_.changed);
        std::string next = flow_to(address, leaving);
        c.line(is_return ? "return (PsxFlow){left, " + next + "};"
                         : "return psx_call(ctx, left, " + next + ");");
    }

    void go_to(Text& c, u32 address, Leaving leaving) {
        if (const Part* part = all_.find(address))
            return go_to_part(c, *part, leaving, has_just_fetched(address));
        leave(c, format("0x%08Xu", address), leaving, false);
    }

    void call(Text& c, const std::string& target, Leaving leaving) {
        const Part* behind = all_.find(part_->behind());
        if (!behind) return leave(c, target, leaving, false);
        locals_.write_back(c, locals_.changed);
        c.line("flow = psx_call(ctx, left, " + flow_to(target, leaving) + ");");
        c.line("if (RARELY((u32)flow.next != 0x%08Xu)) return flow;", part_->behind());
        c.line("left = flow.left;");
        c.line("shadow = (u32)(flow.next >> 32);");
        Locals::read_all(c, all_.used);
        go_to_part(c, *behind, {false, {}}, false);
    }

    void jump_to_target(Text& c, Leaving leaving) {
        if (!part_->table.empty()) {
            c.line("switch (target) {");
            for (u32 target : std::set<u32>(part_->table.begin(), part_->table.end())) {
                if (!all_.find(target)) continue;
                c.line("case 0x%08Xu:", target);
                c.depth++;
                go_to(c, target, leaving);
                c.depth--;
            }
            c.line("}");
        }
        leave(c, "target", leaving, all_.at(part_->behind() - 8).rs() == RA);
    }

    // --- A part ---

    // The shadow of an earlier load behind the part.
    std::string outliving() const {
        std::string part = format("shadow, 0x%08Xu, %u", part_->start, part_->count);
        u32 touched = 0;
        bool is_simple = is_cached(part_->start);
        for (u32 n = 0; n < part_->count; n++) {
            Instruction i = all_.at(part_->start + 4 * n);
            is_simple &= !is_move_from_coprocessor(i);
            for (u32 r = 1; r < 32; r++) touched |= (u32)touches(i, r) << r;
        }
        return is_simple ? "psx_outlive_quickly(" + part + format(", 0x%Xu)", touched)
                         : "psx_outlive(" + part + ")";
    }

    // Pays for the part, and finds the shadow behind it.
    Leaving settle(Text& c) {
        const Moment& end = part_->end_moment();
        if (end.cycles) c.line("left -= %u;", end.cycles);
        bool is_known = !version_.in_shadow || !part_->is_thin;
        if (is_known && (end.shadow.is_none() || !part_->ends_waiting)) return {true, end.shadow};
        if (is_known) {
            c.line("shadow = 0x%Xu;", pack(end.shadow));
        } else if (part_->count) {
            c.line("shadow = shadow ? " + outliving() + format(" : 0x%Xu;", pack(end.shadow)));
        }
        if (part_->ends_waiting) c.line("if (shadow) shadow = psx_wait_in_shadow(shadow, wait);");
        return {false, {}};
    }

    void end_part(Text& c, const InstructionWriter& instructions, const std::string& condition) {
        if (part_->end == End::ODD) return c.line(instructions.stop(part_->count));
        Leaving leaving = settle(c);
        switch (part_->end) {
        case End::BRANCH:
            c.open(condition);
            go_to(c, part_->target, leaving);
            c.close();
            [[fallthrough]];
        case End::FALLS: return go_to(c, part_->behind(), leaving);
        case End::JUMP: return go_to(c, part_->target, leaving);
        case End::CALL: return call(c, format("0x%08Xu", part_->target), leaving);
        case End::CALL_REG: return call(c, "target", leaving);
        case End::JUMP_REG: return jump_to_target(c, leaving);
        case End::ODD: return;
        }
    }

    // Behind these instructions no earlier shadow matters: both versions of the part go on as one. 0 when they can't.
    static u32 find_join(const Part& part) {
        u32 n = 0;
        while (part.moments[n].is_early() && n < part.count) n++;
        return n + 2 * part.has_slot() < part.count ? n : 0;
    }

    void write_part(Version version) {
        const Part& part = *all_.find(version.start);
        part_ = &part;
        version_ = version;
        locals_.changed = part.changed;
        locals_.held = part.held;
        InstructionWriter instructions(all_, part, version.in_shadow, locals_);
        Text& c = texts_[version];
        std::string condition;
        u32 join = find_join(part);
        if (part.looks_at_time)
            c.line("if (RARELY(left < %u)) %s", part.longest, instructions.stop(0).c_str());
        for (u32 n = 0; n < part.count; n++) {
            Version joined = {part.start, false, version.again};
            if (join && n == join && version.in_shadow) {
                wanted_.insert(joined);
                return c.line("goto " + label(JOIN, joined) + ";");
            }
            if (join && n == join) c.label(label(JOIN, joined));
            u32 address = part.start + 4 * n;
            if (n && is_cached(address) && address % 16 == 0) fetch_line(c, instructions, part.moments[n]);
            if (part.has_slot() && n + 2 == part.count) {
                condition = instructions.decide(c, n);
            } else {
                instructions.write(c, n);
            }
        }
        end_part(c, instructions, condition);
    }

    // --- The function ---

    // Where the interpreter or the dispatcher got to.
    void write_entries(Text& c) {
        c.line("switch (entry) {");
        for (auto& [address, part] : all_.parts) {
            if (!part.is_entry) continue;
            c.line("case %zu:", entries_.size());
            c.depth++;
            begin(c, part);
            c.depth--;
            entries_.push_back(format("{0x%08Xu, %u}", address, part.key));
        }
        c.line("}");
    }

    std::string assemble(const std::string& name, const Text& start, const Text& entries) {
        Text c;
        c.text = "PsxFlow " + name + "(CPUState* ctx, i32 left, u64 next) {\n";
        c.line("static const PsxEntry entries[] = {");
        for (const std::string& entry : entries_) c.line("    " + entry + ",");
        c.line("};");
        locals_.declare(c, all_.used, entry_);
        c.line("if (RARELY((u32)next != 0x%08Xu)) goto enter;", entry_);
        c.line("shadow = (u32)(next >> 32);");
        locals_.read_at_start(c);
        c.text += start.text;
        for (auto& [version, text] : texts_) {
            if (fetches_.count(version)) {
                c.label(label(FETCH, version));
                fetch(c, version.start);
            }
            c.label(label(BEGIN, version));
            c.text += text.text;
        }
        locals_.write_stops(c);
        c.label("enter");
        c.line("flow = psx_enter(left, next, entries, %zu, &entry);", entries_.size());
        c.line("if (entry == NO_ENTRY) return flow;");
        c.line("left = flow.left;");
        c.line("shadow = (u32)(flow.next >> 32);");
        Locals::read_all(c, all_.used);
        c.text += entries.text;
        c.line("return flow;");
        return c.text + "}\n";
    }

    Parts all_;
    std::vector<Loop> loops_;
    u32 entry_;
    Locals locals_;

    // What is being written.
    const Part* part_ = nullptr;
    Version version_ = {};
    bool begins_again_ = false;

    std::map<Version, Text> texts_;
    std::set<Version> wanted_, fetches_; // to be written; those with a label FETCH
    std::vector<std::string> entries_;
};

} // namespace

std::string write_function(const Image& image, const Routine& routine, const std::string& name) {
    return FunctionWriter(image, routine).write(name);
}
