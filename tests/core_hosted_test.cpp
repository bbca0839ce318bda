// Tests host code that replaces guest code: overridden functions, the kernel's event calls, calls whose results are cached, and
// hooks at single instructions.
#include "runtime/core/cycles.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/events.h"
#include "runtime/core/interrupts.h"
#include "runtime/hooks/bios_hle.h"
#include "runtime/hooks/data_shards.h"
#include "runtime/hooks/draw_distance.h"
#include "runtime/hooks/overrides.h"
#include "runtime/hooks/vsync_query.h"
#include "tests/cdrom_rig.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace {
using namespace mips;

// These addresses use different lines of the instruction cache, so that they don't evict each other.
enum : u32 { MAIN = 0x80010000, FUNCTION = 0x80011100, DATA = 0x80020000, STACK = 0x801FFF00 };

constexpr u32 addu(u32 rd, u32 rs, u32 rt) { return rs << 21 | rt << 16 | rd << 11 | 33; }
constexpr u32 jal(u32 target) { return 3u << 26 | (target >> 2 & 0x3FFFFFF); }
constexpr u32 jalr(u32 rs) { return rs << 21 | RA << 11 | 9; }

struct Hosted : testing::Test {
    CPUState* cpu = power_on();

    void SetUp() override { cpu->gpr[SP] = STACK; }
    void TearDown() override { func_override_reset_package_armed(); }
};

// --- Overrides ---

int answer_42(CPUState* ctx) {
    ctx->gpr[V0] = 42;
    return 1;
}

// Counts its calls in s0, lets the guest's own function run, and doubles the result.
int double_original(CPUState* ctx) {
    ctx->gpr[S0]++;
    func_override_call_original(ctx);
    ctx->gpr[V0] *= 2;
    return 1;
}

TEST_F(Hosted, OverridesReplaceWholeFunctionsOrDecline) {
    // The guest's function calls itself: f(a0) is 1 + f(a0 - 1), and f(0) is 5.
    place(FUNCTION, {bne(A0, ZERO, 3), addiu(V0, ZERO, 5), jr(RA), NOP, addiu(SP, SP, -8), sw(RA, 0, SP), jal(FUNCTION),
                     addiu(A0, A0, -1), lw(RA, 0, SP), addiu(V0, V0, 1), jr(RA), addiu(SP, SP, 8)});
    place(MAIN, {jal(FUNCTION), NOP, jr(ZERO), NOP});
    const u32 guard[] = {bne(A0, ZERO, 3), addiu(V0, ZERO, 5)}, other_guard[] = {NOP};
    const struct {
        const char* what;
        FuncOverride function;
        const u32* guard;
        u32 guard_count;
        u32 a0, v0, calls;
    } cases[] = {{"answers", answer_42, guard, 2, 0, 42, 0},
                 {"declines", [](CPUState*) { return 0; }, nullptr, 0, 3, 8, 0},
                 {"other code is there", answer_42, other_guard, 1, 3, 8, 0},
                 {"calls the original", double_original, nullptr, 0, 0, 10, 1},
                 {"which comes back to it", double_original, nullptr, 0, 2, 2 * (1 + 2 * (1 + 2 * 5)), 3}};
    for (const auto& c : cases) {
        ASSERT_EQ(func_override_add_package(c.what, FUNCTION, c.function, c.guard, c.guard_count, -1), OVERRIDE_ADDED);
        func_override_install();
        cpu->gpr[A0] = c.a0;
        cpu->gpr[S0] = 0;
        run_from(cpu, MAIN);
        EXPECT_EQ(cpu->gpr[V0], c.v0) << c.what;
        EXPECT_EQ(cpu->gpr[S0], c.calls) << c.what;
        EXPECT_EQ(cpu->gpr[SP], (u32)STACK) << c.what;
        EXPECT_EQ(func_override_active(), 0) << c.what;
        EXPECT_EQ(func_override_reset_package_armed(), 1);
    }
    run_from(cpu, MAIN);
    EXPECT_EQ(cpu->gpr[V0], 5u);
}

