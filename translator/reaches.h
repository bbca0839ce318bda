// Memory accesses of a straight run of instructions that go through the same register, a stack frame or a structure: one
// look at the first and the last address finds out that all of them are RAM.
#pragma once

#include "translator/parts.h"

struct Reach {
    u32 base;      // register
    u32 first;     // instruction at which it is looked at
    i32 low, high; // offsets of its first and last word
    u32 align;     // address bits that have to be clear
    bool has_stores = false;
    i32 store_low = 0, store_high = 0;
};

class Reaches {
public:
    Reaches(const Parts& all, const Part& part);
    // That of an instruction, or null where it is alone.
    const Reach* of(u32 n) const { return member_[n] < 0 ? nullptr : &reaches_[(u32)member_[n]]; }

private:
    bool join(Reach& reach, Instruction i);
    std::vector<Reach> reaches_;
    std::vector<int> member_;
};
