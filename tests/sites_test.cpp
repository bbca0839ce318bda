// Tests host code that runs at single guest instructions.
#include "common/text.h"
#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/hooks/sites.h"
#include "tests/guest_rig.h"

#include <gtest/gtest.h>

namespace {
using namespace mips;

enum : u32 { CODE = 0x80010000, CALLER = 0x80011000, DATA = 0x80020000 };

constexpr u32 mult(u32 rs, u32 rt) { return rs << 21 | rt << 16 | 24; }
constexpr u32 mflo(u32 rd) { return rd << 11 | 18; }

// A loop that runs twice. Its result in v0 depends on every instruction.
const u32 PROGRAM[] = {
    lw(T0, 0, A0),       // 0: a word of DATA
    addiu(T1, ZERO, 3),  // 1
    addiu(V0, V0, 1),    // 2
    mult(T0, T1),        // 3
    mflo(T2),            // 4
    sw(T2, 16, A0),      // 5
    addiu(S0, S0, -1),   // 6
    bne(S0, ZERO, -8),   // 7
    addiu(V0, V0, 0x10), // 8: in the delay slot
    jr(RA),              // 9
    NOP,
};
enum { LOAD, CONSTANT, SUM, MULTIPLY, RESULT, STORE, COUNT, BRANCH, SLOT };
constexpr u32 at(u32 n) { return CODE + 4 * n; }

struct Result {
    u32 v0, stored, stored_beside;
    u64 cycles;
};

struct Sites : testing::Test {
    CPUState* cpu = power_on();

