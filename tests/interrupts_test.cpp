// Tests interrupts from the perspective of guest programs: when the handler runs, and where the guest continues.
#include "runtime/core/cycles.h"
#include "runtime/core/idle_skip.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/timers.h"
#include "runtime/diagnostics/event_ring.h"
#include "runtime/interpreter/precise_slice.h"
#include "tests/guest_rig.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <vector>

namespace {
using namespace mips;

enum : u32 { VECTOR = 0x80000080, MAIN = 0x80010000, CALLS = 0x500, I_STAT = 0x1F801070, I_MASK = 0x1F801074 };
enum : u32 { ALLOW = 0x401 }; // status register: interrupts on, hardware line open

u32 word_at(u32 address) { return psx_guest_read_word(address); }

// Installs a handler that acknowledges all interrupts and counts its calls.
void place_plain_handler() {
    place(VECTOR, {lui(K0, 0x1F80), sw(ZERO, 0x1070, K0), lw(K1, CALLS, ZERO), NOP, addiu(K1, K1, 1), sw(K1, CALLS, ZERO),
                   mfc0(K0, EPC), NOP, jr(K0), RFE});
}

// Installs a program that ends after `calls` calls of the handler.
void place_waiting_main(i32 calls) {
    place(MAIN, {addiu(T1, ZERO, calls), lw(T0, CALLS, ZERO), NOP, bne(T0, T1, -3), NOP, jr(ZERO), NOP});
}

struct Interrupts : testing::Test {
    CPUState* cpu = power_on();

