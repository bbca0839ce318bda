#include "translator/discover.h"

#include "runtime/include/load_shadow.h"
#include "translator/scratchpad.h"

#include <algorithm>
#include <map>
#include <optional>
#include <set>

namespace {

// Returns true if the instruction after a load still sees the register's old value.
bool shows_load_delay(const Image& image, u32 address) {
    Instruction load = {image.word(address)};
    if (!is_load(load) || !load.rt() || !image.region_of(address + 4)) return false;
    Instruction next = {image.word(address + 4)};
    bool is_same = is_load(next) && next.rt() == load.rt();
    if (is_same) return next.opcode() != OP_LWL && next.opcode() != OP_LWR; // these two merge with the new value
    return read_registers(next) >> load.rt() & 1;
}

enum : u8 {
    CODE = 1,
    LEADER = 2,   // a block begins
    FUNCTION = 4, // a function begins
    ENTRY = 8,    // the dispatcher may enter here
    SLOT = 16     // a delay slot
};
enum : u32 {
    LONGEST_FUNCTION = 1024, // in instructions; the rest becomes a function of its own
    LONGEST_TABLE = 1024,
    LOOK_BACK = 64,
    RA = 31,
    SP = 29
};

bool is_unconditional(Instruction i) {
    return i.opcode() == OP_J || (i.opcode() == OP_SPECIAL && i.function() == FN_JR) ||
           (i.opcode() == OP_BEQ && i.rs() == i.rt());
}

bool is_known_function(u32 f) {
    return (f <= FN_BREAK && f != 1 && f != 5 && f != 10 && f != 11) || (f >= FN_MFHI && f <= FN_MTLO) ||
           (f >= FN_MULT && f <= FN_DIVU) || (f >= FN_ADD && f <= FN_NOR) || f == FN_SLT || f == FN_SLTU;
}

// Returns true if compilers write such an instruction. Data rarely decodes to nothing but these.
bool is_ordinary(Instruction i) {
    if (!instruction_is_supported(i)) return false;
    if (i.opcode() == OP_LUI) return i.rs() == 0;
    if (i.opcode() != OP_SPECIAL || i.word == 0) return true;
    u32 f = i.function(), fixed = f < FN_SLLV ? i.rs() : i.shift();
    if (f == FN_SYSCALL || f == FN_BREAK) return true;
    return is_known_function(f) && fixed == 0;
}

// Tracks what is known about the registers' values along a straight run of instructions.
class Values {
public:
    std::optional<u32> constant(u32 reg) const { return known_[reg].kind == CONSTANT ? read(reg) : std::nullopt; }
    // Returns the address of the table from which the register's value was read.
    std::optional<u32> table(u32 reg) const { return known_[reg].kind == FROM_TABLE ? read(reg) : std::nullopt; }

    void pass(Instruction i) {
        Value a = known_[i.rs()], b = known_[i.rt()], result;
        switch (i.opcode()) {
        case OP_LUI: result = {CONSTANT, i.immediate() << 16}; break;
        case OP_ADDI:
        case OP_ADDIU: result = a.kind == FROM_TABLE ? Value{} : Value{a.kind, a.value + i.signed_immediate()}; break;
        case OP_ORI: result = a.kind == CONSTANT ? Value{CONSTANT, a.value | i.immediate()} : Value{}; break;
        case OP_LW:
            if (a.kind == INDEXED) result = {FROM_TABLE, a.value + i.signed_immediate()};
            break;
        case OP_SPECIAL:
            if (i.function() == FN_ADDU || i.function() == FN_ADD) result = sum(a, b);
            break;
        }
        known_[written_register(i)] = result;
        known_[0] = {CONSTANT, 0};
    }

private:
    enum Kind { UNKNOWN, CONSTANT, INDEXED, FROM_TABLE };
    struct Value {
        Kind kind = UNKNOWN;
        u32 value = 0;
    };
    static Value sum(Value a, Value b) {
        if (a.kind == CONSTANT && b.kind == CONSTANT) return {CONSTANT, a.value + b.value};
        if (a.kind == CONSTANT && b.kind == UNKNOWN) return {INDEXED, a.value};
        if (b.kind == CONSTANT && a.kind == UNKNOWN) return {INDEXED, b.value};
        return {};
    }
    std::optional<u32> read(u32 reg) const { return known_[reg].value; }
    Value known_[32];
};

class Discovery {
public:
    explicit Discovery(const Image& image) : image_(image) {
        for (const Region& region : image.regions) flags_.emplace_back(region.size / 4);
    }

