// Tests guest code that a game loads while it runs. This code is captured, translated in the background, and used from then on.
#include "runtime/overlay/overlay.h"

#include "common/crc32.h"
#include "runtime/core/cycles.h"
#include "runtime/core/interrupts.h"
#include "runtime/overlay/compiler.h"
#include "runtime/overlay/overlay_local.h"
#include "runtime/overlay/shadow.h"
#include "tests/guest_rig.h"
#include "tests/program_rig.h"

#include <algorithm>
#include <cstddef>
#include <gtest/gtest.h>
#include <thread>

namespace fs = std::filesystem;

namespace {

// --- From capture to use ---

struct Played {
    std::string shown, overlays;
};

// Runs a program. Returns what the guest and --report print, and the messages about the overlays' libraries.
Played run(std::vector<std::string> program, std::vector<std::string> options, std::vector<std::string> environment = {}) {
    enum { RUN_TIMEOUT_MS = 900000 };
    ProcessStart start;
    start.arguments = {"bin/run_exe", "--report"};
    for (const auto* more : {&program, &options}) start.arguments.insert(start.arguments.end(), more->begin(), more->end());
    start.environment = std::move(environment);
    Played played = {process_run(start, RUN_TIMEOUT_MS).output, ""};
    std::string& shown = played.shown;
    const size_t line = shown.find("overlays: "), end = shown.find('\n', line);
    if (line == shown.npos) return played;
    played.overlays = shown.substr(line, end - line);
    shown.erase(line, end - line + 1);
    return played;
}

// Plays the title until the overlays of the menu and the river have run. The output ends with the cycle count and a digest of
// the machine.
Played play(std::vector<std::string> options, std::vector<std::string> environment = {}) {
    return run({"--disc", "title/title.cue", "--seconds", "12", "--pad", SAIL}, std::move(options), std::move(environment));
}

std::vector<fs::path> files_below(const fs::path& folder, const char* extension) {
    std::vector<fs::path> found;
    for (auto& file : fs::recursive_directory_iterator(folder))
        if (file.path().extension() == extension) found.push_back(file.path());
    return found;
}

TEST(Overlays, AreTranslatedWhileTheTitleRunsAndReusedLater) {
    TempFolder cache;
    const std::string expected = play({"--interpret"}).shown;
    ASSERT_NE(expected.find("\nriver\n"), std::string::npos) << expected;

    const Played first = play({"--overlays", cache.path});
    EXPECT_EQ(first.shown, expected) << first.overlays;
    const size_t libraries = files_below(cache.path, ".so").size();
    ASSERT_GT(libraries, 0u) << first.overlays;
    EXPECT_EQ(files_below(cache.path, ".ranges").size(), libraries);
    EXPECT_NE(first.overlays.find(" of " + std::to_string(libraries) + " libraries"), std::string::npos) << first.overlays;

    const Played second = play({"--overlays", cache.path});
    EXPECT_EQ(second.shown, expected) << second.overlays;
    EXPECT_EQ(second.overlays.find("overlays: 0 of"), std::string::npos) << second.overlays;

    // The next run finds some libraries damaged or missing, continues without them, and builds them again. A slow machine needs
    // several runs for all of them.
    int number = 0;
    for (const fs::path& library : files_below(cache.path, ".so")) {
        const fs::path manifest = manifest_path(library);
        number++;
        if (number % 4 == 0) fs::resize_file(library, 5000);
        if (number % 4 == 1) fs::resize_file(manifest, 0);
        if (number % 4 >= 2) fs::remove(manifest);
        if (number % 4 == 3) fs::remove(library);
    }
    const auto loaded = [](const Played& played) { return atoi(played.overlays.c_str() + strlen("overlays: ")); };
    Played again = {"", "overlays: 0"};
    for (int runs = 0; runs < 5 && loaded(again) < loaded(second); runs++) {
        again = play({"--overlays", cache.path});
        EXPECT_EQ(again.shown, expected) << again.overlays;
    }
    EXPECT_GE(loaded(again), loaded(second)) << again.overlays;
}

// The program was translated ahead of time, but also runs code that wasn't.
TEST(Overlays, IncludeCodeInTheProgramsText) {
    const std::string program = "guest/test_late_code.exe";
    TempFolder cache;
    const std::string expected = run({program}, {"--interpret"}).shown;
    for (const bool again : {false, true}) {
        const Played played = run({program}, {"--overlays", cache.path});
        EXPECT_EQ(played.shown, expected) << again;
        EXPECT_NE(played.overlays.find(" 2 of 2 functions"), std::string::npos) << again << played.overlays;
    }
}

// An update may replace the translator while the old program runs.
TEST(Overlays, AreBuiltOnlyForTheRunningProgram) {
    const TempFolder cache;
    ProcessStart start;
    start.arguments = {"bin/translate", "--captures", cache.path / "none.json", "--libraries", cache.path};
    for (const auto& [hash, allowed, exit_code] :
         {std::tuple{overlay_loader_codegen_hash(), "0", 0}, {1u, "0", 2}, {1u, "1", 0}}) {
        char variable[40];
        snprintf(variable, sizeof variable, "PSX_OVERLAY_CODEGEN_HASH=%08X", hash);
        start.environment = {variable, std::string("PSX_OVERLAY_ALLOW_STALE_TOOLCHAIN=") + allowed};
        EXPECT_EQ(process_run(start, 60000).exit_code, exit_code) << hash << allowed;
    }
}

TEST(Overlays, WorkTheSameWithTheFastCompiler) {
    if (find_program("tcc").empty()) GTEST_SKIP() << "it isn't installed";
    TempFolder cache;
    const Played played = play({"--overlays", cache.path}, {"PSX_OVERLAY_BACKEND=tcc"});
    EXPECT_EQ(played.shown, play({"--interpret"}).shown) << played.overlays;
    const std::vector<fs::path> libraries = files_below(cache.path, ".so");
    ASSERT_FALSE(libraries.empty()) << played.overlays;
    EXPECT_NE(libraries[0].string().find("/tcc/"), std::string::npos) << libraries[0];
}

TEST(Overlays, AreBuiltWithTheRequestedCompiler) {
    const struct {
        const char *requested, *override;
        bool has_gcc;
        OverlayBackend expected;
    } cases[] = {{"", "", true, BACKEND_GCC},        {"auto", "", false, BACKEND_TCC},
                 {"gcc", "", false, BACKEND_GCC},    {"auto-no-gcc", "", true, BACKEND_TCC},
                 {"gcc", "tcc", true, BACKEND_TCC},  {"tcc", "foo", true, BACKEND_TCC},
                 {"whatever", "", true, BACKEND_GCC}};
    for (const auto& c : cases) {
        setenv("PSX_OVERLAY_BACKEND", c.override, 1);
        EXPECT_EQ(overlay_backend_resolve(c.requested, c.has_gcc), c.expected) << c.requested << ", " << c.override;
    }
    unsetenv("PSX_OVERLAY_BACKEND");
}

// --- Manifests ---

const std::string ONE = "F 80040000 12345678\nR 80040000 10\n";

std::string ranges(u32 count) {
    std::string text = "F 80040000 1\n";
    for (u32 i = 0; i < count; i++) text += "R " + std::to_string(80040000 + 100 * i) + " 10\n";
    return text;
}

TEST(Manifest, IsReadCompletelyOrNotAtAll) {
    const struct {
        std::string text;
        bool is_valid;
    } cases[] = {
        {ONE, true},
        {"# a comment\r\nR 80040000 4\n\nS 80000000\r\nP 1F3A00C2D19B7744\n  " + ONE, true},
        {ranges(16), true},
        {ranges(17), false},
        {"", false},
        {"# nothing but this\n", false},
        {ONE + "S 80000000\n", false},
        {"P 1\nP 1\n" + ONE, false},
        {"S A0000000\n" + ONE, false},
        {"S 90000000\n" + ONE, false},
        {ONE + "F 80040000 1\nR 80040000 4\n", false},
        {"F 80040000 123456789\nR 80040000 10\n", false},
        {"F 80040000 1 2\nR 80040000 10\n", false},
        {"F 80050000 1\nR 80040000 10\n", false},
        {"F 80040000 1\nR 807FFFF0 20\nR 80040000 10\n", false},
        {"# " + std::string(130, 'x') + "\n" + ONE, false},
        {"# \x80\n" + ONE, false},
    };
    for (const auto& c : cases) {
        Manifest manifest;
        EXPECT_EQ(parse_manifest_text(c.text, manifest), c.is_valid) << c.text;
    }
}

TEST(Manifest, BelongsToAFileWithAValidName) {
    u32 region = 0, tag = 0;
    EXPECT_TRUE(psx_overlay_cache_name_parse("0003a000_12ab34cd.so", &region, &tag));
    EXPECT_EQ(region, 0x3A000u);
    EXPECT_EQ(tag, 0x12AB34CDu);
    EXPECT_TRUE(psx_overlay_cache_name_parse("0003A000_12AB34CD_00000000.so", &region, &tag));
    for (const char* name : {"0003A000-12AB34CD.so", "0003A000_12AB34CDE.so", "0003A000_12AB34CD_0000000G.so", "so", ""})
        EXPECT_FALSE(psx_overlay_cache_name_parse(name, &region, &tag)) << name;
}

// --- Libraries ---

enum : u32 { CODE = 0x80040000, CALLER = 0x80050000, BY_GUEST = 5, BY_LIBRARY = 99 };
const u32 GUEST_CODE[] = {mips::addiu(mips::V0, mips::ZERO, BY_GUEST), mips::jr(mips::RA), mips::NOP};

const char LIBRARY[] = R"(
#define REGISTER(n) *(unsigned*)(ctx + GPR + 4 * n)
#ifndef NO_ABI
unsigned overlay_abi(void) { return ABI; }
#endif
#ifdef PAIR
unsigned long long overlay_pair_id(void) { return PAIR; }
#endif
#ifndef NO_INIT
void overlay_init(void** callbacks) { (void)callbacks; }
#endif
void overlay_flush_cycles(void) {}
#ifndef NO_FUNCTION
void func_80040000(char* ctx) {
    REGISTER(2) = 99;
    *(unsigned*)(ctx + PC) = REGISTER(31);
}
#endif
)";

