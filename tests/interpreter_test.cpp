// Tests the interpreter's instructions. Each case runs in both modes: with decoded blocks, and one instruction at a time.
#include "runtime/core/cycle_scale.h"
#include "runtime/core/cycles.h"
#include "runtime/core/icache.h"
#include "runtime/include/guest_instruction.h"
#include "tests/guest_rig.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <vector>

namespace {
using namespace mips;

enum : u32 { CODE = 0x80010000, DATA = 0x80020000, KERNEL_CODE = 0x80008000, VECTOR = 0x80000080 };
enum Way { DECODED, ONE_AT_A_TIME };

constexpr u32 three(u32 function, u32 rd, u32 rs, u32 rt) { return rs << 21 | rt << 16 | rd << 11 | function; }
constexpr u32 shift(u32 function, u32 rd, u32 rt, u32 by) { return rt << 16 | rd << 11 | by << 6 | function; }
constexpr u32 jal(u32 target) { return 3u << 26 | (target >> 2 & 0x3FFFFFF); }
constexpr u32 jalr(u32 rd, u32 rs) { return rs << 21 | rd << 11 | 9; }

void run(CPUState* cpu, Way way, u32 pc) {
    if (way == ONE_AT_A_TIME) g_psx_slow_access |= SLOW_WATCH;
    run_from(cpu, pc);
    g_psx_slow_access &= ~(u32)SLOW_WATCH;
}

struct Interpreter : testing::TestWithParam<Way> {
    CPUState* cpu = power_on();

