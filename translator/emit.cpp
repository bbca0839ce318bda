#include "translator/emit.h"

#include "translator/instructions.h"
#include "translator/loops.h"
#include "translator/stubs.h"

#include "runtime/include/translated_code.h"

#include <algorithm>

namespace {

enum : u32 { RA = 31 };

// A load's shadow (load_shadow.h) at the end of a part. If it isn't known ahead of time, the C variable `shadow` holds it at
// run time.
struct Leaving {
    bool is_known;
    LoadShadow shadow;
};

// A version of a part. Parts of loops may be written twice: the second version is for later passes, when most of their code is
// certain to be in the cache.
struct Version {
    u32 start;
    bool again; // for the second pass and later ones
    friend auto operator<=>(const Version&, const Version&) = default;
};

class FunctionWriter {
public:
    FunctionWriter(const Image& image, const Routine& routine)
        : all_(image, routine), loops_(find_loops(all_)), entry_(routine.entry) {}

    std::string write(const std::string& name) {
        std::string stub = write_stub(all_, entry_, name);
        if (!stub.empty()) return stub;
        // Writing the parts shows which of them are affected by an earlier load's shadow. These parts may pass the shadow on to
        // others. So all parts are written again until no more are found.
        for (;;) {
            const size_t known = shadow_matters_to_.size();
            Text start, entries;
            go_to_part(start, *all_.find(entry_), {false, {}}, false);
            write_entries(entries);
            while (!wanted_.empty()) {
                Version version = *wanted_.begin();
                wanted_.erase(wanted_.begin());
                if (!texts_.count(version)) write_part(version);
            }
            if (shadow_matters_to_.size() == known) return assemble(name, start, entries);
            locals_ = {};
            part_ = nullptr;
            texts_.clear();
            fetches_.clear();
            arrivals_.clear();
            entries_.clear();
        }
    }

private:
    // --- Labels and loops ---

    // The labels at which a part can be entered. BEGIN runs its first instruction, FETCH fetches that instruction first, and
    // ARRIVE also accounts for an earlier load's shadow.
    enum Label : char { BEGIN = 'L', FETCH = 'F', ARRIVE = 'A' };
    static std::string label(Label kind, Version version) {
        return format("%c_%08X%s", (char)kind, version.start, version.again ? "_again" : "");
    }

    // Returns the innermost loop around the address, among those whose cache lines are known.
    const Loop* loop_of(u32 address) const {
        for (const Loop& loop : loops_)
            if (loop.contains(address) && !loop.lines.empty()) return &loop;
        return nullptr;
    }
    bool is_again_in(const Loop* loop) const { return version_.again && loop == loop_of(part_->start); }

    // Returns the version of `part` to which the part being written leads.
    Version next_version(const Part& part) const {
        const Loop* loop = loop_of(part.start);
        if (!loop || !part_ || !loop->contains(part_->start)) return {part.start, false};
        return {part.start, is_again_in(loop) || begins_again_};
    }
    // Returns the loop whose first pass ends by going to `part`, or null if there is none. That pass may have fetched
    // everything for the next one.
    const Loop* loop_that_begins_again(const Part& part) const {
        const Loop* loop = part_ ? loop_of(part.start) : nullptr;
        bool is_back = loop && part.start == loop->head && loop->contains(part_->start);
        return is_back && !is_again_in(loop) ? loop : nullptr;
    }
    static std::string has_all_lines(const Loop& loop) {
        std::string all;
        for (auto [line, address] : loop.lines) all += format("%spsx_is_fetched(0x%08Xu)", all.empty() ? "" : " && ", address);
        return all;
    }

    bool is_slot(u32 n) const { return part_->has_slot() && n + 1 == part_->count; }

    // --- The instruction cache ---

