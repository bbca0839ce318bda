// Finds loops that fit in the instruction cache. If a loop has no calls, the lines that every pass fetches are certain to be in
// the cache from the second pass on, and needn't be checked.
#pragma once

#include "translator/parts.h"

struct Loop {
    u32 head, last; // addresses of its first and last part; all parts between belong to it
    // For each cache line that every pass runs, the first address that is run there. Empty if the loop has calls, or is too
    // complex.
    std::map<u32, u32> lines;

    bool contains(u32 address) const { return address >= head && address <= last; }
    // Returns true if the instruction is certain to be in the cache after a pass.
    bool has_fetched(u32 address) const;
};

// Returns the loops of a routine, inner loops first.
std::vector<Loop> find_loops(const Parts& all);