    std::vector<Routine> run() {
        for (u32 entry : image_.entries) add_function(entry);
        do {
            follow_all();
            take_constants();
            if (waiting_.empty()) take_executed();
            if (waiting_.empty()) take_pointers();
            if (waiting_.empty()) take_gaps();
        } while (!waiting_.empty());
        return split_into_routines();
    }

private:
    u8* flags(u32 address) {
        for (size_t i = 0; i < flags_.size(); i++)
            if (image_.regions[i].contains(address) && !(address & 3))
                return &flags_[i][(address - image_.regions[i].start) / 4];
        return nullptr;
    }
    bool has(u32 address, u8 flag) {
        u8* f = flags(address);
        return f && (*f & flag);
    }
    Instruction at(u32 address) const { return {image_.word(address)}; }

    // --- Following control flow ---

    void add(u32 address, u8 what) {
        u8* f = flags(address);
        if (!f) return;
        if (!(*f & LEADER)) waiting_.push_back(address);
        *f |= what | LEADER;
    }
    void add_function(u32 address) { add(address, FUNCTION | ENTRY); }

    void follow_all() {
        while (!waiting_.empty()) {
            u32 address = waiting_.back();
            waiting_.pop_back();
            follow(address);
        }
    }

    // Follows one straight run of instructions.
    void follow(u32 pc) {
        Values values;
        for (; flags(pc) && !has(pc, CODE); pc += 4) {
            *flags(pc) |= CODE;
            Instruction i = at(pc);
            if (is_odd(image_, pc)) {
                // What follows an unknown instruction may not be code.
                bool ends = !instruction_is_supported(i) || (i.opcode() == OP_SPECIAL && i.function() == FN_BREAK);
                if (ends) return;
                // The interpreter mustn't stop between a load and an instruction that still sees the old value.
                return add(pc + 4 * (1 + is_control_transfer(i)), shows_load_delay(image_, pc) ? 0 : ENTRY);
            }
            if (is_control_transfer(i)) {
                *flags(pc + 4) |= SLOT;
                return leave(pc, i, values);
            }
            values.pass(i);
            note_constant(values, i);
        }
    }

    // Returns true if the code at the address opens a stack frame. A jump to such code leads to another function: some
    // functions end by jumping to the next one, as start-up code does to main. Compilers may move a few instructions before the
    // one that opens the frame.
    bool opens_frame(u32 address) {
        constexpr u32 MOVED = 8;
        for (u32 n = 0; n <= MOVED && flags(address) && !is_control_transfer(at(address)); n++, address += 4) {
            const Instruction i = at(address);
            if (i.opcode() == OP_ADDIU && i.rs() == SP && i.rt() == SP && i16(i.word) < 0) return true;
        }
        return false;
    }

    void leave(u32 pc, Instruction i, const Values& values) {
        u32 next = pc + 8;
        switch (i.opcode()) {
        case OP_J:
            if (opens_frame(i.jump_target(pc))) return add_function(i.jump_target(pc));
            return add(i.jump_target(pc), i.jump_target(pc) <= pc ? ENTRY : 0);
        case OP_JAL: add_function(i.jump_target(pc)); return add(next, ENTRY);
        case OP_SPECIAL:
            if (i.function() == FN_JALR) {
                if (auto target = values.constant(i.rs())) add_function(*target);
                return add(next, ENTRY);
            }
            if (auto table = find_table(pc, i, values)) return take_table(pc, *table);
            if (auto target = values.constant(i.rs())) add_function(*target);
            return;
        case OP_REGIMM:
            if (i.rt() & 16) {
                add_function(i.branch_target(pc));
                return add(next, ENTRY);
            }
        }
        u32 target = i.branch_target(pc);
        add(target, target <= pc ? (u8)ENTRY : (u8)0); // execution can resume at a loop's head
        if (!is_unconditional(i)) add(next, 0);
    }

    // Returns the address of the table from which the jump takes its target. This address may have been computed long before
    // the jump, for example outside a loop.
    std::optional<u32> find_table(u32 jump, Instruction i, const Values& values) {
        if (i.rs() == RA || values.table(i.rs())) return values.table(i.rs());
        Values longer;
        for (u32 n = LOOK_BACK; n; n--)
            if (has(jump - 4 * n, CODE | SLOT)) longer.pass(at(jump - 4 * n));
        return longer.table(i.rs());
    }

