// Tests how the runtime finds the code for a guest address, and what stops a running guest.
#include "runtime/core/dispatch.h"
#include "runtime/core/game_start.h"
#include "runtime/core/misses.h"
#include "runtime/core/threads.h"
#include "runtime/diagnostics/dispatch_trace.h"
#include "runtime/diagnostics/guest_tty.h"
#include "tests/guest_rig.h"

#include <gtest/gtest.h>

#include <cstring>
#include <functional>

namespace {
using namespace mips;

enum : u32 { MAIN = 0x80010000, FUNCTION = 0x80011000, RESULT = 0x80020000 };

constexpr u32 three(u32 function, u32 rd, u32 rs, u32 rt) { return rs << 21 | rt << 16 | rd << 11 | function; }
constexpr u32 addu(u32 rd, u32 rs, u32 rt) { return three(33, rd, rs, rt); }
constexpr u32 jal(u32 target) { return 3u << 26 | (target >> 2 & 0x3FFFFFF); }

struct Dispatch : testing::Test {
    CPUState* cpu = power_on();

    void TearDown() override {
        for (u32 slot = 0; slot < 8; slot++) psx_set_stop_address(slot, 0, nullptr, nullptr);
        g_psx_func_override_hook = g_psx_bios_hle_hook = nullptr;
    }
};

void count(CPUState*, void* counter) { ++*(int*)counter; }

// --- Call vectors ---

TEST_F(Dispatch, CallVectorsLeadToTheKernel) {
    place(0x5C4, {addu(V0, T0, ZERO), jr(RA), NOP});
    place(0x800105C4, {addu(V0, T0, ZERO), jr(RA), NOP});
    place(0xA0, {addiu(T0, ZERO, 0x5C4), jr(T0), NOP, NOP});
    place(0xC0, {lui(T0, 0x8001), addiu(T0, T0, 0x5C4), jr(T0), NOP});
    place(0xB0, {lui(V0, 1), jr(RA), NOP, NOP}); // isn't a jump to the kernel, so it runs as ordinary code
    const struct {
        i32 vector;
        u32 v0;
    } cases[] = {{0xA0, 0x5C4}, {0xC0, 0x800105C4}, {0xB0, 0x10000}};
    for (auto& c : cases) {
        place(MAIN, {addiu(T2, ZERO, c.vector), three(9, RA, T2, 0), NOP, jr(ZERO), NOP});
        run_from(cpu, MAIN);
        EXPECT_EQ(cpu->gpr[V0], c.v0) << c.vector;
    }
}

TEST_F(Dispatch, TheHostReadsWhatTheGuestPrints) {
    place(0xB0, {addiu(T0, ZERO, 0x5C4), jr(T0), NOP, NOP});
    place(0x5C4, {jr(RA), NOP});
    place(MAIN, {addiu(T2, ZERO, 0xB0), addiu(A0, ZERO, 'o'), three(9, RA, T2, 0), addiu(T1, ZERO, 0x3D), addiu(A0, ZERO, 'k'),
                 three(9, RA, T2, 0), addiu(T1, ZERO, 0x3D), // function 0x3D prints the letter
                 three(9, RA, T2, 0), addiu(T1, ZERO, 0x3C), // function 0x3C doesn't print
                 jr(ZERO), NOP});
    psx_guest_tty_reset();
    run_from(cpu, MAIN);
    unsigned char text[8];
    u64 total;
    ASSERT_EQ(psx_guest_tty_snapshot(text, sizeof text, &total), 2u);
    EXPECT_EQ(std::string(text, text + 2), "ok");
}

// --- Watched addresses ---

TEST_F(Dispatch, AStopAddressIsNoticedHoweverItIsReached) {
    // MAIN + 20 is reached first from the instruction before it, and then from the loop's branch. MAIN + 12 is jumped over.
    place(MAIN, {addiu(T1, ZERO, 3), j(MAIN + 16), NOP, NOP, NOP, addiu(T1, T1, -1), bne(T1, ZERO, -2), NOP, jr(ZERO), NOP});
    int at_loop = 0, elsewhere = 0;
    psx_set_stop_address(0, (MAIN + 20) & 0x1FFFFFFF, count, &at_loop); // matches the address in any segment
    psx_set_stop_address(1, MAIN + 12, count, &elsewhere);
    run_from(cpu, MAIN);
    EXPECT_EQ(at_loop, 3);
    EXPECT_EQ(elsewhere, 0);
    psx_set_stop_address(0, 0, nullptr, nullptr);
    run_from(cpu, MAIN);
    EXPECT_EQ(at_loop, 3);
}

TEST_F(Dispatch, HostFunctionsReplaceGuestFunctions) {
    place(FUNCTION, {addiu(V0, ZERO, 1), jr(RA), NOP});
    place(MAIN, {jal(FUNCTION), NOP, addu(V1, V0, ZERO), jal(FUNCTION), NOP, jr(ZERO), NOP});
    static int s_calls;
    s_calls = 0;
    g_psx_func_override_hook = [](CPUState* ctx, u32) {
        if (++s_calls == 2) return 0; // declines, so the guest's own function runs
        ctx->gpr[V0] = 42;
        return 1;
    };
    dispatch_watch_address(FUNCTION);
    run_from(cpu, MAIN);
    dispatch_unwatch_address(FUNCTION);
    EXPECT_EQ(s_calls, 2);
    EXPECT_EQ(cpu->gpr[V1], 42u);
    EXPECT_EQ(cpu->gpr[V0], 1u);
}

// --- Calls from the host ---

TEST_F(Dispatch, AHostCallEndsWithTheOutermostReturn) {
    // The guest's function sums a0 + ... + 1 by calling itself. The inner calls return to the same address as the host's call.
    place(FUNCTION,
          {bne(A0, ZERO, 3), NOP, jr(RA), addiu(V0, ZERO, 0), addiu(SP, SP, -8), sw(RA, 0, SP), sw(A0, 4, SP), jal(FUNCTION),
           addiu(A0, A0, -1), lw(A0, 4, SP), lw(RA, 0, SP), addu(V0, V0, A0), jr(RA), addiu(SP, SP, 8)});
    cpu->gpr[SP] = 0x801FFF00;
    cpu->gpr[A0] = 10;
    cpu->gpr[RA] = FUNCTION + 36; // the inner calls return here, too
    psx_dispatch_call(cpu, FUNCTION, FUNCTION + 36);
    EXPECT_EQ(cpu->gpr[V0], 55u);
    EXPECT_EQ(cpu->gpr[SP], 0x801FFF00u);
    EXPECT_EQ(cpu->pc, 0u);
    EXPECT_EQ(g_psx_dispatch_depth, 0);
}

TEST_F(Dispatch, AHostCallEndsIfTheGuestEnds) {
    place(0x80000000, {addiu(S0, S0, 1), jr(ZERO), NOP});
    place(FUNCTION, {bne(ZERO, ZERO, 2), NOP, jr(ZERO), NOP});
    for (const u32 slow_access : {0u, u32(SLOW_WATCH)}) {
        g_psx_slow_access |= slow_access;
        psx_dispatch_call(cpu, FUNCTION, MAIN);
        g_psx_slow_access &= ~slow_access;
        EXPECT_EQ(cpu->gpr[S0], 0u) << slow_access;
    }
}

// --- Escapes ---

TEST_F(Dispatch, TheGuestCanBeLeftFromAnyDepth) {
    place(FUNCTION, {jr(RA), NOP});
    place(MAIN, {addiu(V0, V0, 1), jal(FUNCTION), NOP, addiu(V0, V0, 100), jr(ZERO), NOP});
    cpu->gpr[V0] = 0;
    // A host function calls a guest function. During that call, another host function makes the guest continue elsewhere.
    psx_set_stop_address(
        0, MAIN + 4, [](CPUState* ctx, void*) { psx_dispatch_call(ctx, FUNCTION, MAIN + 8); }, nullptr);
    psx_set_stop_address(
        1, FUNCTION, [](CPUState*, void*) { psx_scheduler_resume_at(MAIN + 12); }, nullptr);
    run_from(cpu, MAIN);
    EXPECT_EQ(cpu->gpr[V0], 101u);
    EXPECT_EQ(g_psx_dispatch_depth, 0);

    psx_set_stop_address(
        1, FUNCTION, [](CPUState*, void*) { psx_stop_guest(); }, nullptr);
    run_from(cpu, MAIN);
    EXPECT_EQ(cpu->gpr[V0], 102u);
}

// --- Threads ---

// Two threads count each other's turns. Either the run loop switches between the threads, or each of them has its own host
// stack. This is decided once per process, so each case runs in a process of its own.
struct Threads : Dispatch, testing::WithParamInterface<const char*> {
    enum : u32 { PROCESS = 0x8000A000, BLOCKS = 0x8000A100, SECOND = BLOCKS + TCB_BYTES, COUNTER = RESULT };