// Builds a small library. `defines` can leave out functions, and set what the library says about itself.
std::string build_library(const TempFolder& cache, const char* name, std::vector<std::string> defines) {
    char manifest[100];
    snprintf(manifest, sizeof manifest, "P 7\nF %08X %08X\nR %08X %zX\n", (u32)CODE,
             crc32_compute(GUEST_CODE, sizeof GUEST_CODE), (u32)CODE, sizeof GUEST_CODE);
    cache.write(std::string(name) + ".ranges", manifest);
    const std::string source = cache.write("library.c", LIBRARY), library = cache.path / (std::string(name) + ".so");
    ProcessStart start;
    start.arguments = {"cc",
                       "-shared",
                       "-fPIC",
                       "-w",
                       source,
                       "-o",
                       library,
                       "-DGPR=" + std::to_string(offsetof(CPUState, gpr)),
                       "-DPC=" + std::to_string(offsetof(CPUState, pc))};
    for (const std::string& define : defines) start.arguments.push_back("-D" + define);
    const ProcessResult result = process_run(start, 60000);
    EXPECT_EQ(result.exit_code, 0) << result.output;
    return library;
}

u32 call_code(CPUState* cpu) {
    using namespace mips;
    place(CALLER, {3u << 26 | (CODE >> 2 & 0x3FFFFFF), NOP, jr(ZERO), NOP});
    cpu->gpr[V0] = 0;
    run_from(cpu, CALLER);
    return cpu->gpr[V0];
}