    bool is_fetched_for_certain(Version version, u32 address) const {
        return version.again && loop_of(version.start)->has_fetched(address);
    }
    // Returns true if the part being written has itself fetched the line up to this address.
    bool has_just_fetched(u32 address) const {
        u32 from = std::max(part_->start, address & ~15u);
        return from < part_->end_address() && from <= address && (from | 15) >= address;
    }
    // Returns a C condition that is true if the code isn't in the instruction cache. The condition is only marked as unlikely
    // in loops, because misses are as common as hits elsewhere.
    std::string is_missing(u32 address) const {
        const auto has_it = [&](const Loop& loop) { return loop.contains(address); };
        const bool is_rare = std::any_of(loops_.begin(), loops_.end(), has_it);
        return format(is_rare ? "RARELY(!psx_is_fetched(0x%08Xu))" : "!psx_is_fetched(0x%08Xu)", address);
    }
    // Writes the fetch of a cache line. `lost` is the number of cycles that a load would have saved without the wait.
    void fetch(Text& c, u32 address, u32 lost = 0) const {
        std::string more = lost ? format(" + %u", lost) : "";
        c.line("if (" + is_missing(address) + ") left -= " + format("psx_fetch_line(0x%08Xu)", address) + more + ";");
    }

    // Writes a fetch that ends the shadow of the part's own load. The cycles that this costs in the next few instructions are
    // charged at once. A stop in a delay slot happens before its branch, where the shadow still holds.
    void fetch_in_shadow(Text& c, InstructionWriter& instructions, u32 n, u32 lost) const {
        const u32 address = part_->start + 4 * n;
        const bool may_have_ended = instructions.paid_early(n); // fetching the previous line may have ended the shadow
        if (!may_have_ended && !is_slot(n)) {
            c.line("shadow = 0;");
            instructions.may_lose_shadow(n);
        }
        c.open(is_missing(address));
        c.line(may_have_ended ? "left -= psx_fetch_line(0x%08Xu) + (shadow ? 0 : %u);"
                              : "left -= psx_fetch_line(0x%08Xu) + %u;",
               address, lost);
        if (!is_slot(n)) c.line("shadow = SHADOW_ENDED;");
        c.close();
    }

    // Called before an instruction that begins a cache line within the part. Writes the fetch of that line, which ends shadows.
    void fetch_line(Text& c, InstructionWriter& instructions, const Moment& now) {
        u32 address = part_->start + 4 * now.n;
        if (is_fetched_for_certain(version_, address)) return;
        bool is_shadowed = now.shadow.slots && !now.shadow.pending;
        if (!is_shadowed && !instructions.is_early(now)) return fetch(c, address, now.shadow.free);
        const u32 lost = is_shadowed ? all_.lost_by_fetch(*part_, now.n) : (u32)Parts::NOT_HERE;
        if (lost != Parts::NOT_HERE) return fetch_in_shadow(c, instructions, now.n, lost);
        if (is_shadowed && is_slot(now.n)) return; // fetch_slot has handled it
        c.open(is_missing(address));
        if (!is_shadowed) {
            c.line("left -= psx_fetch_line(0x%08Xu) + psx_early(shadow, %u);", address, now.n);
            c.line("shadow = 0;");
        } else {
            c.line("left -= %u + psx_fetch_line(0x%08Xu);", now.cycles, address);
            jump_clean(c, *all_.find(address), true);
        }
        c.close();
    }

    // Called before a branch whose delay slot begins a cache line. If fetching the line ends a shadow, the branch and its delay
    // slot continue as a part of their own.
    void fetch_slot(Text& c, const Moment& now) {
        u32 slot = part_->start + 4 * (now.n + 1);
        const LoadShadow& shadow = part_->moments[now.n + 1].shadow;
        if (!shadow.slots || shadow.pending || is_fetched_for_certain(version_, slot)) return;
        if (all_.lost_by_fetch(*part_, now.n + 1) != Parts::NOT_HERE) return;
        c.open(is_missing(slot));
        c.line("left -= %u;", now.cycles);
        arrive_in(c, *all_.find(slot - 4), now.shadow, true);
        c.close();
    }

    // --- Continuing in another part ---

    static void take_arrival(Text& c) {
        c.line("left = (i32)arrival;");
        c.line("shadow = (u32)(arrival >> 32);");
    }

