// Loops that fit the instruction cache, so that their lines are mostly there. Without calls, those that each pass fetches are
// there for certain in the next passes: they needn't be looked for.
#pragma once

#include "translator/parts.h"

struct Loop {
    u32 head, last;           // its parts' addresses; all between belong to it
    std::map<u32, u32> lines; // the first address in each line that every pass runs; none with calls

    bool contains(u32 address) const { return address >= head && address <= last; }
    // Whether the instruction was fetched for certain, after a pass.
    bool has_fetched(u32 address) const;
};

// The inner ones first.
std::vector<Loop> find_loops(const Parts& all);
