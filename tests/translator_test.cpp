// Tests that translated code does the same as the interpreter, to the cycle. Also tests the tool that translates it.
#include "common/text.h"
#include "platform/files.h"
#include "platform/process.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/game_start.h"
#include "runtime/core/misses.h"
#include "runtime/include/dispatch_tables.h"
#include "runtime/interpreter/lockstep.h"
#include "tests/guest_rig.h"
#include "tests/temp_folder.h"

#include <filesystem>
#include <fmt/format.h>
#include <gtest/gtest.h>

namespace {

ProcessResult run(std::vector<std::string> arguments) {
    ProcessStart start;
    start.arguments = std::move(arguments);
    return process_run(start, 600000);
}

enum : u32 { CODE = 0x80010000 };

// --- The same guest, both ways ---

std::vector<std::string> guest_programs() {
    std::vector<std::string> names;
    for (auto& file : std::filesystem::directory_iterator("guest"))
        if (file.path().extension() == ".exe") names.push_back(file.path().string());
    return names;
}

TEST(Translated, EveryGuestProgramRunsAsInterpreted) {
    ASSERT_GT(guest_programs().size(), 10u);
    for (const std::string& program : guest_programs()) {
        const std::vector<std::string> command = {"bin/run_exe", program, "--seconds", "4", "--report"};
        std::vector<std::string> interpreted = command;
        interpreted.push_back("--interpret");
        EXPECT_EQ(run(command).output, run(interpreted).output) << program;
    }
}

TEST(Translated, AFasterProcessorRunsAsInterpreted) {
    std::vector<std::string> command = {"bin/run_exe", "--disc", "title/title.cue", "--seconds", "4", "--report"};
    for (const char* scale : {"3", "64"}) {
        setenv("PSX_GUEST_CYCLE_SCALE", scale, 1);
        EXPECT_NE(run(command).output.find("film"), std::string::npos) << "the disc didn't boot at " << scale;
    }
    setenv("PSX_GUEST_CYCLE_SCALE", "3", 1);
    const std::string translated = run(command).output;
    command.push_back("--interpret");
    EXPECT_EQ(translated, run(command).output);
    unsetenv("PSX_GUEST_CYCLE_SCALE");
}

TEST(Translated, TranslateAndRunScriptRunsAsInterpreted) {
    const TempFolder kept;
    setenv("BUILD", ".", 1);
    setenv("TRANSLATED", kept.path.c_str(), 1);
    const ProcessResult translated = run({TRANSLATE_AND_RUN, "guest/test_jumps.exe", "--report"});
    EXPECT_FALSE(std::filesystem::is_empty(kept.path));
    EXPECT_EQ(translated.exit_code, 0) << translated.error;
    EXPECT_EQ(translated.output, run({"bin/run_exe", "guest/test_jumps.exe", "--report", "--interpret"}).output);
}

// A program that consists of one function. Its translation may be null.
struct OneFunction {
    u32 code[4];
    std::string hash = sha256_text(std::span((const u8*)code, sizeof code));
    PsxGameDispatchEntry rows[1];
    PsxCodeRange ranges[1] = {{CODE, sizeof code}};
    u16 index[4] = {1, 0, 0, 0};
    PsxProgramTables program = {"one function", hash.c_str(), CODE & 0x1FFFFF, (CODE & 0x1FFFFF) + 16, rows, 1, ranges, 1,
                                index};
    const PsxProgramTables* programs[2] = {&program, nullptr};
    PsxCodeTables tables = {nullptr, programs, nullptr};
    CPUState* cpu = power_on();

