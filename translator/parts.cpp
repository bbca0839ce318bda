#include "translator/parts.h"

#include "translator/carried.h"

#include <algorithm>
#include <deque>

namespace {

enum : u32 { LONGEST_PART = 1024, LINE = 16 };

bool is_special(Instruction i, u32 function) { return i.opcode() == OP_SPECIAL && i.function() == function; }
bool reads_result(Instruction i) { return is_special(i, FN_MFHI) || is_special(i, FN_MFLO); }

} // namespace

Registers registers_read(Instruction i) {
    Registers read = read_registers(i) & ~1u;
    if (is_special(i, FN_MFHI)) read |= bit(HI) | bit(READY);
    if (is_special(i, FN_MFLO)) read |= bit(LO) | bit(READY);
    return read;
}

Registers registers_written(Instruction i) {
    if (is_special(i, FN_MTHI)) return bit(HI);
    if (is_special(i, FN_MTLO)) return bit(LO);
    if (i.opcode() == OP_SPECIAL && (i.function() & ~3u) == FN_MULT) return bit(HI) | bit(LO) | bit(READY);
    return bit(written_register(i));
}

Parts::Parts(const Image& from, const Routine& routine)
    : image(from), scratchpad_accesses_(routine.scratchpad_accesses), carried_words_(find_carried_words(from, routine)) {
    for (const Block& block : routine.blocks) add(block);
    follow_registers(routine.entry);
    find_time_checks(routine.entry);
}

const Part* Parts::find(u32 address) const {
    auto found = parts.find(address);
    return found == parts.end() ? nullptr : &found->second;
}

Arrival Parts::arrival(const Part& part, LoadShadow shadow) const {
    return arrive(shadow, part.start, part.key, [this](u32 address) { return at(address); });
}

u64 Parts::free_in(const Part& part) const {
    u64 free = 0;
    for (u32 n = 0; n < 32; n++) free |= (u64)(arrival(part, {(u8)n, QUICK_SLOTS}).saved - 1) << 2 * n;
    return free;
}

u32 Parts::touched_in(const Part& part) const {
    u32 touched = 0;
    for (u32 n = 0; n < part.count; n++)
        for (u32 r = 1; r < 32; r++) touched |= (u32)touches(at(part.start + 4 * n), r) << r;
    return touched;
}

u32 Parts::lost_by_fetch(const Part& part, u32 n) const {
    LoadShadow shadow = part.moments[n].shadow, ended;
    u32 lost = 0;
    for (; n < part.count && shadow != ended; n++) {
        const u32 address = part.start + 4 * n;
        const Instruction i = at(address);
        if (reads_result(i) || is_move_from_coprocessor(i)) return NOT_HERE;
        lost += pass_instruction(ended, i, true, is_to_scratchpad(address));
        lost -= pass_instruction(shadow, i, true, is_to_scratchpad(address));
    }
    return shadow == ended ? lost : (u32)NOT_HERE;
}

// Waiting for the geometry engine casts a shadow as long as the wait. Returns true if that shadow ends within the part, and
// never saves more cycles than the shadow of a load from RAM.
bool Parts::absorbs_wait(const Part& part, u32 reg) const {
    enum : u8 { LONGER_THAN_ANY = 64 };
    Arrival longest = arrival(part, {(u8)reg, LONGER_THAN_ANY, true});
    return longest.left.is_none() && longest.saved == arrival(part, {(u8)reg, RAM_LATENCY, true}).saved;
}

// Adds a block, which is cut where its cycles can't be computed in one piece.
void Parts::add(Block block, bool is_engine_done) {
    auto known = parts.find(block.start);
    if (known != parts.end()) {
        known->second.is_entry |= block.is_entry;
        return;
    }
    Part part = {};
    static_cast<Block&>(part) = block;
    part.is_engine_done = is_engine_done;
    bool cached = is_cached(block.start);
    auto add_rest = [&](u32 n, bool is_done) {
        Block rest = block;
        rest.start += 4 * n;
        rest.count -= n;
        rest.is_entry = false;
        add(rest, is_done);
    };
    auto cut_behind = [&](u32 n) {
        add_rest(n, is_engine_done);
        part.count = n;
        part.end = End::FALLS;
        part.table.clear();
    };

    // Cache lines that begin in a load's shadow. Each has the number of its first instruction, and is_engine_done at that
    // point.
    std::vector<std::pair<u32, bool>> lines_in_shadow;
    Moment now;
    part.moments.push_back(now);
    while (now.n < part.count) {
        u32 address = block.start + 4 * now.n;
        Instruction i = at(address);
        if (cached && now.n && address % LINE == 0 && now.shadow.slots && !now.shadow.pending)
            lines_in_shadow.emplace_back(now.n, is_engine_done);
        bool in_slot = block.has_slot() && now.n + 1 == part.count;
        bool from_scratchpad = is_to_scratchpad(address);
        if (ends_shadows(i) && !now.has_loaded && from_scratchpad) part.key = SCRATCHPAD_FIRST;
        now.cycles += pass_instruction(now.shadow, i, cached, from_scratchpad);
        now.has_loaded |= ends_shadows(i);
        now.n++;
        now.is_out_of_reach = now.has_loaded || now.n >= (cached ? SHADOW_REACHES : SHADOW_REACHES_UNCACHED);
        part.moments.push_back(now);
        bool may_wait_for_engine = is_move_from_coprocessor(i) && i.opcode() == OP_COP2 && !is_engine_done;
        if (uses_geometry_engine(i)) is_engine_done = !is_gte_command(i);
        used |= registers_read(i) | registers_written(i);

        bool waits_in_shadow = reads_result(i) && (now.is_early() || (now.shadow.slots && !now.shadow.pending));
        if (waits_in_shadow) {
            part.ends_waiting = true;
            if (now.n < part.count || block.end == End::ODD) cut_behind(now.n);
            break;
        }
        if (may_wait_for_engine && !in_slot && now.n < part.count) {
            add_rest(now.n, is_engine_done);
            part.ends_reading_engine = absorbs_wait(parts.at(address + 4), i.rt());
            if (part.ends_reading_engine) {
                cut_behind(now.n);
                break;
            }
        }
        if (now.n >= LONGEST_PART && now.n + 2 < part.count) {
            cut_behind(now.n);
            break;
        }
    }
    for (auto [n, is_done] : lines_in_shadow) {
        if (lost_by_fetch(part, n) != NOT_HERE) continue;
        const bool in_slot = part.has_slot() && n + 1 == part.count;
        part.refetches.push_back(n - in_slot); // a delay slot can't be entered without its branch
        add_rest(n - in_slot, is_done);
    }
    part.key |= part.count;
    part.is_thin = now.is_early();
    parts.emplace(block.start, std::move(part));
}