TEST_F(Hosted, OverridesRunOncePerCallEvenIfTheFunctionStartsWithALoop) {
    place(FUNCTION, {addiu(A0, A0, -1), bne(A0, ZERO, -2), addiu(V0, V0, 1), jr(RA), NOP});
    place(MAIN, {jal(FUNCTION), NOP, jr(ZERO), NOP});
    func_override_add_package("once", FUNCTION, double_original, nullptr, 0, -1);
    func_override_install();
    cpu->gpr[A0] = 1000;
    run_from(cpu, MAIN);
    EXPECT_EQ(cpu->gpr[V0], 2000u);
    EXPECT_EQ(cpu->gpr[S0], 1u);
}

// States aren't saved while a host function calls the guest. They couldn't be continued, because the rest of the host function
// would be missing.
TEST_F(Hosted, StatesWaitForOverridesThatCallTheGuest) {
    static int s_polls;
    psx_poll_add([](CPUState*, u32) { s_polls++; });
    place(FUNCTION, {addiu(A0, A0, -1), bne(A0, ZERO, -2), NOP, jr(RA), NOP});
    place(MAIN, {jal(FUNCTION), NOP, jr(ZERO), NOP});
    const auto polls = [&] {
        s_polls = 0;
        cpu->gpr[A0] = 100000;
        run_from(cpu, MAIN);
        return s_polls;
    };
    const int usual = polls();
    EXPECT_GT(usual, 2);
    func_override_add_package("waits", FUNCTION, double_original, nullptr, 0, -1);
    func_override_install();
    EXPECT_LT(polls(), 2);
}

TEST_F(Hosted, OverridesAreCheckedWhenTheyAreAdded) {
    const u32 guard[4] = {};
    EXPECT_EQ(func_override_add_package("", FUNCTION, nullptr, nullptr, 0, 0), OVERRIDE_BAD_ARGUMENT);
    EXPECT_EQ(func_override_add_package("", FUNCTION, answer_42, nullptr, 1, 0), OVERRIDE_BAD_ARGUMENT);
    EXPECT_EQ(func_override_add_package("", FUNCTION, answer_42, guard, 5, 0), OVERRIDE_BAD_ARGUMENT);
    EXPECT_EQ(func_override_add_package("", FUNCTION, answer_42, guard, 4, -2), OVERRIDE_BAD_ARGUMENT);
    EXPECT_EQ(func_override_add_package("", 0x80000000, answer_42, guard, 4, 0), OVERRIDE_BAD_ARGUMENT);
    EXPECT_EQ(func_override_add_package_scoped("", FUNCTION, answer_42, guard, 4, 0, nullptr, guard), OVERRIDE_BAD_ARGUMENT);
    for (u32 i = 0; i < 128; i++)
        EXPECT_EQ(func_override_add_package("", FUNCTION + 4 * i, answer_42, guard, 4, 0), OVERRIDE_ADDED);
    EXPECT_EQ(func_override_add_package("", 0x80000000, answer_42, guard, 4, 0), OVERRIDE_TABLE_FULL);
    EXPECT_EQ(func_override_reset_package_armed(), 128);
    EXPECT_EQ(func_override_add_package("", FUNCTION, answer_42, guard, 4, 0), OVERRIDE_ADDED);
    EXPECT_EQ(func_override_add_package("", FUNCTION & 0x1FFFFFFF, answer_42, guard, 4, 0), OVERRIDE_EXISTS);
}

// --- Kernel calls ---

struct KernelCalls : Hosted {
    enum : u32 { EVENTS = 0x8000E000, HANDLER = 0x80012000, AFTER_HANDLER = 0x80000700, SHELL = 0x80030000 };
    PsxBiosImage image = {};
    PsxBiosBackend bios = {&image, OpenBIOS_psx_dispatch, OpenBIOS_psx_dispatch_call, nullptr, 0, nullptr, 0, nullptr};

    void SetUp() override {
        Hosted::SetUp();
        image.deliver_event_ret = AFTER_HANDLER;
        image.shell_entry_phys = SHELL & 0x1FFFFFFF;
        psx_bios_activate(&bios);
        psx_bios_hle_configure(1, 1);
        psx_host_write_word(0x80000120, EVENTS);
        psx_host_write_word(0x80000124, 2 * 28);
        place(HANDLER, {addiu(S0, S0, 1), jr(RA), NOP});
    }
    void TearDown() override { psx_bios_activate(psx_bios_bundled()); }

