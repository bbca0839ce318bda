// Loops without calls, and the cache lines that each of their passes fetches: once they are all there they needn't be
// looked for in the next passes.
#pragma once

#include "translator/parts.h"

struct Loop {
    u32 head, last;           // its parts' addresses; all between belong to it
    std::map<u32, u32> lines; // the first address in each line that every pass runs

    bool contains(u32 address) const { return address >= head && address <= last; }
    // Whether the instruction was fetched for certain, after a pass.
    bool has_fetched(u32 address) const;
};

// The inner ones first.
std::vector<Loop> find_loops(const Parts& all);
