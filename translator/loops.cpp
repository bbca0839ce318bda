#include "translator/loops.h"

#include <algorithm>
#include <set>

enum : u32 { LINE = 16, CACHE = 4096, MOST_LINES = 16 };

bool Loop::has_fetched(u32 address) const {
    auto line = lines.find(address / LINE);
    return line != lines.end() && line->second <= address;
}

namespace {

// Returns the last part that jumps back to each loop head.
std::map<u32, u32> find_jumps_back(const Parts& all) {
    std::map<u32, u32> lasts;
    for (auto& [address, part] : all.parts)
        part.for_each_successor([&, from = address](u32 next, bool called) {
            if (!called && next <= from && all.find(next)) lasts[next] = std::max(lasts[next], from);
        });
    return lasts;
}

// Returns true if a pass can return to the head without running the part `left_out`. If `left_out` is 0, all parts may run.
bool can_pass_without(const Parts& all, const Loop& loop, u32 left_out) {
    std::set<u32> seen;
    std::vector<u32> open = {loop.head};
    while (!open.empty()) {
        u32 address = open.back();
        open.pop_back();
        if (address == left_out || !loop.contains(address) || !seen.insert(address).second) continue;
        bool is_back = false;
        all.find(address)->for_each_successor([&](u32 next, bool) {
            is_back |= next == loop.head;
            if (all.find(next)) open.push_back(next);
        });
        if (is_back) return true;
    }
    return false;
}

// Returns true if a jump back makes a loop, and the loop fits in the cache. Not every jump back makes one: compilers also move
// unlikely code behind the rest, from where it jumps back.
bool is_loop(const Parts& all, const Loop& loop) {
    return is_cached(loop.head) && all.find(loop.last)->end_address() - loop.head <= CACHE - LINE &&
           can_pass_without(all, loop, 0);
}

// Returns true if other code may run during a pass, and replace lines in the cache.
bool leads_out(const Parts& all, const Loop& loop) {
    for (auto at = all.parts.lower_bound(loop.head); at != all.parts.end() && at->first <= loop.last; ++at) {
        const End end = at->second.end;
        if (end == End::CALL || end == End::CALL_REG || end == End::ODD) return true;
    }
    return false;
}

std::map<u32, u32> find_lines(const Parts& all, const Loop& loop) {
    enum : u32 { MOST_PARTS = 64 };
    std::map<u32, u32> lines;
    u32 count = 0;
    for (auto at = all.parts.lower_bound(loop.head); at != all.parts.end() && at->first <= loop.last; ++at) {
        if (++count > MOST_PARTS) return {};
        const Part& part = at->second;
        if (can_pass_without(all, loop, part.start)) continue;
        for (u32 address = part.start; address < part.end_address(); address += 4) {
            auto [line, is_new] = lines.insert({address / LINE, address});
            if (!is_new) line->second = std::min(line->second, address);
        }
    }
    return lines.size() <= MOST_LINES ? lines : std::map<u32, u32>{};
}

} // namespace

std::vector<Loop> find_loops(const Parts& all) {
    std::vector<Loop> loops;
    for (auto [head, last] : find_jumps_back(all)) {
        Loop loop = {head, last, {}};
        if (!is_loop(all, loop)) continue;
        if (!leads_out(all, loop)) loop.lines = find_lines(all, loop);
        loops.push_back(std::move(loop));
    }
    std::sort(loops.begin(), loops.end(), [](const Loop& a, const Loop& b) { return a.last - a.head < b.last - b.head; });
    return loops;
}