    // Writes a jump to a part. The C variable `shadow` must hold the earlier load's shadow in which the part is entered.
    void jump(Text& c, const Part& part, Label kind = BEGIN) {
        Version version = next_version(part);
        wanted_.insert(version);
        if (kind == FETCH) fetches_.insert(version);
        if (kind == ARRIVE) arrivals_.insert(version);
        c.line("goto %s;", label(kind, version).c_str());
    }
    void jump_clean(Text& c, const Part& part, bool is_fetched) {
        c.line("shadow = 0;");
        bool needs_fetch = !is_fetched && is_cached(part.start) && !is_fetched_for_certain(next_version(part), part.start);
        jump(c, part, needs_fetch ? FETCH : BEGIN);
    }
    void jump_in_shadow(Text& c, const Part& part, Label kind = BEGIN) {
        if (shadow_matters(part)) shadow_matters_to_.insert(next_version(part));
        jump(c, part, kind);
    }

    // Returns true if an earlier load's shadow has more effects on the part than the cycles that it saves.
    bool shadow_matters(const Part& part) const {
        if (part.is_thin || part.ends_waiting) return true;
        for (u32 n = 0; n < part.count && part.moments[n].is_early(); n++) {
            Instruction i = all_.at(part.start + 4 * n);
            bool starts_calculating = i.opcode() == OP_SPECIAL && (i.function() & ~3u) == FN_MULT;
            bool fetches = n && is_cached(part.start) && (part.start + 4 * n) % 16 == 0;
            if (starts_calculating || uses_geometry_engine(i) || fetches) return true;
        }
        return false;
    }

    // Writes the code at the label ARRIVE, for a shadow that is only known at run time.
    void arrive(Text& c, Version version) {
        const Part& part = *all_.find(version.start);
        c.label(label(ARRIVE, version));
        if (part.count == 0 || !is_cached(part.start)) {
            c.line("arrival = psx_arrive(left, shadow, 0x%08Xu, %u);", part.start, part.key);
        } else {
            c.line("arrival = psx_arrive_fast(left, shadow, 0x%08Xu, %u, 0x%llXull);", part.start, part.key,
                   (unsigned long long)all_.free_in(part));
        }
        take_arrival(c);
        c.line("goto %s;", label(BEGIN, version).c_str());
    }

    void arrive_in(Text& c, const Part& part, LoadShadow shadow, bool is_fetched) {
        Arrival arrival = all_.arrival(part, shadow);
        if (!arrival.saved && arrival.left.is_none()) return jump_clean(c, part, is_fetched);
        if (!is_fetched && !is_fetched_for_certain(next_version(part), part.start) && is_cached(part.start)) {
            c.open(is_missing(part.start));
            c.line("shadow = 0x%Xu;", pack(shadow));
            jump_in_shadow(c, part, ARRIVE);
            c.close();
        }
        if (arrival.saved) c.line("left += %u;", arrival.saved);
        c.line("shadow = 0x%Xu;", pack_entered(shadow, arrival.saved, part.count));
        jump_in_shadow(c, part);
    }

    void go_to_part(Text& c, const Part& part, Leaving leaving, bool is_fetched) {
        if (const Loop* loop = begins_again_ ? nullptr : loop_that_begins_again(part)) {
            c.open(has_all_lines(*loop));
            begins_again_ = true;
            go_to_part(c, part, leaving, true);
            begins_again_ = false;
            c.close();
        }
        if (leaving.is_known && !leaving.shadow.is_none()) return arrive_in(c, part, leaving.shadow, is_fetched);
        if (!leaving.is_known) {
            // Uncached code fetches its first instruction. That ends all shadows except that of a load right before it.
            c.open(is_cached(part.start) || !part.count ? "shadow" : "shadow & SHADOW_PENDING");
            jump_in_shadow(c, part, ARRIVE);
            c.close();
        }
        jump_clean(c, part, is_fetched);
    }

    // --- Continuing at any address ---

    static std::string flow_to(const std::string& address, Leaving leaving) {
        if (!leaving.is_known) return address + " | (u64)shadow << 32";
        u32 shadow = pack(leaving.shadow);
        return shadow ? address + format(" | 0x%Xull << 32", shadow) : address;
    }

