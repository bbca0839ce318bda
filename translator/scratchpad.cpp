#include "translator/scratchpad.h"

#include "runtime/include/console.h"

#include <cstdlib>
#include <map>

namespace {

enum : u32 { RESULTS = 0xC, ARGUMENTS = 0xF0 };

bool is_near(u32 offset) { return offset + SCRATCHPAD_BYTES < 2 * SCRATCHPAD_BYTES; }

// The registers that point into the scratchpad, and the words of the stack frame in which such pointers are saved. Each has one
// bit.
struct Pointers {
    u32 registers = 0;
    u64 frame = 0;
    // Registers that hold the negative of such a pointer. Compilers add it to another pointer to get the distance between the
    // two.
    u32 negated = 0;

    // Returns 1 if the register points into the scratchpad, -1 if it holds the negative of such a pointer, otherwise 0.
    i32 factor(u32 reg) const { return (i32)(registers >> reg & 1) - (i32)(negated >> reg & 1); }
    void set_factor(u32 reg, i32 factor) {
        const u32 bit = 1u << reg & ~1u;
        registers = factor == 1 ? registers | bit : registers & ~bit;
        negated = factor == -1 ? negated | bit : negated & ~bit;
    }
    void keep(u32 kept) { registers &= kept, negated &= kept; }
    Pointers operator&(Pointers other) const {
        return {registers & other.registers, frame & other.frame, negated & other.negated};
    }
    friend bool operator==(Pointers, Pointers) = default;
};

void pass(Pointers& pointers, Instruction i) {
    enum : u32 { SP = 29, FRAME = 64 };
    const i32 a = pointers.factor(i.rs()), b = pointers.factor(i.rt()), offset = (i32)i.signed_immediate();
    const bool is_in_frame = i.rs() == SP && (u32)offset < 4 * FRAME;
    const u64 word = 1ull << ((u32)offset / 4 % FRAME);
    const u32 upper = i.immediate() << 16;
    i32 factor = 0;
    switch (i.opcode()) {
    case OP_LW: factor = is_in_frame && (pointers.frame & word); break;
    case OP_SW:
        if (is_in_frame) pointers.frame = b == 1 ? pointers.frame | word : pointers.frame & ~word;
        return;
    case OP_LUI: factor = upper == SCRATCHPAD ? 1 : 0 - upper - SCRATCHPAD <= 0x10000 ? -1 : 0; break;
    case OP_ADDI:
    case OP_ADDIU:
        if (i.rs() == SP && i.rt() == SP) { // the stack frame moves, so saved words have new offsets
            const u32 words = (u32)std::abs(offset) / 4;
            pointers.frame = words >= FRAME ? 0 : offset < 0 ? pointers.frame << words : pointers.frame >> words;
            return;
        }
        factor = a < 0 || is_near((u32)offset) ? a : 0;
        break;
    case OP_ORI: factor = a < 0 || i.immediate() < SCRATCHPAD_BYTES ? a : 0; break;
    case OP_SPECIAL:
        if (i.function() == FN_ADD || i.function() == FN_ADDU || i.function() == FN_OR) factor = a + b;
        if (i.function() == FN_SUB || i.function() == FN_SUBU) factor = a - b;
        break;
    }
    const u32 written = written_register(i);
    pointers.set_factor(written, factor);
    if (written == SP) pointers.frame = 0;
}

// The pointers that each function receives on every known path, whether it is reached by a call or by a jump from another
// function.
using Handed = std::map<u32, Pointers>;

void hand_over(Handed& handed, u32 function, Pointers pointers) {
    auto [known, is_new] = handed.insert({function, pointers});
    if (!is_new) known->second = known->second & pointers;
}

std::set<u32> follow_pointers(const Image& image, const Routine& routine, const Handed& arguments, Handed& handed) {
    std::map<u32, const Block*> blocks;
    std::map<u32, Pointers> pointers; // pointers that are known on every path into each block
    for (const Block& block : routine.blocks) blocks[block.start] = &block;
    std::vector<u32> open = {routine.entry};
    auto argument = arguments.find(routine.entry);
    pointers[routine.entry] = argument == arguments.end() ? Pointers{} : argument->second;
    while (!open.empty()) {
        const Block& block = *blocks[open.back()];
        open.pop_back();
        Pointers now = pointers[block.start];
        for (u32 pc = block.start; pc < block.end_address(); pc += 4) pass(now, {image.word(pc)});
        block.for_each_successor([&](u32 next, bool called) {
            // After a call, only the result registers lose their pointers. If the code goes on using another register, the
            // callee has preserved it.
            Pointers then = now;
            if (called) then.keep(~(u32)RESULTS);
            auto known = pointers.find(next);
            if (known != pointers.end()) then = then & known->second;
            if (!blocks.count(next) || (known != pointers.end() && then == known->second)) return;
            pointers[next] = then;
            open.push_back(next);
        });
    }
    std::set<u32> accesses;
    for (auto [start, now] : pointers) {
        const Block& block = *blocks[start];
        for (u32 pc = start; pc < block.end_address(); pc += 4) {
            const Instruction i = {image.word(pc)};
            const bool is_access = is_load(i) || is_store(i) || i.opcode() == OP_LWC2;
            if (is_access && now.factor(i.rs()) == 1 && is_near(i.signed_immediate())) accesses.insert(pc);
            pass(now, i);
        }
        block.for_each_successor([&, left = now](u32 next, bool called) {
            if (!called && !blocks.count(next)) hand_over(handed, next, left);
        });
        now.keep(ARGUMENTS);
        if (block.end == End::CALL) hand_over(handed, block.target, now);
    }
    return accesses;
}

} // namespace

void find_scratchpad_accesses(const Image& image, std::vector<Routine>& routines) {
    enum : u32 { DEPTH = 6 }; // number of nested calls through which pointers are followed
    Handed arguments;
    for (u32 n = 0; n <= DEPTH; n++) {
        Handed handed;
        for (Routine& routine : routines) routine.scratchpad_accesses = follow_pointers(image, routine, arguments, handed);
        if (handed == arguments) return;
        arguments = std::move(handed);
    }
}