    void allow(u32 lines) {
        psx_write_word(I_MASK, lines);
        cpu->cop0[SR] = ALLOW;
    }
    // Makes timer 0 raise an interrupt every `cycles` cycles.
    void start_timer(u32 cycles) {
        psx_write_word(0x1F801108, cycles);
        psx_write_word(0x1F801104, 0x58);
    }
};

TEST_F(Interrupts, EachVerticalBlankCallsTheHandlerOnce) {
    place_plain_handler();
    place_waiting_main(3);
    allow(1);
    cpu->gpr[S0] = 0x1234;
    run_from(cpu, MAIN);
    EXPECT_EQ(word_at(CALLS), 3u);
    EXPECT_EQ(cpu->gpr[S0], 0x1234u);
    EXPECT_EQ(cpu->cop0[SR], ALLOW);
    EXPECT_GE(psx_cycle_count, 3 * 564480u);
    EXPECT_LT(psx_cycle_count, 3 * 564480u + 300);
    EXPECT_EQ(psx_interrupt_stats().deliveries[IRQ_VBLANK], 3u);
    EXPECT_EQ(psx_interrupt_stats().escapes, 0u);
}

TEST_F(Interrupts, AMaskedInterruptWaitsForTheStatusRegister) {
    place_plain_handler();
    // The guest counts down for longer than a frame. Then it remembers the number of calls so far, and enables interrupts.
    place(MAIN, {lui(T0, 10), bne(T0, ZERO, -1), addiu(T0, T0, -1), lw(S0, CALLS, ZERO), ori(T1, ZERO, ALLOW), mtc0(T1, SR),
                 beq(ZERO, ZERO, 1), NOP, lw(S0 + 1, CALLS, ZERO), NOP, jr(ZERO), NOP});
    psx_write_word(I_MASK, 1);
    run_from(cpu, MAIN);
    EXPECT_EQ(cpu->gpr[S0], 0u);
    EXPECT_EQ(cpu->gpr[S0 + 1], 1u);
}

TEST_F(Interrupts, EventsShowWhatDelaysAnInterrupt) {
    enum : u32 { ONLY_SOFTWARE_INTERRUPTS = 0x301 }; // status register: interrupts on, hardware line disabled
    const u32 acknowledge = sw(ZERO, 0x1070, K0);
    const struct {
        u32 status;
        std::vector<u32> handler;
        PsxIrqGate gate;
    } cases[] = {{0, {}, GATE_DISABLED},
                 {ONLY_SOFTWARE_INTERRUPTS, {}, GATE_MASKED},
                 {ALLOW, {acknowledge, addiu(K1, ZERO, 2000), bne(K1, ZERO, -1), addiu(K1, K1, -1)}, GATE_IN_HANDLER},
                 {ALLOW, {}, GATE_COOLDOWN}};
    event_ring_arm();
    for (const auto& c : cases) {
        cpu = power_on();
        u32 handler = place(VECTOR, {lui(K0, 0x1F80)});
        for (const u32 word : c.handler) handler = place(handler, {word});
        place(handler, {mfc0(K0, EPC), NOP, jr(K0), RFE});
        place(MAIN, {lui(T0, 1), bne(T0, ZERO, -1), addiu(T0, T0, -1), jr(ZERO), NOP});
        allow(1 << IRQ_TIMER0);
        cpu->cop0[SR] = c.status;
        start_timer(1000);
        event_ring_clear();
        run_from(cpu, MAIN);
        std::vector<u8> gates;
        for (u64 n = g_event_ring.oldest(); n < g_event_ring.total(); n++)
            if (g_event_ring.get(n)->kind == EVENT_IRQ_GATE) gates.push_back(g_event_ring.get(n)->detail);
        ASSERT_FALSE(gates.empty()) << c.gate;
        EXPECT_EQ(gates[0], c.gate);
        // The delay is reported only once, even though each block end has checked it.
        EXPECT_TRUE(c.status == ALLOW || gates.size() == 1) << c.gate;
    }
}

TEST_F(Interrupts, ASoftwareInterruptComesBeforeTheNextInstruction) {
    // The handler clears the request, and stores the address at which it was called.
    place(VECTOR, {mtc0(ZERO, CAUSE), mfc0(K0, EPC), NOP, sw(K0, CALLS, ZERO), jr(K0), RFE});
    place(MAIN,
          {ori(T0, ZERO, 0x301), mtc0(T0, SR), ori(T0, ZERO, 0x100), mtc0(T0, CAUSE), lw(S0, CALLS, ZERO), NOP, jr(ZERO), NOP});
    run_from(cpu, MAIN);
    EXPECT_EQ(cpu->gpr[S0], MAIN + 16);
}

TEST_F(Interrupts, AHandlerThatAcknowledgesNothingDoesNotStarveTheGuest) {
    place(VECTOR, {lw(K1, CALLS, ZERO), NOP, addiu(K1, K1, 1), sw(K1, CALLS, ZERO), mfc0(K0, EPC), NOP, jr(K0), RFE});
    place_waiting_main(10);
    allow(1 << IRQ_TIMER0);
    start_timer(100);
    run_from(cpu, MAIN);
    EXPECT_GE(psx_cycle_count, 9 * 8192u);
    EXPECT_LT(psx_cycle_count, 9 * 8300u);
}

TEST_F(Interrupts, AnInterruptDuringItsOwnHandlerIsntDelayed) {
    place(VECTOR, {lui(K0, 0x1F80), sw(ZERO, 0x1070, K0), addiu(K1, ZERO, 100), bne(K1, ZERO, -1), addiu(K1, K1, -1),
                   lw(K1, CALLS, ZERO), NOP, addiu(K1, K1, 1), sw(K1, CALLS, ZERO), mfc0(K0, EPC), NOP, jr(K0), RFE});
    place_waiting_main(10);
    allow(1 << IRQ_TIMER0);
    start_timer(100);
    run_from(cpu, MAIN);
    EXPECT_LT(psx_cycle_count, 10 * 500u);
}

TEST_F(Interrupts, TheHandlerMayContinueAnotherThread) {
    enum : u32 { OTHER_PC = 0x510, OTHER_SP = 0x514, THREAD_B = 0x80020000 };
    // The handler swaps the program counter and stack of the running thread with those of the other thread.
    place(VECTOR, {lui(K0, 0x1F80), sw(ZERO, 0x1070, K0), lw(K1, CALLS, ZERO), NOP, addiu(K1, K1, 1), sw(K1, CALLS, ZERO),
                   lw(K1, OTHER_SP, ZERO), sw(SP, OTHER_SP, ZERO), addiu(SP, K1, 0), lw(K0, OTHER_PC, ZERO), mfc0(K1, EPC), NOP,
                   sw(K1, OTHER_PC, ZERO), jr(K0), RFE});
    psx_host_write_word(OTHER_PC, THREAD_B);
    psx_host_write_word(OTHER_SP, 0x801F0000);
    place(MAIN, {addiu(S0, S0, 1), lw(T0, CALLS, ZERO), addiu(T1, ZERO, 2001), bne(T0, T1, -4), NOP, jr(ZERO), NOP});
    place(THREAD_B,
          {addiu(S0 + 1, S0 + 1, 1), lw(T2, CALLS, ZERO), addiu(S0 + 2, ZERO, 2001), bne(T2, S0 + 2, -4), NOP, jr(ZERO), NOP});
    allow(1 << IRQ_TIMER0);
    start_timer(1000);
    cpu->gpr[SP] = 0x801FFF00;
    run_from(cpu, MAIN);
    EXPECT_EQ(psx_interrupt_stats().escapes, 2001u);
    EXPECT_EQ(cpu->gpr[SP], 0x801F0000u); // after an odd number of switches, the other thread is running
    EXPECT_GT(cpu->gpr[S0], 2001u * 10);
    EXPECT_NEAR(cpu->gpr[S0], cpu->gpr[S0 + 1], cpu->gpr[S0] / 10);
}

TEST_F(Interrupts, HandlersNestAsDeepAsTheGuestAllows) {
    enum : u32 { DEPTH = 0x520, DEEPEST = 6 };
    // The handler saves EPC and SR, enables interrupts again, and waits until five more handlers have run on top of it.
    place(VECTOR, {addiu(SP, SP, -16),
                   sw(T0, 0, SP),
                   mfc0(K0, EPC),
                   mfc0(K1, SR),
                   sw(K0, 4, SP),
                   sw(K1, 8, SP),
                   lui(K0, 0x1F80),
                   sw(ZERO, 0x1070, K0),
                   lw(T0, CALLS, ZERO),
                   NOP,
                   addiu(T0, T0, 1),
                   sw(T0, CALLS, ZERO),
                   ori(K1, K1, 1),
                   mtc0(K1, SR),
                   lw(T0, CALLS, ZERO),
                   addiu(K1, ZERO, DEEPEST),
                   bne(T0, K1, -3),
                   NOP,
                   lw(K1, 8, SP),
                   NOP,
                   mtc0(K1, SR),
                   lw(K0, 4, SP),
                   lw(T0, 0, SP),
                   addiu(SP, SP, 16),
                   jr(K0),
                   RFE});
    // The innermost handler stops the timer, so that no further interrupt comes while the handlers return.
    place(MAIN, {addiu(T1, ZERO, DEEPEST), lw(T0, CALLS, ZERO), NOP, bne(T0, T1, -3), NOP, jr(ZERO), NOP});
    allow(1 << IRQ_TIMER0);
    start_timer(5000);
    cpu->gpr[SP] = 0x801FFF00;
    run_from(cpu, MAIN);
    EXPECT_EQ(word_at(CALLS), (u32)DEEPEST);
    EXPECT_EQ(cpu->gpr[SP], 0x801FFF00u);
    EXPECT_EQ(cpu->cop0[SR], ALLOW);
}

TEST_F(Interrupts, AHandlerThatJumpsToAddressZeroCrashes) {
    place(VECTOR, {jr(ZERO), NOP});
    place_waiting_main(1);
    allow(1);
    EXPECT_EXIT(run_from(cpu, MAIN), testing::ExitedWithCode(1), "jump to address 0");
}

TEST_F(Interrupts, TimePassesEvenIfTheHandlerKeepsFaulting) {
    static bool armed;
    armed = true;
    psx_poll_add([](CPUState*, u32) {
        if (armed && psx_cycle_count > 564480) psx_stop_guest();
    });
    for (const u32 word : {0x7C000000u, lw(T0, 1, ZERO)}) {
        cpu = power_on();
        cpu->cop0[SR] = 0;
        place(VECTOR, {word});
        place(MAIN, {word});
        run_from(cpu, MAIN);
        EXPECT_EQ(cpu->cop0[EPC], (u32)VECTOR);
        EXPECT_GT(psx_cycle_count, 564480u);
    }
    armed = false;
}

TEST_F(Interrupts, PollsMayContinueTheGuestElsewhere) {
    static int polls;
    static bool armed;
    armed = true;
    psx_poll_add([](CPUState* ctx, u32 pc) {
        if (!armed || ++polls < 5) return;
        armed = false;
        EXPECT_GE(pc, (u32)MAIN);
        ctx->gpr[S0] = pc;
        psx_scheduler_resume_at(MAIN + 0x100);
    });
    place(MAIN, {beq(ZERO, ZERO, -1), NOP});
    place(MAIN + 0x100, {jr(ZERO), NOP});
    run_from(cpu, MAIN);
    EXPECT_EQ(cpu->gpr[S0], (u32)MAIN);
    EXPECT_EQ(polls, 5);
}

TEST(IdleSkip, AWaitingLoopEndsAtTheSameCycle) {
    u64 cycles[2];
    for (int skip : {0, 1}) {
        setenv("PSX_IDLE_SKIP", skip ? "1" : "0", 1);
        CPUState* cpu = power_on();
        place_plain_handler();
        place_waiting_main(5);
        psx_write_word(I_MASK, 1);
        cpu->cop0[SR] = ALLOW;
        run_from(cpu, MAIN);
        cycles[skip] = psx_cycle_count;
        EXPECT_EQ(psx_idle_skip_stats().skips > 10, skip == 1);
    }
    EXPECT_EQ(cycles[0], cycles[1]);
    EXPECT_GT(psx_idle_skip_stats().cycles, 5 * 564480ull * 9 / 10);
    unsetenv("PSX_IDLE_SKIP");
}

// --- At the exact instruction ---

// Returns by how many cycles the delay varies between the timer's interrupt and the handler's reading of the timer.
u32 spread_of_delays(CPUState* cpu) {
    enum : u32 { LOOP = 0x80010400, TIMES = 100, FIRST = 0x80020000, TIMER = 0x1100 };
    place(VECTOR, {lui(K0, 0x1F80), lw(K1, TIMER, K0), sw(ZERO, 0x1070, K0), sw(K1, 0, S0), addiu(S0, S0, 4), mfc0(K0, EPC),
                   NOP, jr(K0), RFE});
    u32 at = LOOP;
    for (int i = 0; i < 150; i++) at = place(at, {NOP});
    place(at, {bne(S0, T0, -151), NOP, jr(ZERO), NOP});
    cpu->gpr[S0] = FIRST;
    cpu->gpr[T0] = FIRST + 4 * TIMES;
    run_from(cpu, LOOP);
    u32 fewest = ~0u, most = 0;
    for (u32 n = 10; n < TIMES; n++) {
        u32 delay = word_at(FIRST + 4 * n);
        fewest = std::min(fewest, delay);
        most = std::max(most, delay);
    }
    return most - fewest;
}

TEST_F(Interrupts, PreciseSlicesDeliverThemAtTheExactInstruction) {
    for (bool is_precise : {false, true}) {
        if (is_precise) setenv("PSX_PRECISE_SLICE", "1", 1);
        cpu = power_on();
        allow(1 << IRQ_TIMER0);
        start_timer(5000);
        u32 spread = spread_of_delays(cpu);
        if (is_precise) {
            EXPECT_LE(spread, 1u); // a branch and its delay slot can't be interrupted in between
            EXPECT_GE(g_slice_irq_taken, 90u);
        } else {
            EXPECT_GT(spread, 100u);
            EXPECT_EQ(g_slice_fired, 0u);
        }
    }
    unsetenv("PSX_PRECISE_SLICE");
    power_on();
}

TEST_F(Interrupts, BlocksAreInterpretedIfAnInterruptIsNear) {
    place(MAIN, {addiu(V0, ZERO, 1), addiu(V0, V0, 1), jr(ZERO), NOP});
    allow(1 << IRQ_TIMER0);
    start_timer(100);
    EXPECT_EQ(psx_slice_block_impl(cpu, MAIN, 1000, 1), 0);
    setenv("PSX_PRECISE_SLICE", "1", 1);
    const struct {
        const char* margin;
        u32 instructions;
        int force, answer;
    } cases[] = {{"0", 10, 0, 0}, {"0", 200, 0, 1}, {"100", 10, 0, 1}, {"0", 10, 1, 1}, {"0", ~0u, 0, 1}};
    for (auto& c : cases) {
        setenv("PSX_PRECISE_MARGIN", c.margin, 1);
        cpu = power_on();
        allow(1 << IRQ_TIMER0);
        start_timer(100);
        place(MAIN, {addiu(V0, ZERO, 1), addiu(V0, V0, 1), jr(RA), NOP});
        EXPECT_EQ(psx_slice_block_impl(cpu, MAIN, c.instructions, c.force), c.answer) << c.margin;
        EXPECT_EQ(cpu->gpr[V0], c.answer ? 2u : 0u);
    }
    unsetenv("PSX_PRECISE_SLICE");
    unsetenv("PSX_PRECISE_MARGIN");
    power_on();
}

} // namespace