    u32 call(u32 function, u32 a0, u32 a1 = 0, u32 a2 = 0, u32 a3 = 0) {
        place(MAIN, {addiu(T2, ZERO, 0xB0), jalr(T2), addiu(T1, ZERO, (i32)function), jr(ZERO), NOP});
        for (u32 i = 0; i < 4; i++) cpu->gpr[A0 + i] = i == 0 ? a0 : i == 1 ? a1 : i == 2 ? a2 : a3;
        run_from(cpu, MAIN);
        return cpu->gpr[V0];
    }
};

TEST_F(KernelCalls, EventsWorkAsInTheGuestsKernel) {
    enum : u32 { DELIVER = 7, OPEN, CLOSE, TEST = 11, ENABLE, DISABLE, MARKS = 0x2000, CALLS = 0x1000 };
    const u32 marks = call(OPEN, 0xF2000003, 2, MARKS), calls = call(OPEN, 0xF2000003, 2, CALLS, HANDLER);
    EXPECT_EQ(marks, 0xF1000000);
    EXPECT_EQ(calls, 0xF1000001);
    EXPECT_EQ(call(OPEN, 1, 1, MARKS), ~0u); // the table is full

    cpu->gpr[S0] = 0;
    call(DELIVER, 0xF2000003, 2);
    EXPECT_EQ(call(TEST, marks), 0u); // not enabled yet
    call(ENABLE, marks);
    call(ENABLE, calls);
    call(DELIVER, 0xF2000003, 4); // a different event
    EXPECT_EQ(call(TEST, marks), 0u);
    call(DELIVER, 0xF2000003, 2);
    EXPECT_EQ(cpu->gpr[S0], 1u);
    EXPECT_EQ(call(TEST, marks), 1u);
    EXPECT_EQ(call(TEST, marks), 0u);
    call(DISABLE, calls);
    call(DELIVER, 0xF2000003, 2);
    EXPECT_EQ(cpu->gpr[S0], 1u);
    call(CLOSE, marks);
    EXPECT_EQ(call(OPEN, 1, 1, MARKS), marks);
    EXPECT_EQ(call(CLOSE, ~0u), 1u); // a failed OpenEvent returns this handle, and closing it succeeds
}

TEST_F(KernelCalls, TheShellIsSkippedOnce) {
    place(SHELL, {addiu(V0, ZERO, 7), jr(RA), NOP});
    place(MAIN, {jal(SHELL), NOP, addu(V1, V0, ZERO), jal(SHELL), NOP, jr(ZERO), NOP});
    run_from(cpu, MAIN);
    EXPECT_EQ(cpu->gpr[V1], 0u);
    EXPECT_EQ(cpu->gpr[V0], 7u);
}

// --- Remembered calls ---

TEST_F(Hosted, RememberedCallsGiveTheSameResults) {
    const TempFolder folder;
    const std::filesystem::path& cache = folder.path;
    // The guest's function stores the sum of four words behind them.
    place(FUNCTION, {addiu(V0, ZERO, 0), addiu(T0, A0, 16), lw(T1, 0, A0), addiu(A0, A0, 4), addu(V0, V0, T1), bne(A0, T0, -4),
                     NOP, sw(V0, 0, A0), jr(RA), NOP});
    place(MAIN, {lui(A0, DATA >> 16), jal(FUNCTION), NOP, jr(ZERO), NOP});
    ds_init(cache.c_str(), "TEST");
    ds_set_enabled(1);
    ASSERT_TRUE(ds_remember_function(FUNCTION));

    const struct {
        const char* what;
        u32 last_word, replays;
        bool starts_anew = false; // true to start with only the cache's files, as after a restart
    } calls[] = {
        {"first", 4, 0}, {"same again", 4, 1}, {"other data", 5, 1}, {"known data", 4, 2}, {"after a restart", 5, 3, true}};
    u64 cycles[std::size(calls)];
    for (size_t i = 0; i < std::size(calls); i++) {
        if (calls[i].starts_anew) ds_init(cache.c_str(), "TEST");
        place(DATA, {1, 2, 3, calls[i].last_word, 0});
        const u64 start = psx_cycle_count;
        run_from(cpu, MAIN);
        cycles[i] = psx_cycle_count - start;
        EXPECT_EQ(cpu->gpr[V0], 6 + calls[i].last_word) << calls[i].what;
        EXPECT_EQ(psx_guest_read_word(DATA + 16), 6 + calls[i].last_word) << calls[i].what;
        char text[1024];
        ds_stats_json(text, sizeof text);
        EXPECT_NE(strstr(text, ("\"replays\":" + std::to_string(calls[i].replays) + ",").c_str()), nullptr) << text;
    }
    EXPECT_EQ(cycles[4], cycles[2]);

    // Damaged files are ignored.
    for (const auto& file : std::filesystem::recursive_directory_iterator(cache))
        if (file.is_regular_file()) std::filesystem::resize_file(file, file.file_size() - 1);
    ds_init(cache.c_str(), "TEST");
    run_from(cpu, MAIN);
    char text[1024];
    ds_stats_json(text, sizeof text);
    EXPECT_NE(strstr(text, "\"replays\":3,"), nullptr) << text;
    EXPECT_EQ(cpu->gpr[V0], 11u);
    ds_set_enabled(0);
    ds_init(nullptr, nullptr);
}

