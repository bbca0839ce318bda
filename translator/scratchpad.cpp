#include "translator/scratchpad.h"

#include <map>

namespace {

enum : u32 { SCRATCHPAD = 0x1F800000, SIZE = 0x400, RESULTS = 0xC };

bool is_near(u32 offset) { return offset + SIZE < 2 * SIZE; }

// What points into the scratchpad, one bit each: registers, and words of the stack frame that keep some meanwhile.
struct Pointers {
    u32 registers = 0;
    u64 frame = 0;
    Pointers operator&(Pointers other) const { return {registers & other.registers, frame & other.frame}; }
    friend bool operator==(Pointers, Pointers) = default;
};

void pass(Pointers& pointers, Instruction i) {
    enum : u32 { SP = 29, FRAME = 64 * 4 };
    const bool a = pointers.registers >> i.rs() & 1, b = pointers.registers >> i.rt() & 1;
    const bool is_in_frame = i.rs() == SP && i.signed_immediate() < FRAME;
    const u64 word = 1ull << (i.immediate() / 4 & 63);
    bool points = false;
    switch (i.opcode()) {
    case OP_LW: points = is_in_frame && (pointers.frame & word); break;
    case OP_SW:
        if (is_in_frame) pointers.frame = b ? pointers.frame | word : pointers.frame & ~word;
        return;
    case OP_LUI: points = i.immediate() << 16 == SCRATCHPAD; break;
    case OP_ADDI:
    case OP_ADDIU: points = a && is_near(i.signed_immediate()); break;
    case OP_ORI: points = a && i.immediate() < SIZE; break;
    case OP_SPECIAL:
        if (i.function() == FN_ADD || i.function() == FN_ADDU || i.function() == FN_OR) points = a != b;
        if (i.function() == FN_SUB || i.function() == FN_SUBU) points = a && !b;
        break;
    }
    const u32 written = 1u << written_register(i);
    pointers.registers = (points ? pointers.registers | written : pointers.registers & ~written) & ~1u;
    if (written == 1u << SP) pointers.frame = 0;
}

} // namespace

std::set<u32> find_scratchpad_accesses(const Image& image, const Routine& routine) {
    std::map<u32, const Block*> blocks;
    std::map<u32, Pointers> pointers; // on every way into a block
    for (const Block& block : routine.blocks) blocks[block.start] = &block;
    std::vector<u32> open = {routine.entry};
    pointers[routine.entry] = {};
    std::set<u32> accesses;
    while (!open.empty()) {
        const Block& block = *blocks[open.back()];
        open.pop_back();
        Pointers now = pointers[block.start];
        for (u32 pc = block.start; pc < block.behind(); pc += 4) {
            Instruction i = {image.word(pc)};
            bool is_access = is_load(i) || is_store(i) || i.opcode() == OP_LWC2;
            accesses.erase(pc);
            if (is_access && (now.registers >> i.rs() & 1) && is_near(i.signed_immediate())) accesses.insert(pc);
            pass(now, i);
        }
        block.for_each_successor([&](u32 next, bool called) {
            // Code that goes on using a register knows that the call leaves it alone.
            Pointers then = now;
            if (called) then.registers &= ~(u32)RESULTS;
            auto known = pointers.find(next);
            if (known != pointers.end()) then = then & known->second;
            if (!blocks.count(next) || (known != pointers.end() && then == known->second)) return;
            pointers[next] = then;
            open.push_back(next);
        });
    }
    return accesses;
}