    void run_code(std::initializer_list<u32> words, u32 at = CODE) {
        place(place(at, words), {jr(ZERO), NOP});
        run(cpu, GetParam(), at);
    }
    u32 word_at(u32 address) { return psx_guest_read_word(address); }
};
INSTANTIATE_TEST_SUITE_P(Ways, Interpreter, testing::Values(DECODED, ONE_AT_A_TIME),
                         [](auto& info) { return info.param == DECODED ? "decoded" : "one_at_a_time"; });

// --- Arithmetic ---

// An instruction whose operands rs and rt are t0 and t1. The result is in v0.
struct Calculation {
    const char* name;
    u32 word, t0, t1, result;
};
constexpr Calculation CALCULATIONS[] = {
    {"add wraps without an exception", three(32, V0, T0, T1), 0x7FFFFFFF, 1, 0x80000000},
    {"addu", three(33, V0, T0, T1), 0xFFFFFFFF, 2, 1},
    {"sub wraps without an exception", three(34, V0, T0, T1), 0x80000000, 1, 0x7FFFFFFF},
    {"subu", three(35, V0, T0, T1), 1, 2, 0xFFFFFFFF},
    {"and", three(36, V0, T0, T1), 0xFF00FF00, 0x0FF00FF0, 0x0F000F00},
    {"or", three(37, V0, T0, T1), 0xFF00FF00, 0x0FF00FF0, 0xFFF0FFF0},
    {"xor", three(38, V0, T0, T1), 0xFF00FF00, 0x0FF00FF0, 0xF0F0F0F0},
    {"nor", three(39, V0, T0, T1), 0xFF00FF00, 0x0FF00FF0, 0x000F000F},
    {"slt is signed", three(42, V0, T0, T1), 0xFFFFFFFF, 0, 1},
    {"sltu isn't", three(43, V0, T0, T1), 0xFFFFFFFF, 0, 0},
    {"sll", shift(0, V0, T1, 31), 0, 3, 0x80000000},
    {"srl", shift(2, V0, T1, 4), 0, 0x80000000, 0x08000000},
    {"sra", shift(3, V0, T1, 4), 0, 0x80000000, 0xF8000000},
    {"sllv takes five bits", three(4, V0, T0, T1), 33, 1, 2},
    {"srlv", three(6, V0, T0, T1), 0xFFFFFFE4, 0x80000000, 0x08000000},
    {"srav", three(7, V0, T0, T1), 31, 0x80000000, 0xFFFFFFFF},
    {"addiu extends the sign", addiu(V0, T0, -1), 5, 0, 4},
    {"slti", imm_op(10, T0, V0, -1), 0xFFFFFFFE, 0, 1},
    {"sltiu extends, then compares unsigned", imm_op(11, T0, V0, -1), 0xFFFFFFFE, 0, 1},
    {"andi doesn't extend", imm_op(12, T0, V0, 0x8000), 0xFFFFFFFF, 0, 0x8000},
    {"ori", ori(V0, T0, 0xFFFF), 0x10000, 0, 0x1FFFF},
    {"xori", imm_op(14, T0, V0, 0xFFFF), 0xFFFFFFFF, 0, 0xFFFF0000},
    {"lui", lui(V0, 0x8001), 0, 0, 0x80010000},
    {"an unknown function does nothing", three(1, V0, T0, T1), 7, 8, 0x5555},
};

TEST_P(Interpreter, Calculates) {
    for (const Calculation& c : CALCULATIONS) {
        cpu->gpr[T0] = c.t0;
        cpu->gpr[T1] = c.t1;
        cpu->gpr[V0] = 0x5555;
        run_code({c.word});
        EXPECT_EQ(cpu->gpr[V0], c.result) << c.name;
    }
}

struct Product {
    const char* name;
    u32 function, t0, t1, lo, hi;
};
constexpr Product PRODUCTS[] = {
    {"mult", 24, 0xFFFFFFFF, 2, 0xFFFFFFFE, 0xFFFFFFFF},
    {"multu", 25, 0xFFFFFFFF, 2, 0xFFFFFFFE, 1},
    {"div rounds to zero", 26, (u32)-7, 2, (u32)-3, (u32)-1},
    {"div of a negative number by zero", 26, (u32)-5, 0, 1, (u32)-5},
    {"div of a positive number by zero", 26, 5, 0, 0xFFFFFFFF, 5},
    {"div of the smallest number by -1", 26, 0x80000000, 0xFFFFFFFF, 0x80000000, 0},
    {"divu", 27, 0xFFFFFFFF, 0x10, 0x0FFFFFFF, 15},
    {"divu by zero", 27, 0x80000000, 0, 0xFFFFFFFF, 0x80000000},
};

TEST_P(Interpreter, MultipliesAndDivides) {
    for (const Product& c : PRODUCTS) {
        cpu->gpr[T0] = c.t0;
        cpu->gpr[T1] = c.t1;
        run_code({three(c.function, 0, T0, T1), three(18, V0, 0, 0), three(16, V1, 0, 0)});
        EXPECT_EQ(cpu->gpr[V0], c.lo) << c.name;
        EXPECT_EQ(cpu->gpr[V1], c.hi) << c.name;
    }
}

TEST_P(Interpreter, RegisterZeroStaysZero) {
    psx_host_write_word(DATA, 0x1234);
    cpu->gpr[S0] = DATA;
    run_code({addiu(ZERO, ZERO, 5), lw(ZERO, 0, S0), three(18, ZERO, 0, 0), three(33, V0, ZERO, ZERO)});
    EXPECT_EQ(cpu->gpr[V0], 0u);
}

// --- Memory ---

TEST_P(Interpreter, LoadsExtend) {
    psx_host_write_word(DATA, 0x8182F3F4);
    cpu->gpr[S0] = DATA;
    const struct {
        u32 opcode;
        i32 offset;
        u32 result;
    } loads[] = {{32, 0, 0xFFFFFFF4}, {36, 3, 0x81}, {33, 2, 0xFFFF8182}, {37, 0, 0xF3F4}, {35, 0, 0x8182F3F4}};
    for (auto& load : loads) {
        run_code({imm_op(load.opcode, S0, V0, load.offset)});
        EXPECT_EQ(cpu->gpr[V0], load.result) << load.opcode;
    }
}

// The register contains 0xAABBCCDD, and the word in memory is 0x11223344. The instructions use all four alignments.
TEST_P(Interpreter, UnalignedAccessesMerge) {
    const struct {
        const char* name;
        u32 opcode, results[4];
    } cases[] = {{"lwl", 34, {0x44BBCCDD, 0x3344CCDD, 0x223344DD, 0x11223344}},
                 {"lwr", 38, {0x11223344, 0xAA112233, 0xAABB1122, 0xAABBCC11}},
                 {"swl", 42, {0x112233AA, 0x1122AABB, 0x11AABBCC, 0xAABBCCDD}},
                 {"swr", 46, {0xAABBCCDD, 0xBBCCDD44, 0xCCDD3344, 0xDD223344}}};
    cpu->gpr[S0] = DATA;
    for (auto& c : cases) {
        for (i32 offset = 0; offset < 4; offset++) {
            psx_host_write_word(DATA, 0x11223344);
            cpu->gpr[V0] = 0xAABBCCDD;
            run_code({imm_op(c.opcode, S0, V0, offset)});
            bool is_store = c.opcode >= 40;
            EXPECT_EQ(is_store ? word_at(DATA) : cpu->gpr[V0], c.results[offset]) << c.name << " " << offset;
        }
    }
}

TEST_P(Interpreter, MisalignedAccessesRaiseAddressErrors) {
    place(VECTOR, {mfc0(V0, EPC), mfc0(V1, CAUSE), mfc0(A0, 8), NOP, jr(ZERO), NOP});
    cpu->gpr[S0] = DATA + 1;
    const struct {
        const char* name;
        u32 word, code;
    } cases[] = {{"lw", lw(T0, 0, S0), 4}, {"lh", imm_op(33, S0, T0, 0), 4}, {"lhu", imm_op(37, S0, T0, 0), 4},
                 {"sw", sw(T0, 0, S0), 5}, {"sh", imm_op(41, S0, T0, 0), 5}, {"jr", jr(S0), 4}};
    for (auto& c : cases) {
        cpu->cop0[SR] = 0x401;
        run_code({NOP, c.word, NOP});
        EXPECT_EQ(cpu->gpr[V0], CODE + 4) << c.name;
        EXPECT_EQ(cpu->gpr[V1] & 0x8000007C, c.code << 2) << c.name;
        EXPECT_EQ(cpu->gpr[A0], DATA + 1) << c.name;
        EXPECT_EQ(cpu->cop0[SR], 0x404u) << c.name;
    }
    // If the fault is in a delay slot, EPC is the address of the branch, and the highest bit of CAUSE is set.
    run_code({beq(ZERO, ZERO, 2), lw(T0, 0, S0), NOP});
    EXPECT_EQ(cpu->gpr[V0], u32(CODE));
    EXPECT_EQ(cpu->gpr[V1] & 0x8000007C, 0x80000010u);
}

// If there is no handler, these faults are reported or ignored, as in the test Calculates.
TEST_P(Interpreter, OtherFaultsReachAProgramsOwnHandler) {
    place(VECTOR, {mfc0(V0, EPC), mfc0(V1, CAUSE), NOP, jr(ZERO), NOP});
    enum : u32 { FETCH_ERROR = 6 << 2, BREAK = 9 << 2, UNKNOWN = 10 << 2, NO_COPROCESSOR = 11 << 2, OVERFLOWED = 12 << 2 };
    const struct {
        const char* name;
        u32 word, cause, epc = CODE + 4;
    } cases[] = {{"break", 13, BREAK},
                 {"unknown opcode", 0x7C000000, UNKNOWN},
                 {"unknown function", three(1, V0, T0, T1), UNKNOWN},
                 {"coprocessor 3", 0x4C000000, NO_COPROCESSOR | 3u << 28},
                 {"geometry engine switched off", 0x4A180001, NO_COPROCESSOR | 2u << 28},
                 {"add", three(32, T0, S0, S0), OVERFLOWED},
                 {"sub", three(34, T0, S0, V0), OVERFLOWED},
                 {"addi", imm_op(8, S0, T0, 1), OVERFLOWED},
                 {"code in the scratchpad", jr(K1), FETCH_ERROR, 0x1F800000}};
    for (auto& c : cases) {
        cpu->gpr[S0] = 0x7FFFFFFF;
        cpu->gpr[V0] = 0xFFFFFFFF;
        cpu->gpr[K1] = 0x1F800000;
        cpu->gpr[T0] = 5;
        cpu->cop0[SR] = 0;
        run_code({NOP, c.word, NOP});
        EXPECT_EQ(cpu->gpr[V0], c.epc) << c.name;
        EXPECT_EQ(cpu->gpr[V1] & 0xB000007C, c.cause) << c.name;
        EXPECT_EQ(cpu->gpr[T0], 5u) << c.name;
    }
}

TEST_P(Interpreter, ALoadedValueArrivesOneInstructionLater) {
    auto move = [](u32 to, u32 from) { return three(33, to, from, ZERO); };
    const struct {
        const char* name;
        std::initializer_list<u32> code; // at the start, T0 is 1 and memory contains 7 and 9
        u32 v0, v1;
    } cases[] = {{"the next one finds the old value", {lw(T0, 0, S0), move(V0, T0), move(V1, T0)}, 1, 7},
                 {"a branch too", {lw(T0, 0, S0), beq(T0, V0, 2), move(V1, T0), move(V0, T0)}, 1, 7},
                 {"a store too", {lw(T0, 0, S0), sw(T0, 8, S0), lw(V0, 8, S0), lw(V1, 0, S0), NOP}, 1, 7},
                 {"a second load takes the place", {lw(T0, 0, S0), lw(T0, 4, S0), move(V0, T0), move(V1, T0)}, 1, 9},
                 {"a later write wins", {lw(T0, 0, S0), addiu(T0, ZERO, 3), move(V0, T0), move(V1, T0)}, 3, 3},
                 {"a pair of unaligned loads is one",
                  {imm_op(34, S0, T0, 1), imm_op(38, S0, T0, 2), move(V1, T0), move(V0, T0)},
                  0x70000,
                  0x70001}};
    cpu->gpr[S0] = DATA;
    for (auto& c : cases) {
        for (u32 at : {u32(CODE), CODE + 0xFC, u32(KERNEL_CODE)}) { // at 0xFC, the code crosses the end of a decoded block
            place(DATA, {7, 9});
            cpu->gpr[T0] = cpu->gpr[V0] = 1;
            run_code(c.code, at);
            EXPECT_EQ(cpu->gpr[V0], c.v0) << c.name << std::hex << " at " << at;
            EXPECT_EQ(cpu->gpr[V1], c.v1) << c.name << std::hex << " at " << at;
        }
    }
}

// --- Branches ---

TEST_P(Interpreter, BranchesDecideBeforeTheirDelaySlot) {
    const struct {
        const char* name;
        u32 word, t0, t1;
        bool taken;
    } cases[] = {{"beq", beq(T0, T1, 2), 1, 1, true},
                 {"beq", beq(T0, T1, 2), 1, 2, false},
                 {"bne", bne(T0, T1, 2), 1, 2, true},
                 {"blez", imm_op(6, T0, 0, 2), 0, 0, true},
                 {"blez", imm_op(6, T0, 0, 2), 1, 0, false},
                 {"bgtz", imm_op(7, T0, 0, 2), 0x80000000, 0, false},
                 {"bltz", imm_op(1, T0, 0, 2), 0x80000000, 0, true},
                 {"bgez", imm_op(1, T0, 1, 2), 0, 0, true},
                 {"bltzal", imm_op(1, T0, 16, 2), 0, 0, false},
                 {"bgezal", imm_op(1, T0, 17, 2), 0, 0, true}};
    for (auto& c : cases) {
        cpu->gpr[T0] = c.t0;
        cpu->gpr[T1] = c.t1;
        cpu->gpr[V0] = cpu->gpr[RA] = 0;
        run_code({c.word, three(33, T0, T1, T1), addiu(V0, ZERO, 1), NOP});
        EXPECT_EQ(cpu->gpr[V0], c.taken ? 0u : 1u) << c.name;
        EXPECT_EQ(cpu->gpr[T0], 2 * c.t1) << c.name;
        bool links = c.name[strlen(c.name) - 2] == 'a';
        EXPECT_EQ(cpu->gpr[RA], links ? CODE + 8 : 0u) << c.name;
    }
}

TEST_P(Interpreter, CallsLinkBeforeTheirDelaySlot) {
    place(CODE + 0x100, {three(33, V1, V1, V0), jr(RA), NOP});
    run_code({jal(CODE + 0x100), three(33, V0, RA, ZERO), addiu(V1, ZERO, 0)});
    EXPECT_EQ(cpu->gpr[V0], CODE + 8);
    cpu->gpr[T0] = CODE + 0x100;
    run_code({jalr(T1, T0), three(33, RA, T1, ZERO), three(33, A0, T1, ZERO)});
    EXPECT_EQ(cpu->gpr[A0], CODE + 8);
    cpu->gpr[RA] = CODE + 0x100; // the target is read before the link is written
    run_code({jalr(RA, RA), addiu(V0, ZERO, 5), three(33, A0, RA, ZERO)});
    EXPECT_EQ(cpu->gpr[A0], CODE + 8);
}

// --- Code that changes ---

TEST_P(Interpreter, CodeCanBeRewritten) {
    // In its first pass, the loop replaces its own first instruction. The second pass has to run the new one.
    cpu->gpr[T0] = addiu(V0, V0, 100);
    cpu->gpr[S0] = CODE;
    cpu->gpr[V0] = 0;
    cpu->gpr[T1] = 2;
    run_code({addiu(V0, V0, 1), sw(T0, 0, S0), addiu(T1, T1, -1), bne(T1, ZERO, -4), NOP});
    EXPECT_EQ(cpu->gpr[V0], 101u);
}

TEST_P(Interpreter, DataMayDirectlyFollowTheCode) {
    cpu->gpr[S0] = CODE;
    cpu->gpr[T1] = 1000;
    place(CODE + 0x40, {0});
    run_code({lw(T0, 0x40, S0), addiu(T1, T1, -1), addiu(T0, T0, 1), bne(T1, ZERO, -4), sw(T0, 0x40, S0)});
    EXPECT_EQ(word_at(CODE + 0x40), 1000u);
}

// --- Time ---

// An instruction that uses a loaded register ends the free cycles of the load. The cost of code therefore depends on which
// registers each instruction uses.
TEST(Instructions, TouchTheirRegisters) {
    const struct {
        const char* name;
        u32 word;
        std::vector<u32> touched;
    } cases[] = {{"nop", NOP, {}},
                 {"lui", lui(T0, 1), {T0}},
                 {"sw", sw(T0, 0, AT), {AT, T0}},
                 {"mult", three(24, 0, V1, V0), {V0, V1}},
                 {"addu", three(33, V0, V1, A0), {V0, V1, A0}},
                 {"mflo", three(18, V0, 0, 0), {V0}},
                 {"beq", beq(V0, V1, 1), {V0, V1}},
                 {"jal", jal(CODE), {RA}},
                 {"jalr", jalr(V0, V1), {V0, V1}},
                 {"bgezal", imm_op(1, V0, 17, 1), {V0, RA}},
                 {"mfc0 loads", mfc0(V0, SR), {}},
                 {"mtc0", mtc0(V0, SR), {V0}},
                 {"a geometry command", 0x4A180001, {}}};
    for (auto& c : cases) {
        TouchedRegisters t = touched_registers({c.word});
        std::vector<u32> touched;
        for (u32 reg = 0; reg < 32; reg++)
            if (reg == t.a || reg == t.b || reg == t.c) touched.push_back(reg);
        EXPECT_EQ(touched, c.touched) << c.name;
    }
}

// A program of random instructions. It has branches, calls, loads from several memories, and stores near its own code and into
// it. Some programs have a handler that skips faulting instructions.
class RandomProgram {
public:
    explicit RandomProgram(u32 seed) : random_(seed) {
        u32 bases[] = {CODE, CODE & 0x1FFFFFFF, KERNEL_CODE};
        start_ = bases[below(3)] + 4 * below(64);
        handles_faults_ = below(2);
        length_ = 20 + below(300);
        for (u32 n = 0; n < length_; n++) words_.push_back(next_instruction(n));
        i32 turn = -(i32)words_.size() - 3;
        for (u32 word : {NOP, addiu(S7, S7, -1), bne(S7, ZERO, turn + 1), arithmetic(), jr(ZERO), NOP}) words_.push_back(word);
        for (u32& reg : registers_) reg = below(4) ? random_() : below(8);
        u32 end = start_ + 4 * (u32)words_.size();
        registers_[ZERO] = 0;
        registers_[S0] = DATA;
        registers_[S1] = end;
        registers_[S2] = 0x1F800000;
        registers_[S3] = start_;
        registers_[S4] = arithmetic();
        registers_[S7] = 1 + below(20);
        registers_[T8] = start_ + 4 * length_;
        data_.resize(1024);
        for (u32& word : data_) word = random_();
    }