// --- Hooks at instructions ---

TEST_F(Hosted, DrawDistanceIsClampedOnlyAtTheExpectedInstruction) {
    place(MAIN, {addu(V0, A0, ZERO), addu(V1, A0, ZERO), jr(ZERO), addu(T1, A0, ZERO)});
    const DrawDistanceSite sites[] = {{MAIN & 0x1FFFFFFF, addu(V0, A0, ZERO), A0, 100},
                                      {MAIN + 4, addu(V0, A0, ZERO), A0, 1},    // memory holds another instruction there
                                      {MAIN + 12, addu(T1, A0, ZERO), A0, 50}}; // in a delay slot
    EXPECT_EQ(psx_mod_set_draw_distance_clamp(1), 0);
    EXPECT_EQ(psx_draw_distance_set_clamp_sites(sites, 3), 3);
    for (u32 distance : {5000u, 60u, (u32)-3}) {
        cpu->gpr[A0] = distance;
        run_from(cpu, MAIN);
        EXPECT_EQ(cpu->gpr[V0], distance == 5000 ? 100 : distance);
        EXPECT_EQ(cpu->gpr[T1], (i32)distance > 50 ? 50 : distance);
    }
    EXPECT_EQ(psx_mod_set_draw_distance_clamp(0), 1);
    cpu->gpr[A0] = 5000;
    run_from(cpu, MAIN);
    EXPECT_EQ(cpu->gpr[V1], 5000u);
    psx_draw_distance_set_clamp_sites(nullptr, 0);
}

// --- Waiting for the disc ---

TEST_F(Hosted, AskingForTheVerticalBlankSkipsTimeWhileTheDiscLoads) {
    enum : u32 { STATUS_POINTER = DATA, TIMER_POINTER = DATA + 4, FROM_MENU = MAIN + 8 };
    TempFolder folder;
    const std::string image = folder.path / "disc.cue";
    std::vector<std::string> warnings;
    const auto files = std::make_shared<FileSystem>("DISC", std::vector<DiscFile>{memory_file("A", {1})}, warnings);
    write_cue({{{false, 0, files->sector_count()}}, [files](u32 lba, u8* sector) { files->read(lba, sector); }}, image);
    drive::power_on(image);
    i_mask = 1 << IRQ_VBLANK;
    place(FUNCTION, {jr(RA), NOP});
    place(MAIN, {jal(FUNCTION), NOP, jr(ZERO), NOP});
    psx_vsync_query_hle_configure({FUNCTION, 0, STATUS_POINTER, TIMER_POINTER, 0});

    auto cycles_of_call = [&] {
        const u64 start = psx_cycle_count;
        run_from(cpu, MAIN);
        return psx_cycle_count - start;
    };
    EXPECT_LT(cycles_of_call(), 100u); // the disc isn't being read
    drive::ask(drive::SET_LOCATION, drive::disc_time(16));
    drive::send(drive::READ);
    drive::acknowledge();
    EXPECT_LT(cycles_of_call(), 100u); // the caller isn't registered yet
    psx_vsync_query_hle_add_event_horizon_site(FROM_MENU);
    EXPECT_LT(cycles_of_call(), 100u); // the pointers don't match, so it may be another function
    place(DATA, {0x1F801814, 0xBF801110});
    i_stat = 0;
    EXPECT_GT(cycles_of_call(), 1000u);
    EXPECT_EQ(i_stat & 1, 1u); // the call has returned right at the next vertical blank
    EXPECT_EQ(interrupts_get_cycles_since_vblank() / 100, 0u);
    psx_vsync_query_hle_configure({});
}

} // namespace