    Sites() {
        for (u32 n = 0; n < std::size(PROGRAM); n++) psx_host_write_word(at(n), PROGRAM[n]);
        const u32 call = 3u << 26 | (CODE >> 2 & 0x3FFFFFF);
        place(CALLER, {call, NOP, jr(ZERO), NOP});
    }
    Result run() {
        psx_host_write_word(DATA, 5);
        psx_host_write_word(DATA + 4, 7);
        psx_host_write_word(DATA + 16, 0);
        psx_host_write_word(DATA + 20, 0);
        cpu->gpr[A0] = DATA;
        cpu->gpr[S0] = 2;
        cpu->gpr[V0] = 0;
        run_from(cpu, CALLER); // the first run fills the instruction cache
        cpu->gpr[A0] = DATA;
        cpu->gpr[S0] = 2;
        cpu->gpr[V0] = 0;
        u64 began = psx_cycle_count;
        run_from(cpu, CALLER);
        return {cpu->gpr[V0], psx_guest_read_word(DATA + 16), psx_guest_read_word(DATA + 20), psx_cycle_count - began};
    }
};

// --- What a hook can do ---

void add_100(CPUState* cpu, SiteStep& step, void*) {
    EXPECT_EQ(cpu->pc, step.address);
    cpu->gpr[V0] += 100;
}
void replace_immediate(CPUState*, SiteStep& step, void*) { step.instruction = (step.instruction & ~0xFFFFu) | 4; }
void shift_by_4(CPUState*, SiteStep& step, void*) { step.shift = 4; }
void to_scratchpad(CPUState*, SiteStep& step, void*) { step.shift = (i32)(0x1F800000 - DATA); }
void leave_out(CPUState*, SiteStep& step, void*) { step.done = true; }
void never_branch(CPUState*, SiteStep& step, void*) { step.instruction = bne(ZERO, ZERO, 0); }

struct Case {
    const char* name;
    u32 site;
    SiteHook hook;
    u32 v0, stored, stored_beside;
};
constexpr Case CASES[] = {
    {"register before a sum", at(SUM), add_100, 0xEA, 15, 0},
    {"immediate", at(CONSTANT), replace_immediate, 0x22, 20, 0},
    {"another segment", at(CONSTANT) - 0x80000000, replace_immediate, 0x22, 20, 0},
    {"address of a load", at(LOAD), shift_by_4, 0x22, 21, 0},
    {"a load from faster memory", at(LOAD), to_scratchpad, 0x22, 0, 0},
    {"address of a store", at(STORE), shift_by_4, 0x22, 0, 15},
    {"delay slot", at(SLOT), add_100, 0xEA, 15, 0},
    {"delay slot's immediate", at(SLOT), replace_immediate, 0x0A, 15, 0},
    {"a sum left out", at(SUM), leave_out, 0x20, 15, 0},
    {"a store left out", at(STORE), leave_out, 0x22, 0, 0},
    {"a product left out", at(MULTIPLY), leave_out, 0x22, 9, 0},
};

TEST_F(Sites, ChangeAnInstructionButNotItsTime) {
    Result usual = run();
    EXPECT_EQ(usual.v0, 0x22u);
    EXPECT_EQ(usual.stored, 15u);
    for (const Case& c : CASES) {
        cpu->lo = 9;
        site_add(c.site, c.hook, nullptr);
        Result result = run();
        site_remove(c.site, c.hook, nullptr);
        EXPECT_EQ(result.v0, c.v0) << c.name;
        EXPECT_EQ(result.stored, c.stored) << c.name;
        EXPECT_EQ(result.stored_beside, c.stored_beside) << c.name;
        EXPECT_EQ(result.cycles, usual.cycles) << c.name;
    }
    Result after = run();
    EXPECT_EQ(after.v0, usual.v0);
    EXPECT_EQ(after.cycles, usual.cycles);
}

TEST_F(Sites, CanReplaceABranch) {
    for (SiteHook hook : {never_branch, leave_out}) {
        site_add(at(BRANCH), hook, nullptr);
        EXPECT_EQ(run().v0, 0x11u); // the instruction in the branch's delay slot still runs
        site_remove(at(BRANCH), hook, nullptr);
    }
}

void note(CPUState*, SiteStep& step, void* user) {
    std::string& notes = *(std::string*)user;
    notes += (char)('a' + notes.size() % 2);
    if (notes.size() == 4) step.done = true;
}
void note_z(CPUState*, SiteStep&, void* user) { *(std::string*)user += 'z'; }

TEST_F(Sites, HooksRunInOrderUntilOneHandlesTheInstruction) {
    std::string notes;
    place(CODE, {addiu(V0, ZERO, 1), jr(RA), NOP});
    site_add(CODE, note, &notes);
    site_add(CODE, note, &notes);
    site_add(CODE, note_z, &notes);
    run_from(cpu, CALLER);
    EXPECT_EQ(notes, "abz");
    run_from(cpu, CALLER);
    EXPECT_EQ(notes, "abzb");
    site_remove(CODE, note, &notes);
    site_remove(CODE, note, &notes);
    run_from(cpu, CALLER);
    EXPECT_EQ(notes, "abzbz");
    site_remove(CODE, note_z, &notes);
    run_from(cpu, CALLER);
    EXPECT_EQ(notes, "abzbz");
    EXPECT_FALSE(g_sites_armed);
}

// --- Translated programs ---

int s_translated_calls;

// Stands in for the translated function in the test below, and counts its calls.
PsxFlow translated(CPUState* ctx, i32 left, u64 next) {
    if ((u32)next != CODE) return {left, next};
    s_translated_calls++;
    ctx->gpr[V0] = 5;
    return {left - 3, ctx->gpr[RA]};
}

TEST_F(Sites, TranslatedFunctionsWithHooksAreInterpreted) {
    const u32 code[] = {addiu(V0, ZERO, 5), jr(RA), NOP};
    const std::string hash = sha256_text(std::span((const u8*)code, sizeof code));
    const PsxGameDispatchEntry rows[] = {{CODE, 0, 0, 1, translated}};
    const PsxCodeRange ranges[] = {{CODE, sizeof code}};
    const u16 index[] = {1, 0, 0};
    const PsxProgramTables program = {"sum", hash.c_str(), 0x10000, 0x1000C, rows, 1, ranges, 1, index};
    const PsxProgramTables* const programs[] = {&program, nullptr};
    const PsxCodeTables tables = {nullptr, programs, nullptr};
    psx_use_code_tables(&tables);
    place(CODE, {code[0], code[1], code[2]});
    psx_program_loaded(CODE, (const u8*)code, sizeof code);

    auto translated_calls = [&] { // three runs, because a device may be due in the first
        int before = s_translated_calls;
        for (int i = 0; i < 3; i++) run_from(cpu, CALLER);
        return s_translated_calls - before;
    };
    EXPECT_GT(translated_calls(), 0);
    EXPECT_EQ(cpu->gpr[V0], 5u);
    site_add(CODE, replace_immediate, nullptr);
    EXPECT_EQ(translated_calls(), 0);
    EXPECT_EQ(cpu->gpr[V0], 4u);
    site_remove(CODE, replace_immediate, nullptr);
    EXPECT_GT(translated_calls(), 0);
    EXPECT_EQ(cpu->gpr[V0], 5u);
    psx_use_code_tables(nullptr);
}

} // namespace