    // Resets everything that the program can see, and runs the program. Returns the resulting state.
    std::vector<u32> run(CPUState* cpu, Way way) {
        psx_host_write_block(start_, words_.data(), 4 * (u32)words_.size());
        place(VECTOR, {handles_faults_ ? mfc0(K0, EPC) : 0, NOP, addiu(K0, K0, 4), jr(K0), RFE});
        psx_host_write_block(DATA, data_.data(), 1024);
        psx_host_write_block(registers_[S1], data_.data() + 256, 1024);
        memcpy(memory_get_scratchpad_ptr(), data_.data() + 512, 1024);
        memcpy(cpu->gpr, registers_, sizeof registers_);
        memset(cpu->gte_data, 0, sizeof cpu->gte_data);
        cpu->hi = cpu->lo = cpu->cop0[SR] = 0;
        psx_icache_reset();
        psx_cycles_resync_after_restore(cpu, false);
        u64 start = psx_cycle_count;
        ::run(cpu, way, start_);
        std::vector<u32> result(cpu->gpr, cpu->gpr + 32);
        result.insert(result.end(), {cpu->hi, cpu->lo, (u32)(psx_cycle_count - start)});
        const u32* ram = (const u32*)memory_get_ram_ptr();
        result.insert(result.end(), ram + 0x8000 / 4, ram + 0x21000 / 4);
        return result;
    }

private:
    enum : u32 { S3 = 19, S4, S7 = 23, T8 = 24, T9, S1 = 17, S2 };
    std::mt19937 random_;
    u32 start_, length_, registers_[32];
    bool handles_faults_;
    std::vector<u32> words_, data_;

