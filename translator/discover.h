// Finds the code in an image: from its known entries along the control flow, through constants and words of data that name
// plausible code, and through jump tables. What it misses is interpreted; what it takes for code by mistake is never run.
#pragma once

#include "translator/image.h"

#include "runtime/include/guest_instruction.h"

#include <set>

// How a block ends. All but FALLS and ODD have a delay slot, which belongs to the block.
enum class End {
    FALLS,    // into the next block
    BRANCH,   // to `target` if a condition holds, else into the next block
    JUMP,     // to `target`
    CALL,     // to `target`, returning to the address after the block
    JUMP_REG, // to one of `table`, or anywhere
    CALL_REG,
    ODD // before an instruction that only the interpreter runs
};

struct Block {
    u32 start, count; // instructions
    End end;
    u32 target = 0;
    std::vector<u32> table;
    bool is_entry = false; // the dispatcher may enter here

    u32 end_address() const { return start + 4 * count; }
    bool has_slot() const { return end != End::FALLS && end != End::ODD; }

    // Calls visit(address, after_call) for each successor of the block.
    template <typename F> void for_each_successor(F visit) const {
        switch (end) {
        case End::CALL:
        case End::CALL_REG: visit(end_address(), true); break;
        case End::BRANCH: visit(target, false); [[fallthrough]];
        case End::FALLS: visit(end_address(), false); break;
        case End::JUMP: visit(target, false); break;
        case End::JUMP_REG:
            for (u32 address : table) visit(address, false);
            break;
        case End::ODD: break;
        }
    }
};

struct Routine {
    u32 entry;
    std::vector<Block> blocks;              // in order of address
    std::set<u32> scratchpad_accesses = {}; // loads and stores that most likely access the scratchpad
};

// Returns the routines sorted by address. No instruction belongs to two of them.
std::vector<Routine> discover(const Image& image);

// Whether only the interpreter can run the instruction at the address; for a branch, together with its delay slot.
bool is_odd(const Image& image, u32 address);
