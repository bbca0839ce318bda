// Finds the code in an image. The search starts at the known entries, and follows the control flow, jump tables, and constants
// and words of data that seem to be addresses of code. Code that isn't found is interpreted. Data that is taken for code by
// mistake is never run.
#pragma once

#include "translator/image.h"

#include "runtime/include/guest_instruction.h"

#include <set>

// How a block ends. Blocks that end with a branch, jump or call include its delay slot.
enum class End {
    FALLS,    // continues in the next block
    BRANCH,   // goes to `target` if a condition holds, otherwise to the next block
    JUMP,     // goes to `target`
    CALL,     // calls `target`, which returns to the address after the block
    JUMP_REG, // goes to an address in `table`, or anywhere
    CALL_REG,
    ODD // stops before an instruction that only the interpreter runs
};

struct Block {
    u32 start, count; // `count` is in instructions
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

// Returns true if only the interpreter can run the instruction at the address. Checks a branch together with its delay slot.
bool is_odd(const Image& image, u32 address);