void Parts::follow_registers(u32 entry) {
    std::deque<u32> open;
    auto reach = [&](u32 address, Registers changed, Registers held) {
        auto found = parts.find(address);
        if (found == parts.end()) return;
        Part& part = found->second;
        if ((changed & ~part.changed) == 0 && (part.held & ~held) == 0) return;
        part.changed |= changed;
        part.held &= held;
        open.push_back(address);
    };
    for (auto& [address, part] : parts) open.push_back(address);
    reach(entry, 0, 0);
    while (!open.empty()) {
        const Part& part = parts.at(open.front());
        open.pop_front();
        Registers changed = part.changed, held = part.held;
        for (u32 n = 0; n < part.count; n++) {
            for (u32 refetch : part.refetches)
                if (refetch == n) reach(part.start + 4 * n, changed, held);
            Registers written = registers_written(at(part.start + 4 * n));
            changed |= written;
            held |= written;
        }
        part.for_each_successor(
            [&](u32 next, bool called) { called ? reach(next, 0, ALL_REGISTERS) : reach(next, changed, held); });
    }
}

// Returns the most cycles that a part can take: every line is fetched, and every result is waited for.
static u32 longest_time(const Parts& all, const Part& part) {
    enum : u32 { FILL = 7, LONGEST_MULTIPLICATION = 14, LONGEST_COMMAND = 43 };
    bool uses_engine = part.is_engine_done;
    u32 time = part.end_moment().cycles + FILL, latency = DIVIDE_LATENCY;
    for (u32 n = 0; n < part.count; n++) {
        Instruction i = all.at(part.start + 4 * n);
        if (is_special(i, FN_MULT) || is_special(i, FN_MULTU)) latency = LONGEST_MULTIPLICATION;
        if (reads_result(i)) time += latency, latency = 0;
        // A fetch also costs the cycles that a load's shadow would have saved.
        if (n && (part.start + 4 * n) % LINE == 0) time += FILL + (u32)RAM_LATENCY;
        // A command waits for the previous one; the first may wait for one from an earlier part.
        if (uses_geometry_engine(i) && (!uses_engine || is_gte_command(i))) time += LONGEST_COMMAND;
        uses_engine |= uses_geometry_engine(i);
    }
    return time;
}

// Decides which parts check the time. Every path that returns to a part, or enters from outside, has to pass a check. All other
// paths only go forward, so the longest one can be summed up from the end.
void Parts::find_time_checks(u32 entry) {
    enum : u32 { LONGEST_WAY = SHORTEST_STRETCH };
    parts.at(entry).checks_time = true;
    for (auto& [address, part] : parts) {
        part.checks_time |= part.is_entry;
        part.for_each_successor([&, from = address](u32 next, bool called) {
            auto found = parts.find(next);
            if (found != parts.end()) found->second.checks_time |= called || next <= from;
        });
    }
    for (auto at = parts.rbegin(); at != parts.rend(); ++at) {
        Part& part = at->second;
        u32 own = longest_time(*this, part), more = 0;
        auto add = [&](u32 next) {
            auto found = parts.find(next);
            if (found == parts.end() || found->second.checks_time) return;
            found->second.checks_time = own + found->second.longest > LONGEST_WAY;
            if (!found->second.checks_time) more = std::max(more, found->second.longest);
        };
        part.for_each_successor([&](u32 next, bool) { add(next); });
        for (u32 n : part.refetches) add(part.start + 4 * n);
        part.longest = own + more;
    }
}