TEST(Library, MustMatchItsManifestAndTheProgram) {
    TempFolder cache, elsewhere;
    overlay_loader_init(cache.path.c_str(), "TEST", 0);
    const struct {
        std::vector<std::string> defines;
        const char* message;
    } cases[] = {
        {{"ABI=0x21", "PAIR=7"}, "ABI/flavor mismatch"},
        {{"NO_ABI", "PAIR=7"}, "ABI/flavor mismatch"},
        {{"ABI=0x22"}, "pair mismatch"},
        {{"ABI=0x22", "PAIR=8"}, "pair mismatch"},
        {{"ABI=0x22", "PAIR=7", "NO_INIT"}, "no overlay_init"},
        {{"ABI=0x22", "PAIR=7", "NO_FUNCTION"}, "missing func_80040000"},
    };
    u32 number = 0;
    for (const auto& c : cases) {
        const std::string library = build_library(cache, ("00040000_0000000" + std::to_string(number++)).c_str(), c.defines);
        EXPECT_EQ(overlay_loader_prepare_published(library.c_str()), nullptr);
        EXPECT_NE(strstr(overlay_loader_last_msg(), c.message), nullptr) << overlay_loader_last_msg();
    }
    const std::vector<std::string> sound = {"ABI=0x22", "PAIR=7"};
    EXPECT_EQ(overlay_loader_prepare_published(build_library(elsewhere, "00040000_00000010", sound).c_str()), nullptr);
    EXPECT_EQ(overlay_loader_prepare_published(build_library(cache, "other", sound).c_str()), nullptr);
    EXPECT_EQ(overlay_loader_prepare_published((cache.path / "00040000_00000011.so").c_str()), nullptr);
}