    // Writes code that adds to the counter and then switches to the other thread. Returns the address after the code.
    static u32 place_turn(u32 at, i32 add, u32 other) {
        return place(at, {lui(T1, RESULT >> 16), lw(T0, 0, T1), NOP, addiu(T0, T0, add), sw(T0, 0, T1),
                          lui(A1, (i32)(other >> 16)), ori(A1, A1, (i32)(other & 0xFFFF)), addiu(A0, ZERO, 3), SYSCALL});
    }

    static void stop_at(u32 address) {
        psx_set_stop_address(
            0, address, [](CPUState*, void*) { psx_stop_guest(); }, nullptr);
    }

    void take_turns() {
        setenv("PSX_HLE_SCHEDULER", GetParam(), 1);
        place(0x108, {PROCESS, 4, BLOCKS, 2 * TCB_BYTES});
        place(PROCESS, {BLOCKS});
        for (u32 tcb : {u32(BLOCKS), u32(SECOND)}) psx_host_write_word(tcb, TCB_USED);
        psx_host_write_word(BLOCKS + 8 + 4 * SP, 0x801F0000);
        psx_host_write_word(BLOCKS + 0x88, MAIN); // the thread's first instruction
        psx_host_write_word(SECOND + 8 + 4 * SP, 0x80180000);
        psx_host_write_word(SECOND + 0x88, FUNCTION);

        place(MAIN, {addiu(S0, ZERO, 10)});
        u32 at = place_turn(MAIN + 4, 1, SECOND);
        u32 end = place(at, {addiu(S0, S0, -1), bne(S0, ZERO, -11), NOP});
        place(end, {j(MAIN), NOP});
        stop_at(end);
        place(FUNCTION, {addiu(S0, S0, 1)});
        at = place_turn(FUNCTION + 4, 100, BLOCKS);
        place(at, {j(FUNCTION), NOP});
        psx_scheduler_run(cpu);
    }
};
INSTANTIATE_TEST_SUITE_P(Ways, Threads, testing::Values("1", "0"));

TEST_P(Threads, ContinueWhereTheyLeftOff) {
    auto run = [&] {
        take_turns();
        u32 sum = psx_guest_read_word(COUNTER), second_s0 = psx_guest_read_word(SECOND + 8 + 4 * S0);
        fprintf(stderr, "sum %u, turns of the second %u, sp %08X", sum, second_s0, cpu->gpr[SP]);
        stop_at(FUNCTION); // the guest can be stopped in either thread, and then resumed
        psx_scheduler_run(cpu);
        fprintf(stderr, ", then %08X", cpu->gpr[SP]);
        exit(0);
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "sum 1010, turns of the second 10, sp 801F0000, then 80180000");
}

// --- Fatal errors ---

struct FatalErrors : Dispatch {
    // Runs the guest in a folder of its own, because the report is written to the working folder.
    void expect_halt(std::function<void()> run, const char* report) {
        char folder[] = "/tmp/dispatch_test_XXXXXX";
        ASSERT_TRUE(mkdtemp(folder));
        auto run_there = [&] {
            if (chdir(folder)) abort();
            run();
        };
        EXPECT_EXIT(run_there(), testing::ExitedWithCode(1), report);
        std::string clean_up = std::string("rm -r ") + folder;
        if (system(clean_up.c_str())) perror("rm");
    }
};

TEST_F(FatalErrors, AnAddressWithoutCodeIsReported) {
    place(MAIN, {lui(T0, 0x1F90), jr(T0), NOP});
    expect_halt([&] { run_from(cpu, MAIN); }, "FAIL-FAST unknown dispatch: addr=0x1F900000 phys=0x1F900000");
    auto survive = [&] {
        setenv("PSX_FAIL_FAST_UNKNOWN_DISPATCH", "0", 1);
        place(MAIN, {lui(T0, 0x1F90), three(9, RA, T0, 0), NOP, addiu(V0, ZERO, 7), jr(T0), addiu(RA, T0, 0)});
        run_from(cpu, MAIN);
        exit(cpu->gpr[V0] == 7 && psx_unknown_dispatch_total() == 2 ? 0 : 3);
    };
    EXPECT_EXIT(survive(), testing::ExitedWithCode(0), "");
}

TEST_F(FatalErrors, UnknownInstructionsAreReported) {
    place(MAIN, {addiu(T0, ZERO, 1), 0xFC000000});
    expect_halt([&] { run_from(cpu, MAIN); }, "unknown dispatch: addr=0x80010004");
    place(MAIN, {j(MAIN), j(MAIN)}); // a jump in a delay slot
    expect_halt([&] { run_from(cpu, MAIN); }, "unknown dispatch: addr=0x80010000");
}

TEST_F(FatalErrors, BreakReportsItsCodeAndAddress) {
    place(MAIN, {NOP, 7 << 6 | 13});
    expect_halt([&] { run_from(cpu, MAIN); }, "BREAK @ PC=0x80010004, code=0x00007");
}

TEST_F(FatalErrors, HostAndGuestCantCallEachOtherForever) {
    place(FUNCTION, {jr(RA), NOP});
    psx_set_stop_address(
        0, FUNCTION, [](CPUState* ctx, void*) { psx_dispatch_call(ctx, FUNCTION, MAIN); }, nullptr);
    expect_halt([&] { run_from(cpu, FUNCTION); }, "dispatch recursion guard tripped");
}

// --- What the dispatcher reports ---

TEST_F(Dispatch, TheGameStartsAtItsEntry) {
    place(MAIN, {jal(FUNCTION), NOP, jr(ZERO), NOP});
    place(FUNCTION, {jr(RA), NOP});
    game_start_expect(FUNCTION);
    EXPECT_FALSE(game_has_started());
    run_from(cpu, MAIN);
    EXPECT_TRUE(game_has_started());
}

TEST_F(Dispatch, ArmedFunctionsAreRecorded) {
    place(MAIN, {addiu(A0, ZERO, 5), jal(FUNCTION), NOP, jal(FUNCTION + 8), NOP, jr(ZERO), NOP});
    place(FUNCTION, {jr(RA), NOP, jr(RA), NOP});
    fntrace_arm(FUNCTION);
    fntrace_arm(FUNCTION);
    EXPECT_EQ(fntrace_arm_count(), 1u);
    fntrace_clear();
    run_from(cpu, MAIN);
    ASSERT_EQ(fntrace_ring().total(), 1u);
    EXPECT_EQ(fntrace_ring().get(0)->address, u32(FUNCTION));
    EXPECT_EQ(fntrace_ring().get(0)->ra, MAIN + 12);
    EXPECT_EQ(fntrace_ring().get(0)->a0, 5u);
    for (u32 n = 1; n < 40; n++) fntrace_arm(FUNCTION + 4 * n);
    EXPECT_EQ(fntrace_arm_count(), 32u);
    fntrace_arm(0);
    EXPECT_EQ(fntrace_arm_count(), 0u);
}

// --- BIOS backends ---

TEST(BiosBackends, AreRegisteredOnceAndFoundByName) {
    static PsxBiosImage images[9] = {};
    static PsxBiosBackend backends[9] = {}, without_image = {};
    EXPECT_EQ(psx_bios_register(&without_image), 0);
    EXPECT_EQ(psx_bios_activate(&without_image), 0);
    int before = psx_bios_registry_seeded_count();
    EXPECT_EQ(psx_bios_has_selectable(), 0);
    for (int n = 0; n < 9; n++) {
        images[n].image_id = n == 3 ? "third" : "other";
        backends[n].image = &images[n];
        EXPECT_EQ(psx_bios_register(&backends[n]), n < 8 - before);
    }
    EXPECT_EQ(psx_bios_register(&backends[0]), 1); // it is already registered, which isn't an error
    EXPECT_EQ(psx_bios_registry_seeded_count(), 8);
    EXPECT_EQ(psx_bios_find("third"), &backends[3]);
    EXPECT_EQ(psx_bios_find("Third"), nullptr);
    EXPECT_EQ(psx_bios_has_selectable(), 1);
    ASSERT_TRUE(psx_bios_bundled());
    EXPECT_STREQ(psx_bios_bundled()->image->image_id, "OPENBIOS");
}

} // namespace
