#include "translator/scratchpad.h"

#include <map>

namespace {

enum : u32 { SCRATCHPAD = 0x1F800000, SIZE = 0x400, RESULTS = 0xC };

bool is_near(u32 offset) { return offset + SIZE < 2 * SIZE; }

// Registers that point into the scratchpad, one bit each.
void pass(u32& pointers, Instruction i) {
    bool a = pointers >> i.rs() & 1, b = pointers >> i.rt() & 1, points = false;
    switch (i.opcode()) {
    case OP_LUI: points = i.immediate() << 16 == SCRATCHPAD; break;
    case OP_ADDI:
    case OP_ADDIU: points = a && is_near(i.signed_immediate()); break;
    case OP_ORI: points = a && i.immediate() < SIZE; break;
    case OP_SPECIAL:
        if (i.function() == FN_ADD || i.function() == FN_ADDU || i.function() == FN_OR) points = a != b;
        if (i.function() == FN_SUB || i.function() == FN_SUBU) points = a && !b;
        break;
    }
    u32 written = 1u << written_register(i);
    pointers = (points ? pointers | written : pointers & ~written) & ~1u;
}

} // namespace

std::set<u32> find_scratchpad_accesses(const Image& image, const Routine& routine) {
    std::map<u32, const Block*> blocks;
    std::map<u32, u32> pointers; // on every way into a block
    for (const Block& block : routine.blocks) blocks[block.start] = &block;
    std::vector<u32> open = {routine.entry};
    pointers[routine.entry] = 0;
    std::set<u32> accesses;
    while (!open.empty()) {
        const Block& block = *blocks[open.back()];
        open.pop_back();
        u32 now = pointers[block.start];
        for (u32 pc = block.start; pc < block.behind(); pc += 4) {
            Instruction i = {image.word(pc)};
            bool is_access = is_load(i) || is_store(i) || i.opcode() == OP_LWC2;
            accesses.erase(pc);
            if (is_access && (now >> i.rs() & 1) && is_near(i.signed_immediate())) accesses.insert(pc);
            pass(now, i);
        }
        block.for_each_successor([&](u32 next, bool called) {
            // Code that goes on using a register knows that the call leaves it alone.
            u32 then = called ? now & ~(u32)RESULTS : now;
            auto known = pointers.find(next);
            if (!blocks.count(next) || (known != pointers.end() && (known->second & ~then) == 0)) return;
            pointers[next] = known == pointers.end() ? then : known->second & then;
            open.push_back(next);
        });
    }
    return accesses;
}