TEST(Library, RunsOnlyWhileItsCodeIsInMemory) {
    TempFolder cache;
    CPUState* cpu = power_on();
    place(CODE, {GUEST_CODE[0], GUEST_CODE[1], GUEST_CODE[2]});
    EXPECT_EQ(call_code(cpu), (u32)BY_GUEST);
    overlay_loader_init(cache.path.c_str(), "TEST", 0);
    const std::string path = build_library(cache, "00040000_00000001", {"ABI=0x22", "PAIR=7"});
    ASSERT_EQ(overlay_loader_commit_published(overlay_loader_prepare_published(path.c_str())), 1) << overlay_loader_last_msg();
    // The library is already loaded.
    EXPECT_EQ(overlay_loader_commit_published(overlay_loader_prepare_published(path.c_str())), 0);
    EXPECT_EQ(call_code(cpu), (u32)BY_LIBRARY);

    place(CODE, {mips::addiu(mips::V0, mips::ZERO, 6)});
    EXPECT_EQ(call_code(cpu), 6u);
    place(CODE, {GUEST_CODE[0]});
    EXPECT_EQ(call_code(cpu), (u32)BY_LIBRARY);

    overlay_loader_set_native_exec(0);
    EXPECT_EQ(call_code(cpu), (u32)BY_GUEST);
    EXPECT_EQ(overlay_loader_get_counters().would_run, 1u);
    overlay_loader_set_native_exec(1);
    EXPECT_EQ(overlay_loader_native_block_add(CODE), 1);
    for (int i = 0; i < 3; i++) EXPECT_EQ(call_code(cpu), (u32)BY_GUEST);
    EXPECT_EQ(overlay_loader_native_block_hits(), 3u);
    overlay_loader_native_block_clear();
    EXPECT_EQ(call_code(cpu), (u32)BY_LIBRARY);

    // The library differs from the guest's code on purpose. The checker notices that, and the library never runs again.
    overlay_loader_set_diff_mode(1);
    EXPECT_EQ(call_code(cpu), (u32)BY_GUEST);
    EXPECT_EQ(call_code(cpu), (u32)BY_GUEST);
    overlay_loader_set_diff_mode(0);
    EXPECT_EQ(call_code(cpu), (u32)BY_GUEST);
    const ShadowReport& report = overlay_loader_shadow_report();
    ASSERT_EQ(report.records.size(), 1u);
    const Divergence& found = report.records[0];
    EXPECT_EQ(found.address, (u32)CODE);
    EXPECT_EQ(found.kind, DIFFERENT_REGISTER);
    EXPECT_EQ(found.index, (u32)mips::V0);
    EXPECT_EQ(report.native.gpr[mips::V0], (u32)BY_LIBRARY);
    EXPECT_EQ(report.interpreted.gpr[mips::V0], (u32)BY_GUEST);
}

// Libraries that were built by other tools may use all of these functions.
TEST(Library, GetsEveryFunction) {
    for (u32 slot = 0; slot <= SLOT_psx_mod_immediate_select; slot++)
        EXPECT_EQ(overlay_loader_callbacks()->slots[slot] != nullptr, slot != SLOT_reserved) << slot;
}

TEST(Library, InterruptChecksCanBeLimited) {
    CPUState* cpu = power_on();
    const auto block_end = (void (*)(CPUState*, u32))overlay_loader_callbacks()->slots[SLOT_overlay_ci_at_wrapper];
    const auto count_checks = [&] {
        const u64 before = psx_interrupt_stats().checks;
        for (int i = 0; i < 6; i++) {
            psx_devices_changed(); // gives every block end something to check
            block_end(cpu, CODE);
        }
        return psx_interrupt_stats().checks - before;
    };
    EXPECT_EQ(count_checks(), 6u);
    overlay_loader_set_irq_suppress(1, 3);
    EXPECT_EQ(count_checks(), 2u);
    EXPECT_EQ(overlay_loader_irq_checks_left_out(), 4u);
    overlay_loader_set_irq_suppress(1, 0);
    EXPECT_EQ(count_checks(), 0u);
    overlay_loader_set_irq_suppress(0, 0);
    EXPECT_EQ(count_checks(), 6u);
}

TEST(Library, IsConfiguredByTheEnvironment) {
    TempFolder cache;
    const struct {
        const char *name, *value, *message;
    } cases[] = {
        {"PSX_NATIVE_BLOCK", "0x80040000, 0x80050000\t0", "seeded 2 native-block entries"},
        {"PSX_OVERLAY_IRQ_RATELIMIT", "0", "every 1 call(s)"},
        {"PSX_OVERLAY_DIFF_ADDR", "0x80040000", "restricted to 0x80040000"},
    };
    for (const auto& c : cases) {
        setenv(c.name, c.value, 1);
        overlay_loader_init(cache.path.c_str(), "TEST", 0);
        unsetenv(c.name);
        EXPECT_NE(strstr(overlay_loader_last_msg(), c.message), nullptr) << overlay_loader_last_msg();
    }
    EXPECT_EQ(overlay_loader_native_blocked(), (std::vector<u32>{0x40000, 0x50000}));
    overlay_loader_native_block_clear();
    overlay_loader_set_irq_suppress(0, 0);
    overlay_loader_set_diff_address(0);
}

TEST(Library, IsPreloaded) {
    TempFolder folder;
    image_warm_start({folder.write("a.so", "x"), (folder.path / "none.so").string()}, 0);
    while (overlay_images_pending()) std::this_thread::yield();
    EXPECT_EQ(overlay_images_warm(), 1u);
    image_warm_end();
}

} // namespace