    // Writes the code that leaves the function. The guest continues at `address`.
    void leave(Text& c, const std::string& address, Leaving leaving, bool is_return) {
        locals_.write_back(c, locals_.changed);
        std::string next = flow_to(address, leaving);
        c.line(is_return ? "return (PsxFlow){left, " + next + "};" : "return psx_call(ctx, left, " + next + ");");
    }

    void go_to(Text& c, u32 address, Leaving leaving) {
        if (const Part* part = all_.find(address)) return go_to_part(c, *part, leaving, has_just_fetched(address));
        leave(c, format("0x%08Xu", address), leaving, false);
    }

    void call(Text& c, const std::string& target, Leaving leaving) {
        const Part* following = all_.find(part_->end_address());
        if (!following) return leave(c, target, leaving, false);
        locals_.write_back(c, locals_.changed);
        c.line("flow = psx_call(ctx, left, " + flow_to(target, leaving) + ");");
        c.line("if (RARELY((u32)flow.next != 0x%08Xu)) return flow;", part_->end_address());
        c.line("left = flow.left;");
        c.line("shadow = (u32)(flow.next >> 32);");
        Locals::read_all(c, all_.used);
        go_to_part(c, *following, {false, {}}, false);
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
        leave(c, "target", leaving, all_.at(part_->end_address() - 8).rs() == RA);
    }

    // --- A part ---

    // Returns a C expression for what is left of an earlier load's shadow after the part.
    std::string outliving() const {
        std::string part = format("shadow, 0x%08Xu, %u", part_->start, part_->count);
        bool is_simple = is_cached(part_->start);
        for (u32 n = 0; n < part_->count; n++) is_simple &= !is_move_from_coprocessor(all_.at(part_->start + 4 * n));
        return is_simple ? "psx_shadow_after_fast(" + part + format(", 0x%Xu)", all_.touched_in(*part_))
                         : "psx_shadow_after(" + part + ")";
    }

    // Writes the code that charges the part's cycles, and returns the shadow after the part.
    Leaving settle(Text& c) {
        const Moment& end = part_->end_moment();
        if (end.cycles) c.line("left -= %u;", end.cycles);
        bool is_known = !shadow_matters_to_.count(version_) || !part_->is_thin;
        if (is_known && (end.shadow.is_none() || !part_->ends_waiting)) return {true, end.shadow};
        if (is_known) {
            c.line("shadow = 0x%Xu;", pack(end.shadow));
        } else if (part_->count) {
            c.line("shadow = shadow ? " + outliving() + format(" : 0x%Xu;", pack(end.shadow)));
        }
        if (part_->ends_waiting) c.line("if (shadow) shadow = psx_wait_in_shadow(shadow, wait);");
        return {false, {}};
    }

    // Called after an instruction that may have waited for the geometry engine. If it did, the next part is entered in the
    // shadow of the wait.
    void go_on_in_shadow_of_wait(Text& c, Leaving leaving) {
        c.open("wait");
        if (leaving.is_known) c.line("shadow = 0x%Xu;", pack(leaving.shadow));
        c.line("shadow |= wait < %u ? wait : %u;", RAM_LATENCY, RAM_LATENCY); // longer waits save no more cycles
        jump_in_shadow(c, *all_.find(part_->end_address()), ARRIVE);
        c.close();
    }

    void end_part(Text& c, const InstructionWriter& instructions, const std::string& condition) {
        if (part_->end == End::ODD) return c.line(instructions.stop(part_->count));
        Leaving leaving = settle(c);
        if (part_->ends_reading_engine) go_on_in_shadow_of_wait(c, leaving);
        switch (part_->end) {
        case End::BRANCH:
            c.open(condition);
            go_to(c, part_->target, leaving);
            c.close();
            [[fallthrough]];
        case End::FALLS: return go_to(c, part_->end_address(), leaving);
        case End::JUMP: return go_to(c, part_->target, leaving);
        case End::CALL: return call(c, format("0x%08Xu", part_->target), leaving);
        case End::CALL_REG: return call(c, "target", leaving);
        case End::JUMP_REG: return jump_to_target(c, leaving);
        case End::ODD: return;
        }
    }