    u32 below(u32 n) { return (u32)(random_() % n); }
    u32 reg() { return V0 + below(12); }
    template <typename T, size_t N> T one_of(const T (&list)[N]) { return list[below(N)]; }

    u32 arithmetic() {
        static const u32 functions[] = {0,  2,  3,  4,  6,  7,  16, 17, 18, 19, 24, 25, 26,
                                        27, 32, 33, 34, 35, 36, 37, 38, 39, 42, 43, 1};
        u32 rd = below(20) ? reg() : (u32)ZERO;
        return below(2) ? three(one_of(functions), rd, reg(), reg()) | below(32) << 6
                        : imm_op(8 + below(8), reg(), rd, (i32)below(0x10000));
    }
    u32 memory_access() {
        static const u32 opcodes[] = {32, 33, 34, 35, 36, 37, 38, 32, 33, 34, 35, 36, 37, 38, 40, 41, 42, 43, 46};
        u32 opcode = one_of(opcodes), width = opcode & 3, offset = below(200);
        if (width == 1) offset &= ~1u;
        if (width == 3) offset &= ~3u;
        if (handles_faults_ && below(16) == 0) offset |= 1;
        return imm_op(opcode, below(8) ? S0 + below(2) : (u32)S2, reg(), (i32)offset);
    }
    // Returns an instruction that changes the program, but not the next few instructions. For those, it isn't defined when a
    // change takes effect.
    u32 code_change(u32 n) { return n + 9 < length_ ? sw(S4, (i32)(4 * (n + 9 + below(length_ - n - 9))), S3) : NOP; }
    u32 branch(u32 n) {
        i32 ahead = 1 + (i32)below(std::min(length_ - n - 1, 40u));
        switch (below(7)) {
        case 0: return beq(reg(), reg(), ahead);
        case 1: return bne(reg(), reg(), ahead);
        case 2: return imm_op(6 + below(2), reg(), 0, ahead);
        case 3: return imm_op(1, reg(), below(2) | below(2) << 4, ahead);
        case 4: return (2 + below(2)) << 26 | (((start_ >> 2) + n + 1 + (u32)ahead) & 0x3FFFFFF);
        case 5: return jr(T8);
        }
        return jalr(T9, T8);
    }
    u32 next_instruction(u32 n) {
        bool in_slot = n && is_control_transfer({words_[n - 1]});
        if (!in_slot && n + 2 < length_ && below(7) == 0) return branch(n);
        if (below(100) == 0) return code_change(n);
        if (below(20) == 0) return mfc0(reg(), SR);
        if (below(20) == 0) return 0x48000000 | below(2) << 23 | reg() << 16 | below(32) << 11; // MFC2, MTC2
        return below(5) < 2 ? memory_access() : arithmetic();
    }
};

TEST(InterpreterWays, AgreeOnStateAndTime) {
    CPUState* cpu = power_on();
    for (u32 seed = 0; seed < 5000; seed++) {
        RandomProgram program(seed);
        auto run = [&](Way way) {
            psx_guest_cycle_scale_set(1); // resets fractions of cycles
            psx_guest_cycle_scale_set(seed % 8 ? 1 : 1 + seed / 8 % 8);
            return program.run(cpu, way);
        };
        ASSERT_EQ(run(DECODED), run(ONE_AT_A_TIME)) << "program " << seed;
    }
    psx_guest_cycle_scale_set(1);
}

} // namespace