    // Adds the targets in a jump table, which ends at the first word that doesn't point to code near the jump. A wrong word at
    // the end does no harm.
    void take_table(u32 jump, u32 table) {
        std::vector<u32>& targets = tables_[jump];
        for (u32 n = 0; n < LONGEST_TABLE && image_.region_of(table + 4 * n); n++) {
            u32 target = image_.word(table + 4 * n);
            bool is_near = target - jump < 0x8000 || jump - target < 0x8000;
            if ((target & 3) || !is_near || !image_.region_of(target) || has(table + 4 * n, CODE)) break;
            targets.push_back(target);
        }
        for (u32 target : targets) add(target, ENTRY);
    }

    // --- Addresses of functions ---

    void note_constant(const Values& values, Instruction i) {
        if (i.opcode() != OP_ADDIU && i.opcode() != OP_ORI) return;
        if (auto value = values.constant(i.rt()))
            if (image_.region_of(*value)) constants_.insert(*value);
    }

    // Returns true if the address looks like the start of a function, although no known call leads there. The code has to
    // follow the end of other code or open a stack frame, and to decode cleanly up to its own end.
    bool looks_like_function(u32 address) {
        if (!flags(address) || has(address, FUNCTION)) return false;
        bool follows_end = !flags(address - 8) || is_unconditional(at(address - 8)) || at(address - 4).word == 0;
        bool opens_frame = at(address).opcode() == OP_ADDIU && at(address).rs() == SP && at(address).rt() == SP;
        if (!follows_end && !opens_frame) return false;
        if (has(address, CODE)) return has(address, LEADER);
        for (u32 n = 0, pc = address; n < LONGEST_FUNCTION && flags(pc + 4); n++, pc += 4) {
            Instruction i = at(pc);
            if (!is_ordinary(i) || (n == 0 && i.word == 0)) return false;
            if (i.opcode() == OP_SPECIAL && i.function() == FN_JR) return n > 0 || i.rs() == RA;
            if (i.opcode() == OP_J) return flags(i.jump_target(pc)) != nullptr;
        }
        return false;
    }

    void take_constants() {
        std::set<u32> constants;
        constants.swap(constants_);
        for (u32 value : constants)
            if (looks_like_function(value)) add_function(value);
    }

    // Adds code that was seen to run, although no known code leads to it.
    void take_executed() {
        for (u32 address : image_.executed) {
            if (has(address, CODE | SLOT)) continue;
            add_function(address);
            follow_all();
        }
    }

    void take_pointers() {
        for (const Region& region : image_.regions) {
            for (u32 address = region.start; region.contains(address); address += 4) {
                if (has(address, CODE | SLOT)) continue;
                u32 value = image_.word(address);
                if (looks_like_function(value)) add_function(value);
            }
        }
    }

    // Adds functions that are only called by other programs, such as overlays. Such a function follows the end of another one.
    void take_gaps() {
        for (const Region& region : image_.regions) {
            bool behind_end = false;
            for (u32 address = region.start; region.contains(address); address += 4) {
                if (flags(address - 8) && is_unconditional(at(address - 8))) behind_end = true;
                if (at(address).word == 0) continue;
                if (behind_end && !has(address, CODE) && looks_like_function(address)) {
                    add_function(address);
                    follow_all(); // so that the end of one of its blocks isn't taken for a function's end
                }
                behind_end = false;
            }
        }
    }

    // --- Blocks and routines ---

    Block read_block(u32 start) {
        Block block = {start, 0, End::FALLS, 0, {}, has(start, ENTRY)};
        for (u32 pc = start;; pc += 4) {
            if (!has(pc, CODE) || (pc != start && has(pc, LEADER))) return block;
            if (is_odd(image_, pc)) {
                block.end = End::ODD;
                return block;
            }
            block.count++;
            Instruction i = at(pc);
            if (!is_control_transfer(i)) continue;
            block.count++;
            finish(block, pc, i);
            return block;
        }
    }

    void finish(Block& block, u32 pc, Instruction i) {
        bool is_call = i.opcode() == OP_JAL || (i.opcode() == OP_REGIMM && (i.rt() & 16));
        if (i.opcode() == OP_SPECIAL) {
            block.end = i.function() == FN_JR ? End::JUMP_REG : End::CALL_REG;
            if (tables_.count(pc)) block.table = tables_[pc];
        } else if (i.opcode() == OP_J || i.opcode() == OP_JAL) {
            block.end = is_call ? End::CALL : End::JUMP;
            block.target = i.jump_target(pc);
        } else {
            block.end = is_call && i.rs() == 0 ? End::CALL : is_unconditional(i) ? End::JUMP : End::BRANCH;
            block.target = i.branch_target(pc);
        }
    }