    OneFunction(const u32 (&words)[4], PsxCode translated)
        : code{words[0], words[1], words[2], words[3]}, rows{{CODE, 0, 0, 1, translated}} {
        psx_use_code_tables(&tables);
        place(CODE, {code[0], code[1], code[2], code[3]});
        psx_program_loaded(CODE, (const u8*)code, sizeof code);
    }
    ~OneFunction() { psx_use_code_tables(nullptr); }
};

PsxFlow function_that_steps_aside(CPUState* ctx, i32 left, u64 next) {
    static const PsxPlace places[] = {{CODE, 0, SINCE_LOAD, 0, 0, 0, 0}};
    if ((u32)next != CODE) return {left, next};
    return psx_step_aside(ctx, left, 0, places, 0);
}

TEST(Translated, TheGuestEndsAtAddressZeroEvenIfADeviceIsDue) {
    using namespace mips;
    const OneFunction guest({jr(ZERO), NOP, NOP, NOP}, function_that_steps_aside);
    place(0x80000000, {addiu(S0, S0, 1), jr(ZERO), NOP});
    psx_write_word(0x1F801128, 64); // timer 2: an interrupt every 64 cycles
    psx_write_word(0x1F801124, 0x58);
    run_from(guest.cpu, CODE);
    EXPECT_EQ(guest.cpu->gpr[S0], 0u);
}

PsxFlow function_that_returns_5(CPUState* ctx, i32 left, u64 next) {
    if ((u32)next != CODE) return {left, next};
    ctx->gpr[mips::V0] = 5;
    return {left - 3, ctx->gpr[mips::RA]};
}

TEST(Translated, AFunctionCalledThroughAnotherSegmentIsInterpretedAndReported) {
    using namespace mips;
    const OneFunction guest({addiu(V0, ZERO, 6), jr(RA), NOP, NOP}, function_that_returns_5);
    const auto call = [&](u32 address) {
        psx_dispatch_call(guest.cpu, address, CODE + 0x1000);
        return guest.cpu->gpr[V0];
    };
    guest.cpu->gpr[RA] = CODE + 0x1000;
    const u64 misses = psx_segment_miss_total();
    EXPECT_EQ(call(CODE), 5u);
    EXPECT_EQ(psx_segment_miss_total(), misses);
    for (const u32 address : {CODE & 0x1FFFFFFF, CODE | 0x20000000}) {
        EXPECT_EQ(call(address), 6u);
        SegmentMiss miss;
        psx_segment_miss_get(&miss, psx_segment_miss_total() - 1);
        EXPECT_EQ(miss.address, address);
        EXPECT_EQ(miss.home, u32(CODE));
        EXPECT_STREQ(psx_segment_miss_kind_name(miss.kind), "game");
    }
    EXPECT_EQ(psx_segment_miss_total(), misses + 2);
}

// Stores to address 0 must work with and without a watch.
TEST(Guards, AllowStoresToAddressZero) {
    using namespace mips;
    const u32 code[4] = {sw(A0, 0, ZERO), jr(ZERO), NOP, NOP};
    for (u32 slow_access : {0u, u32(SLOW_WATCH)}) {
        const OneFunction title(code, nullptr);
        game_start_restore(true);
        title.cpu->gpr[A0] = 0x55;
        g_psx_slow_access |= slow_access;
        run_from(title.cpu, CODE);
        g_psx_slow_access &= ~slow_access;
        EXPECT_EQ(psx_guest_read_word(0), 0x55u) << slow_access;
    }
    game_start_restore(false);
}

TEST(Translated, TheTitleRunsAsInterpreted) {
    const std::vector<std::string> command = {
        "bin/run_exe", "--disc", "title/title.cue", "--pad", "900: start; 905:", "--seconds", "25", "--report"};
    std::vector<std::string> interpreted = command;
    interpreted.push_back("--interpret");
    for (const char* interrupts_are_precise : {"0", "1"}) {
        setenv("PSX_PRECISE_SLICE", interrupts_are_precise, 1);
        EXPECT_EQ(run(command).output, run(interpreted).output);
    }
    unsetenv("PSX_PRECISE_SLICE");
}

// --- The lockstep checker ---

TEST(Lockstep, FindsNothingInOurPrograms) {
    for (const char* name : {"cpu", "jumps", "geometry", "patches", "threads"}) {
        ProcessResult checked = run({"bin/run_exe", std::string("guest/test_") + name + ".exe", "--lockstep"});
        EXPECT_NE(checked.output.find("\"found\":0"), std::string::npos) << name << checked.output;
    }
}

enum : u32 { WRONG_INSTRUCTION = CODE + 4 };

// A function that a faulty translator might have written for the code below.
PsxFlow wrong_function(CPUState* ctx, i32 left, u64 next) {
    if ((u32)next != CODE) return {left, next};
    for (u32 pc = CODE; pc < CODE + 16; pc += 4)
        if (!psx_is_fetched(pc)) left -= (i32)psx_fetch_line(pc);
    ctx->gpr[mips::V0] = 5;
    ctx->gpr[mips::V1] = 8; // wrong: it should be 7
    return {left - 4, ctx->gpr[mips::RA]};
}

TEST(Lockstep, NamesTheWrongInstruction) {
    using namespace mips;
    const OneFunction guest({addiu(V0, ZERO, 5), addiu(V1, V0, 2), jr(RA), NOP}, wrong_function);
    ls_set_window(0, ~0u);
    const u32 caller = CODE + 0x1000;
    const u32 call = 3u << 26 | (CODE >> 2 & 0x3FFFFFF);
    place(caller, {addiu(S0, ZERO, 100), call, addiu(S0, S0, -1), bne(S0, ZERO, -3), NOP, jr(ZERO), NOP});
    run_from(guest.cpu, caller);
    EXPECT_STREQ(ls_difference().kind, "reg");
    EXPECT_EQ(ls_difference().reg, (u32)V1);
    EXPECT_EQ(ls_difference().pc, (u32)WRONG_INSTRUCTION);
    EXPECT_EQ(ls_difference().expected, 7u);
    EXPECT_EQ(ls_get_trace_json(), R"("div_idx":0,"trace":["r3:00000007=00000008"])");
}

// --- The tool ---

const char OUT[] = "translator_test_out";

TEST(Translate, RefusesInvalidInput) {
    std::filesystem::remove_all(OUT);
    const std::vector<std::string> wrong[] = {{"guest/test_hello.txt"},
                                              {"no such file"},
                                              {"guest/test_hello.exe", "--at", "zebra"},
                                              {"guest/test_hello.txt", "--at", "1F801000"},
                                              {"guest/test_hello.exe", "--seeds", "guest/test_hello.txt"},
                                              {"guest/test_hello.exe", "--files", "0"},
                                              {"guest/openbios.bin", "--kernel", "12345"}};
    for (std::vector<std::string> arguments : wrong) {
        arguments.insert(arguments.begin(), "bin/translate");
        arguments.insert(arguments.end(), {"--out", OUT});
        ProcessResult result = run(arguments);
        EXPECT_EQ(result.exit_code, 2) << arguments[1];
        EXPECT_EQ(result.output.rfind("translate: ", 0), 0u) << result.output;
        EXPECT_FALSE(std::filesystem::exists(OUT)) << arguments[1];
    }
}

// Writes a program with two functions: `main` at its beginning, and `called`, which main calls.
void write_program(const std::string& path, const std::vector<u32>& main, const std::vector<u32>& called) {
    enum : u32 { HEADER = 0x800 / 4, SIZE = 0x800 / 4, CALLED = SIZE / 2 };
    std::vector<u32> words(HEADER + SIZE);
    const u32 header[] = {0x582D5350, 0x45584520, 0, 0, CODE, 0, CODE, 4 * SIZE};
    std::copy(std::begin(header), std::end(header), words.begin());
    std::copy(main.begin(), main.end(), words.begin() + HEADER);
    std::copy(called.begin(), called.end(), words.begin() + HEADER + CALLED);
    write_file_fast(path, words.data(), words.size() * sizeof(u32));
}

TEST(Translate, FollowsScratchpadPointersIntoFunctions) {
    using namespace mips;
    const u32 call = 3u << 26 | ((CODE + 0x400) >> 2 & 0x3FFFFFF), a0_plus_a1 = A0 << 21 | A1 << 16 | A0 << 11 | 33;
    const std::vector<u32> reads_argument = {lw(V0, 8, A0), NOP, jr(RA), NOP},
                           reads_stack = {addiu(SP, SP, -32), lw(A0, 32 + 16, SP), NOP, lw(V0, 8, A0), NOP, jr(RA),
                                          addiu(SP, SP, 32)};
    const struct {
        const char* what;
        std::vector<u32> main, called;
        bool is_to_scratchpad;
    } cases[] = {
        {"an argument", {lui(A0, 0x1F80), call, addiu(A0, A0, 64), jr(RA), NOP}, reads_argument, true},
        {"on the stack", {lui(A0, 0x1F80), call, sw(A0, 16, SP), jr(RA), NOP}, reads_stack, true},
        {"from one of two calls", {lui(A0, 0x1F80), call, NOP, lui(A0, 0x8010), call, NOP, jr(RA), NOP}, reads_argument, false},
        {"less another one", {lui(A0, 0x1F80), lui(A1, 0xE080), call, a0_plus_a1, jr(RA), NOP}, reads_argument, false},
    };
    std::filesystem::create_directories(OUT);
    const std::string program = std::string(OUT) + "/calls.exe";
    for (const auto& c : cases) {
        write_program(program, c.main, c.called);
        ASSERT_EQ(run({"bin/translate", program, "--out", OUT, "--name", "calls"}).exit_code, 0);
        std::string code;
        read_text_file(std::string(OUT) + "/calls_full_00.c", code, 1 << 20);
        EXPECT_EQ(code.find("= SCRATCHPAD_WORD(a)") != code.npos, c.is_to_scratchpad) << c.what;
    }
    std::filesystem::remove_all(OUT);
}

// Otherwise, main couldn't run natively if anything was watched in start-up code.
TEST(Translate, SeparatesMainFromStartUpCode) {
    using namespace mips;
    const u32 jump = 2u << 26 | ((CODE + 0x400) >> 2 & 0x3FFFFFF);
    std::filesystem::create_directories(OUT);
    const std::string program = std::string(OUT) + "/start.exe";
    for (const bool has_frame : {true, false}) {
        write_program(program, {jump, NOP}, {lui(V0, 1), has_frame ? addiu(SP, SP, -32) : NOP, jr(RA), NOP});
        ASSERT_EQ(run({"bin/translate", program, "--out", OUT, "--name", "start"}).exit_code, 0);
        std::string tables;
        read_text_file(std::string(OUT) + "/start_dispatch.c", tables, 1 << 20);
        EXPECT_EQ(tables.find(fmt::format("start_func_{:08X}", CODE + 0x400)) != tables.npos, has_frame);
    }
    std::filesystem::remove_all(OUT);
}

TEST(Translate, LeavesUnchangedFilesAlone) {
    std::filesystem::remove_all(OUT);
    const std::vector<std::string> command = {"bin/translate", "guest/test_hello.exe", "--out", OUT, "--name", "hello"};
    ASSERT_EQ(run(command).exit_code, 0);
    const std::string file = std::string(OUT) + "/hello_full_00.c";
    const auto long_ago = std::filesystem::last_write_time(file) - std::chrono::hours(1);
    std::filesystem::last_write_time(file, long_ago);
    ASSERT_EQ(run(command).exit_code, 0);
    EXPECT_EQ(std::filesystem::last_write_time(file), long_ago);
    std::filesystem::remove_all(OUT);
}

} // namespace
