// Finds loops that fit in the instruction cache. If a loop has no calls, the lines that every pass fetches are certain to be in
// the cache from the second pass on, and needn't be checked.
#pragma once

#include "translator/parts.h"

struct Loop {
    u32 head, last;           // addresses of its first and last part; all parts between belong to it
    std::map<u32, u32> lines; // for each line that every pass runs, the first address there; empty if the loop has calls

    bool contains(u32 address) const { return address >= head && address <= last; }
    // Whether the instruction is certain to be in the cache after a pass.
    bool has_fetched(u32 address) const;
};

// Returns inner loops first.
std::vector<Loop> find_loops(const Parts& all);
