#include "translator/carried.h"

#include <map>

namespace {

enum : u32 { RESULT = 1u << 2, ARGUMENTS = 0xF0, SXY0 = 12, SXYP = 15 };

bool is_screen_position(Instruction i) { return i.opcode() == OP_COP2 && i.rs() == 0 && i.rd() >= SXY0 && i.rd() <= SXYP; }
// Returns the source register if the instruction is a move, otherwise 0.
u32 moved_register(Instruction i) {
    const bool moves = i.opcode() == OP_SPECIAL && (i.function() == FN_ADDU || i.function() == FN_OR);
    return !moves || (i.rs() && i.rt()) ? 0 : i.rs() | i.rt();
}

struct Way {
    // Registers that may hold a word from elsewhere at a block's start, one bit each.
    u32 words = 0;
    // Registers whose word at a block's start may later be stored unchanged, one bit each.
    u32 wanted = 0;
};

class Search {
public:
    Search(const Image& image, const Routine& routine) : image_(image), routine_(routine) {}

    std::set<u32> run() {
        ways_[routine_.entry].words = ARGUMENTS;
        repeat([this](const Block& block) { return follow(block); });
        repeat([this](const Block& block) { return look_back(block); });
        return carrying_;
    }

private:
    template <typename Pass> void repeat(Pass pass) {
        for (bool changed = true; changed;) {
            changed = false;
            for (const Block& block : routine_.blocks) changed |= pass(block);
        }
    }

    // Goes forward, and finds the registers that may hold a word from elsewhere, and the stores that may store one.
    bool follow(const Block& block) {
        u32 words = ways_[block.start].words;
        for (u32 pc = block.start; pc < block.end_address(); pc += 4) {
            const Instruction i = {image_.word(pc)};
            const u32 written = 1u << written_register(i) & ~1u;
            if (i.opcode() == OP_SW && (words >> i.rt() & 1)) carrying_.insert(pc);
            const bool gets_one = i.opcode() == OP_LW || is_screen_position(i) || (words >> moved_register(i) & 1);
            words = gets_one ? words | written : words & ~written;
        }
        bool changed = false;
        block.for_each_successor([&](u32 next, bool called) {
            u32& known = ways_[next].words;
            const u32 before = known;
            known |= called ? words | RESULT : words;
            changed |= known != before;
        });
        return changed;
    }

    // Goes backward, and finds the loads and moves from which those stores get their word.
    bool look_back(const Block& block) {
        u32 wanted = block.end == End::JUMP_REG ? (u32)RESULT : 0;
        block.for_each_successor([&](u32 next, bool called) {
            const u32 there = ways_[next].wanted;
            wanted |= called ? (there & ~RESULT) | ARGUMENTS : there;
        });
        for (u32 pc = block.end_address(); pc > block.start;) {
            pc -= 4;
            const Instruction i = {image_.word(pc)};
            const u32 written = 1u << written_register(i) & ~1u, moved = moved_register(i);
            if (i.opcode() == OP_SW && carrying_.count(pc)) wanted |= 1u << i.rt();
            if (!(wanted & written)) continue;
            wanted &= ~written;
            if (moved) wanted |= 1u << moved;
            if (moved || i.opcode() == OP_LW || is_screen_position(i)) carrying_.insert(pc);
        }
        u32& known = ways_[block.start].wanted;
        const bool changed = known != wanted;
        known = wanted;
        return changed;
    }

    const Image& image_;
    const Routine& routine_;
    std::map<u32, Way> ways_; // by the address of the block
    std::set<u32> carrying_;
};

} // namespace

std::set<u32> find_carried_words(const Image& image, const Routine& routine) { return Search(image, routine).run(); }
