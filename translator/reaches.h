// Groups a part's memory accesses into reaches: accesses with the same base register, such as those to a stack frame or a
// structure. One check of a reach's lowest and highest address proves that all of them are to RAM.
#pragma once

#include "translator/parts.h"

struct Reach {
    u32 base;      // the base register
    u32 first;     // number of the instruction before which the reach is checked
    i32 low, high; // offsets of the first and last word
    u32 align;     // address bits that have to be clear
    bool has_stores = false;
    i32 store_low = 0, store_high = 0;
};

class Reaches {
public:
    Reaches(const Parts& all, const Part& part);
    // Returns the reach of instruction n, or null if its access is checked alone.
    const Reach* of(u32 n) const { return member_[n] < 0 ? nullptr : &reaches_[(u32)member_[n]]; }

private:
    bool join(Reach& reach, Instruction i);
    std::vector<Reach> reaches_;
    std::vector<int> member_;
};