    std::vector<u32> successors(const Block& block) {
        switch (block.end) {
        case End::FALLS:
        case End::CALL:
        case End::CALL_REG: return {block.end_address()};
        case End::BRANCH: return {block.target, block.end_address()};
        case End::JUMP: return {block.target};
        case End::JUMP_REG: return block.table;
        case End::ODD: return {block.end_address() + 4 * (1 + is_control_transfer(at(block.end_address())))};
        }
        return {};
    }

    // Collects the blocks that can be reached without passing another function's entry, and that belong to no other function.
    Routine collect(u32 entry) {
        Routine routine = {entry, {}};
        u32 size = 0;
        std::vector<u32> open = {entry};
        while (!open.empty()) {
            u32 start = open.back();
            open.pop_back();
            if (start != entry && has(start, FUNCTION)) continue;
            if (!has(start, CODE)) continue;
            if (owned_.count(start)) {
                // Another function reaches this block through the dispatcher.
                if (owned_[start] != entry) *flags(start) |= ENTRY;
                continue;
            }
            if (size > LONGEST_FUNCTION) {
                *flags(start) |= FUNCTION | ENTRY;
                more_.push_back(start);
                continue;
            }
            owned_[start] = entry;
            Block block = read_block(start);
            size += block.count;
            for (u32 next : successors(block)) open.push_back(next);
            routine.blocks.push_back(std::move(block));
        }
        return routine;
    }

    std::vector<Routine> split_into_routines() {
        std::vector<Routine> routines;
        std::vector<u32> entries;
        for (const Region& region : image_.regions)
            for (u32 address = region.start; region.contains(address); address += 4)
                if (has(address, FUNCTION) && has(address, CODE)) entries.push_back(address);
        for (u32 entry : entries) {
            more_ = {entry};
            while (!more_.empty()) {
                u32 next = more_.back();
                more_.pop_back();
                if (!owned_.count(next)) routines.push_back(collect(next));
            }
        }
        for (Routine& routine : routines) {
            for (Block& block : routine.blocks) block.is_entry = has(block.start, ENTRY);
            std::sort(routine.blocks.begin(), routine.blocks.end(),
                      [](const Block& a, const Block& b) { return a.start < b.start; });
        }
        std::sort(routines.begin(), routines.end(), [](const Routine& a, const Routine& b) { return a.entry < b.entry; });
        return routines;
    }

    const Image& image_;
    std::vector<std::vector<u8>> flags_; // one element per word of each region
    std::vector<u32> waiting_;
    std::set<u32> constants_;
    std::map<u32, std::vector<u32>> tables_; // targets of each jump, by the jump's address
    std::map<u32, u32> owned_;               // maps a block's start to its function's entry
    std::vector<u32> more_;
};

bool is_odd_alone(Instruction i) {
    switch (i.opcode()) {
    case OP_SPECIAL: return i.function() == FN_SYSCALL || i.function() == FN_BREAK || !is_known_function(i.function());
    case OP_COP0: return !instruction_is_supported(i) || !is_move_from_coprocessor(i);
    }
    return !instruction_is_supported(i);
}

} // namespace

bool is_odd(const Image& image, u32 address) {
    Instruction i = {image.word(address)};
    if (is_odd_alone(i) || shows_load_delay(image, address)) return true;
    if (!is_control_transfer(i)) return false;
    if (!image.region_of(address + 4)) return true;
    Instruction slot = {image.word(address + 4)};
    // If a delay slot turns out to need the interpreter, its branch runs again. So the branch mustn't change a register that it
    // reads.
    bool links_its_source = i.opcode() == OP_SPECIAL && i.function() == FN_JALR && i.rd() == i.rs();
    bool links_on_condition = i.opcode() == OP_REGIMM && (i.rt() & 16) && !(i.rt() == RT_BGEZAL && i.rs() == 0);
    return links_its_source || links_on_condition || is_control_transfer(slot) || is_odd_alone(slot);
}

std::vector<Routine> discover(const Image& image) {
    std::vector<Routine> routines = Discovery(image).run();
    find_scratchpad_accesses(image, routines);
    return routines;
}