    void write_part(Version version) {
        const Part& part = *all_.find(version.start);
        part_ = &part;
        version_ = version;
        locals_.changed = part.changed;
        locals_.held = part.held;
        InstructionWriter instructions(all_, part, shadow_matters_to_.count(version) != 0, locals_);
        Text& c = texts_[version];
        std::string condition;
        if (part.checks_time) c.line("if (RARELY(left < %u)) %s", part.longest, instructions.stop(0).c_str());
        for (u32 n = 0; n < part.count; n++) {
            u32 address = part.start + 4 * n;
            if (n && is_cached(address) && address % 16 == 0) fetch_line(c, instructions, part.moments[n]);
            if (is_slot(n + 1)) {
                if (is_cached(address) && (address + 4) % 16 == 0) fetch_slot(c, part.moments[n]);
                condition = instructions.decide(c, n);
            } else {
                instructions.write(c, n);
            }
        }
        end_part(c, instructions, condition);
    }

    // --- The function ---

    // Writes the jumps to the parts at which the interpreter or the dispatcher can enter the function.
    void write_entries(Text& c) {
        c.line("switch (entry) {");
        for (auto& [address, part] : all_.parts) {
            if (!part.is_entry) continue;
            c.line("case %zu:", entries_.size());
            c.depth++;
            jump_in_shadow(c, part);
            c.depth--;
            entries_.push_back(format("{0x%08Xu, %u}", address, part.key));
        }
        c.line("}");
    }

    // Returns true if the function is a single part that doesn't lead back to itself. Such a function is only entered at its
    // beginning.
    bool is_single_pass() const {
        bool leads_in = false;
        const Part& first = all_.parts.begin()->second;
        first.for_each_successor([&](u32 next, bool) { leads_in |= all_.find(next) != nullptr; });
        return all_.parts.size() == 1 && !leads_in;
    }

    std::string assemble(const std::string& name, const Text& start, const Text& entries) {
        Text c;
        c.text = "PsxFlow " + name + "(CPUState* ctx, i32 left, u64 next) {\n";
        if (!is_single_pass()) {
            c.line("static const PsxEntry entries[] = {");
            for (const std::string& entry : entries_) c.line("    " + entry + ",");
            c.line("};");
        }
        locals_.declare(c, all_.used, entry_);
        c.line("if (RARELY((u32)next != 0x%08Xu)) goto enter;", entry_);
        c.line("shadow = (u32)(next >> 32);");
        locals_.read_at_start(c);
        c.text += start.text;
        for (auto& [version, text] : texts_) {
            if (arrivals_.count(version)) arrive(c, version);
            if (fetches_.count(version)) {
                c.label(label(FETCH, version));
                fetch(c, version.start);
            }
            c.label(label(BEGIN, version));
            c.text += text.text;
        }
        locals_.write_stops(c);
        if (is_single_pass()) {
            if (locals_.can_stop()) c.line("return psx_step_aside(ctx, left, shadow, places, at);");
            c.label("enter");
            c.line("return (PsxFlow){left, next};");
            return c.text + "}\n";
        }
        if (locals_.can_stop()) {
            c.line("flow = psx_step_aside(ctx, left, shadow, places, at);");
            c.line("left = flow.left;");
            c.line("next = flow.next;");
        }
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

    // The part that is being written, and its version.
    const Part* part_ = nullptr;
    Version version_ = {};
    bool begins_again_ = false;

    std::map<Version, Text> texts_;
    // Parts that have yet to be written, and parts that need the label FETCH or ARRIVE.
    std::set<Version> wanted_, fetches_, arrivals_;
    std::set<Version> shadow_matters_to_; // parts to which an earlier load's shadow matters
    std::vector<std::string> entries_;
};

} // namespace

std::string write_function(const Image& image, const Routine& routine, const std::string& name) {
    return FunctionWriter(image, routine).write(name);
}
