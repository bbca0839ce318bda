// Tests guests that wait for a device, as most guests do most of the time. The runtime can shorten the wait in several ways,
// but the guest must always end at the same cycle with the same values.
#include "runtime/core/cycles.h"
#include "runtime/core/idle_skip.h"
#include "tests/guest_rig.h"

#include <gtest/gtest.h>

#include <vector>

namespace {
using namespace mips;

enum : u32 { MAIN = 0x80010000, FUNCTION = 0x80011000, S1 = S0 + 1 };
constexpr u32 addu(u32 rd, u32 rs, u32 rt) { return rs << 21 | rt << 16 | rd << 11 | 33; }
constexpr u32 andi(u32 rt, u32 rs, i32 imm) { return imm_op(12, rs, rt, imm); }
constexpr u32 lbu(u32 rt, i32 offset, u32 base) { return imm_op(36, base, rt, offset); }
constexpr u32 jal(u32 target) { return 3u << 26 | (target >> 2 & 0x3FFFFFF); }

struct Way {
    const char *skip, *single_steps;
};
const Way WAYS[] = {{"0", "1"}, {"0", "0"}, {nullptr, "0"}};

struct End {
    u64 cycle, skips;
    u32 seen;
    bool operator==(const End& other) const { return cycle == other.cycle && seen == other.seen; }
};

// Runs the guest's code. t0 has the address of the device registers, and s0 the number of waits.
End run(const Way& way, const std::vector<u32>& code) {
    way.skip ? setenv("PSX_IDLE_SKIP", way.skip, 1) : unsetenv("PSX_IDLE_SKIP");
    setenv("PSX_EVENT_STEP_CONSERVATIVE", way.single_steps, 1);
    CPUState* cpu = power_on();
    u32 at = MAIN;
    for (u32 word : code) at = place(at, {word});
    // Some of the loops call this function. It reads the interrupt status, and needlessly saves its return address.
    place(FUNCTION, {addiu(SP, SP, -8), sw(RA, 0, SP), lw(V0, 0x70, T0), lw(RA, 0, SP), NOP, jr(RA), addiu(SP, SP, 8)});
    psx_write_word(0x1F801128, 1200); // timer 2 raises an interrupt every 9,600 cycles
    psx_write_word(0x1F801124, 0x258);
    cpu->gpr[T0] = 0x1F801000;
    cpu->gpr[SP] = 0x801FFF00;
    cpu->gpr[S0] = 40;
    run_from(cpu, MAIN);
    unsetenv("PSX_IDLE_SKIP");
    unsetenv("PSX_EVENT_STEP_CONSERVATIVE");
    return {psx_cycle_count, psx_idle_skip_stats().skips, cpu->gpr[S1]};
}

TEST(Waiting, EndsAtTheSameCycleEvenIfItIsSkipped) {
    enum : u32 { TIMER2 = 1 << 6 };
    // The code that follows each wait. It mixes two timers into s1, acknowledges the interrupt, and counts the wait.
    const std::vector<u32> rest = {lw(T1, 0x100, T0), lw(T2, 0x120, T0),        addu(S1, S1, S1), addu(S1, S1, T1),
                                   addu(S1, S1, T2),  addiu(T1, ZERO, ~TIMER2), sw(T1, 0x70, T0), addiu(S0, S0, -1)};
    const struct {
        const char* what;
        std::vector<u32> wait;
        bool can_be_skipped;
    } cases[] = {
        {"reads the interrupt status", {lw(V0, 0x70, T0), NOP, andi(V0, V0, TIMER2), beq(V0, ZERO, -4), NOP}, true},
        {"has it read by a function", {jal(FUNCTION), NOP, andi(V0, V0, TIMER2), beq(V0, ZERO, -4), NOP}, true},
        {"counts in a register", {lw(V0, 0x70, T0), addiu(S1, S1, 1), andi(V0, V0, TIMER2), beq(V0, ZERO, -4), NOP}, false},
        {"counts in memory",
         {lw(V0, 0x70, T0), lw(V1, -256, SP), andi(V0, V0, TIMER2), addiu(V1, V1, 1), beq(V0, ZERO, -5), sw(V1, -256, SP),
          addu(S1, S1, V1)},
         false},
        {"reads a clock",
         {lw(V1, 0x100, T0), lw(V0, 0x70, T0), addu(S1, V1, ZERO), andi(V0, V0, TIMER2), beq(V0, ZERO, -5), NOP},
         false},
    };
    for (const auto& c : cases) {
        std::vector<u32> code = c.wait;
        code.insert(code.end(), rest.begin(), rest.end());
        code.insert(code.end(), {bne(S0, ZERO, -(i32)code.size() - 1), NOP, jr(ZERO), NOP});
        for (const char* scale : {"1", "3"}) {
            setenv("PSX_GUEST_CYCLE_SCALE", scale, 1);
            const End exact = run(WAYS[0], code), plain = run(WAYS[1], code), shortened = run(WAYS[2], code);
            EXPECT_EQ(exact, plain) << c.what << scale;
            EXPECT_EQ(exact, shortened) << c.what << scale;
            EXPECT_EQ(shortened.skips > 20, c.can_be_skipped) << c.what << ": " << shortened.skips;
            EXPECT_GT(exact.cycle, 39 * 9600u) << c.what;
        }
        unsetenv("PSX_GUEST_CYCLE_SCALE");
    }
}

TEST(Waiting, SkipsACountdownOnlyIfNothingElseUsesIt) {
    const struct {
        const char* what;
        std::vector<u32> loop;
        bool can_be_skipped;
    } cases[] = {
        {"ends at 0", {addiu(S1, S1, -1), bne(S1, ZERO, -2), NOP}, true},
        {"ends below", {addiu(V0, ZERO, -1), bne(S1, V0, -1), addiu(S1, S1, -1)}, true},
        {"ends at 999", {addiu(V0, ZERO, 999), addiu(S1, S1, -1), bne(S1, V0, -2), NOP}, false},
        {"ends below 999", {addiu(S1, S1, -1), imm_op(10, S1, V0, 999), beq(V0, ZERO, -3), NOP}, false},
        {"is an address", {addiu(S1, S1, -1), lbu(V0, 0, S1), bne(S1, ZERO, -3), NOP}, false},
    };
    const Way counting = {"1", "0"};
    for (const auto& c : cases) {
        std::vector<u32> code = {lui(S1, 1)};
        code.insert(code.end(), c.loop.begin(), c.loop.end());
        code.insert(code.end(), {lw(T1, 0x100, T0), NOP, addu(S1, S1, T1), jr(ZERO), NOP});
        const End exact = run(WAYS[0], code), shortened = run(counting, code);
        EXPECT_EQ(exact, shortened) << c.what;
        EXPECT_EQ(shortened.skips != 0, c.can_be_skipped) << c.what;
        psx_idle_skip_witness(WITNESS_SELF_CHECK, true);
        EXPECT_EQ(run(counting, code).skips, 0u) << c.what;
        EXPECT_FALSE(psx_idle_skip_is_enabled());
        psx_idle_skip_witness(WITNESS_SELF_CHECK, false);
        EXPECT_TRUE(psx_idle_skip_is_enabled());
    }
}

TEST(Waiting, SkipsCountdownsInMemoryOnlyWhereTheTitleAllowsIt) {
    const u32 loop = MAIN + 8, elsewhere = MAIN;
    const std::vector<u32> code = {addiu(V0, ZERO, 30000),
                                   sw(V0, -256, SP), // a timeout counter in memory
                                   lw(V0, -256, SP),
                                   NOP,
                                   addiu(V0, V0, -1),
                                   bne(V0, ZERO, -4),
                                   sw(V0, -256, SP),
                                   lw(S1, -256, SP),
                                   lw(T1, 0x100, T0),
                                   NOP,
                                   addu(S1, S1, T1),
                                   jr(ZERO),
                                   NOP};
    const End exact = run(WAYS[0], code);
    for (const u32 site : {loop, elsewhere}) {
        psx_idle_skip_set_store_counter_sites(&site, 1);
        const End shortened = run(WAYS[2], code);
        EXPECT_EQ(exact, shortened);
        EXPECT_EQ(shortened.skips > 3, site == loop) << shortened.skips;
    }
    psx_idle_skip_set_store_counter_sites(nullptr, 0);
}

} // namespace
