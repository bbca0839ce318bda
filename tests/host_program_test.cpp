// Tests the program as a player starts it: which arguments and files it accepts, and how it ends when a guest goes wrong.
#include "common/bytes.h"
#include "platform/clock.h"
#include "tests/guest_rig.h"
#include "tests/mod_rig.h"
#include "tests/program_rig.h"

#include <csignal>
#include <gtest/gtest.h>

namespace fs = std::filesystem;
using namespace mips;

namespace {

constexpr u32 PROGRAM = 0x80010000, STACK = 0x801FFF00;
using Code = std::vector<u32>;
constexpr char TITLE[] = "[game]\nname = 'T'\nexe = 'dump/GAME.EXE'\ndisc = 'test.iso'\nload_address = '0x80010000'\n"
                         "text_size = '0x800'\n[toveliler]\nseeds = 's'\n";

constexpr u32 jal(u32 target) { return 3u << 26 | (target >> 2 & 0x3FFFFFF); }
constexpr u32 jalr(u32 rs) { return rs << 21 | RA << 11 | 9; }

std::vector<u8> make_program(const Code& code, const std::string& text = "") {
    constexpr u32 HEADER = 0x800, BODY = 0x800;
    std::vector<u8> exe(HEADER + BODY);
    memcpy(exe.data(), "PS-X EXE", 8);
    const u32 fields[][2] = {{0x10, PROGRAM}, {0x18, PROGRAM}, {0x1C, BODY}, {0x30, STACK}};
    for (const auto& [offset, value] : fields) store_le32(&exe[offset], value);
    u8* to = &exe[HEADER];
    for (u32 word : code) store_le32(to, word), to += 4;
    std::copy(text.begin(), text.end(), to);
    return exe;
}

// Writes a disc that boots `exe`. `game` is a second program, which the first one may load.
void write_program_disc(const fs::path& image, std::vector<u8> exe, std::vector<u8> game = {}) {
    const std::string settings = "BOOT = cdrom:\\TEST.EXE;1\r\n";
    std::vector<DiscFile> files;
    files.push_back(memory_file("SYSTEM.CNF", {settings.begin(), settings.end()}));
    files.push_back(memory_file("TEST.EXE", std::move(exe)));
    if (!game.empty()) files.push_back(memory_file("GAME.EXE", std::move(game)));
    std::vector<std::string> warnings;
    const auto data = std::make_shared<FileSystem>("TEST", std::move(files), warnings);
    Disc disc;
    disc.tracks = {{false, 0, data->sector_count()}};
    disc.read = [data](u32 lba, u8* sector) { data->read(lba, sector); };
    write_iso(disc, image);
}

// Writes a disc that boots a few instructions.
void write_disc(const fs::path& image, const Code& code) { write_program_disc(image, make_program(code)); }

// Runs the program without a window, in a folder of its own.
struct Player {
    TempFolder folder;
    fs::path program = fs::absolute("bin/psxtovel");

    ProcessStart start(std::vector<std::string> arguments) const {
        arguments.insert(arguments.begin(), {program.string(), "--headless", "--memcard-dir", folder.path.string()});
        ProcessStart start;
        start.arguments = std::move(arguments);
        start.folder = folder.path.string();
        return start;
    }
    ProcessResult run(std::vector<std::string> arguments) const { return process_run(start(arguments), 600000); }
    std::string report() const { return read_all(folder.path / "psx_last_run_report.json"); }
};

void expect_report(const Player& player, const std::string& key, const std::string& value) {
    const std::string report = player.report(), line = '"' + key + "\": \"" + value;
    EXPECT_NE(report.find(line), std::string::npos) << line << " isn't in " << report.substr(0, 1000);
    EXPECT_TRUE(report.ends_with("}\n"));
}

// --- Guests that end ---

struct Guest {
    const char* name;
    Code code;
    int exit_code;
    const char* reason;
    const char* told = ""; // message for the player
};

class GuestThat : public testing::TestWithParam<Guest> {};

TEST_P(GuestThat, EndsWithAReport) {
    Player player;
    write_disc(player.folder.path / "test.iso", GetParam().code);
    const ProcessResult result = player.run({"--disc", "test.iso"});
    EXPECT_EQ(result.exit_code, GetParam().exit_code) << result.output;
    expect_report(player, "reason", GetParam().reason);
    EXPECT_NE(result.output.find(GetParam().told), std::string::npos) << result.output;
}

const Guest GUESTS[] = {{"Returns", {jr(RA), addiu(V0, ZERO, 7)}, 0, "atexit"},
                        {"JumpsNowhere", {lui(T0, 0x1234), jr(T0), NOP}, 1, "FAIL-FAST unknown dispatch: addr=0x12340000"},
                        {"JumpsBetweenInstructions",
                         {lui(T0, 0x8001), ori(T0, T0, 2), jr(T0), NOP},
                         1,
                         "the guest's kernel gave up: system error E 4, cause 0x00000010 at 0x80010008, ra 0x"},
                        {"CallsNothing", {jalr(ZERO), NOP}, 1, "jump to address 0, ra 0x80010008"},
                        {"Breaks",
                         {0x0000000D},
                         1,
                         "BREAK @ PC=0x80010000, code=0x00000",
                         "The game has crashed. It would probably have crashed on a console, too."},
                        {"AsksForTheUnknown",
                         {lui(T0, 0x1F80), lui(T1, 0x2000), sw(T1, 0x1814, T0)},
                         1,
                         "GPU GP1 unknown command 0x20 (word 0x20000000)",
                         "it did something that this program doesn't support."}};
INSTANTIATE_TEST_SUITE_P(Host, GuestThat, testing::ValuesIn(GUESTS),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(Program, SuspectsAModIfAChangedGameCrashes) {
    const InstalledProgram program;
    fs::remove(program.folder.path / "game.toml");
    // The guest uses the second 2 MB of memory, which mirror the first 2 MB unless a mod adds memory.
    write_disc(program.folder.path / "test.iso",
               {lui(T0, 0x8021), lw(T1, 0x1C, T0), NOP, jr(T1), NOP, jr(RA), NOP, PROGRAM + 0x14});
    for (const std::string& change : {patch("f", "0x80010000", "2180083c", "replace = \"0d000000\""), // BREAK
                                      std::string("[[plugin]]\nfeature = \"f\"\nid = \"psx.8mb-ram\"\n")}) {
        program.folder.write("mods/installed/m/1.0.0/manifest.toml", manifest_head("m") + feature("f", true) + change);
        const ProcessResult result = program.run({"--headless", "--disc", "test.iso"});
        EXPECT_NE(result.output.find("The game has crashed, possibly because of a mod."), std::string::npos) << result.output;
    }
}

// --- Guests that don't ---

struct Loop {
    const char* name;
    Code code; // an endless loop, placed at PROGRAM + 0x10
    int signal;
    const char* origin;
};

class EndlessGuest : public testing::TestWithParam<Loop> {};

TEST_P(EndlessGuest, CanBeStopped) {
    // The guest prints a line to show that it has started.
    Code code = {addiu(A0, ZERO, '\n'), addiu(T0, ZERO, 0xB0), jalr(T0), addiu(T1, ZERO, 0x3D)};
    code.insert(code.end(), GetParam().code.begin(), GetParam().code.end());
    Player player;
    write_disc(player.folder.path / "test.iso", code);
    signal(GetParam().signal, SIG_DFL); // programs that a shell runs in the background ignore SIGINT, and ours inherits that
    Process process;
    ASSERT_TRUE(process.start(player.start({"--disc", "test.iso"})));
    ASSERT_NE(output_until(process, "tty: "), "");
    kill(process.id(), GetParam().signal);
    ASSERT_TRUE(process.wait(60000));
    EXPECT_EQ(process.exit_code(), 0);
    expect_report(player, "exit_origin", GetParam().origin);
    expect_report(player, "pc", "0x800100");
}

const Loop LOOPS[] = {
    {"Waits", {beq(ZERO, ZERO, -1), NOP}, SIGINT, "signal_sigint"},
    {"CallsItself", {addiu(SP, SP, -24), sw(RA, 20, SP), jal(PROGRAM + 0x10), NOP}, SIGTERM, "signal_sigterm"},
    {"WaitsWithoutInterrupts", {mtc0(ZERO, SR), beq(ZERO, ZERO, -1), NOP}, SIGTERM, "signal_sigterm"}};
INSTANTIATE_TEST_SUITE_P(Host, EndlessGuest, testing::ValuesIn(LOOPS),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(SavingGuest, EndsBetweenTwoSaves) {
    const std::string game = read_all("guest/test_endless_save.exe");
    Player player;
    write_program_disc(player.folder.path / "test.iso", std::vector<u8>(game.begin(), game.end()));
    // The program is closed after save 60, then after save 120 (or 220, if the guest got further before it was ended), and then
    // right after the first save of a third run.
    for (const char* moment : {"60: 1", "20: 1", "tty: wrote save "}) {
        Process process;
        ASSERT_TRUE(process.start(player.start({"--disc", "test.iso"})));
        const std::string output = output_until(process, moment);
        ASSERT_NE(output, "");
        EXPECT_EQ(output.find("found save -1"), std::string::npos) << output;
        sleep_ns(20'000'000); // waits until the next save has begun
        kill(process.id(), SIGTERM);
        ASSERT_TRUE(process.wait(600000)); // the guest may continue for 45 seconds of its own time
        EXPECT_EQ(process.exit_code(), 0);
    }
}

// When the player's session ends, the X server may end before the program.
TEST(SavingGuest, FinishesSavingAfterTheXServerEnds) {
    const std::string game = read_all("guest/test_save.exe");
    Player player;
    write_program_disc(player.folder.path / "test.iso", std::vector<u8>(game.begin(), game.end()));
    Process server, process;
    ProcessStart start;
    start.arguments = {"Xvfb", "-displayfd", "1"};
    start.errors = ProcessOutput::discarded;
    ASSERT_TRUE(server.start(start));
    const std::string number = output_until(server, "\n");
    ASSERT_NE(number, "");

    start = player.start({"--disc", "test.iso", "--renderer", "software"});
    start.arguments[1] = "--no-launcher"; // instead of --headless
    start.environment = {"DISPLAY=:" + number.substr(0, number.find('\n')), "SDL_VIDEODRIVER=x11", "SDL_AUDIODRIVER=dummy"};
    ASSERT_TRUE(process.start(start));
    ASSERT_NE(output_until(process, "tty: found save 0"), "");
    server.kill();
    EXPECT_NE(output_until(process, "tty: wrote save 1: 1"), "");
    EXPECT_TRUE(process.wait(60000));
}

// --- Files beside the program ---

TEST(Program, PlaysItsGameWhereItIsInstalled) {
    const Player player;
    const std::string place = player.folder.path / "installed";
    ProcessStart start;
    start.arguments = {CMAKE, "--install", ".", "--prefix", place};
    const ProcessResult installed = process_run(start, 600000);
    ASSERT_EQ(installed.exit_code, 0) << installed.output;

    start = player.start({});
    start.arguments[0] = place + "/psxtovel";
    Process game;
    ASSERT_TRUE(game.start(start));
    EXPECT_NE(output_until(game, "tty: film: "), "");
    game.kill();
}

TEST(Program, RefusesABrokenBios) {
    Player player;
    player.program = player.folder.path / "psxtovel";
    fs::copy_file("bin/psxtovel", player.program);
    fs::create_directory(player.folder.path / "bios");
    std::string image = read_all("bin/bios/openbios.bin");
    for (const bool broken : {false, true}) {
        image[1000] ^= char(broken);
        player.folder.write("bios/openbios.bin", image);
        write_disc(player.folder.path / "test.iso", {jr(RA), NOP});
        const ProcessResult result = player.run({"--disc", "test.iso"});
        EXPECT_EQ(result.exit_code, broken);
        EXPECT_EQ(result.output.find("Bundled BIOS Missing: ") != std::string::npos, broken) << result.output;
    }
}

// Whichever game is played, the launcher prepares the BIOS as soon as the player presses PLAY and confirms.
TEST(Program, PreparesThePlayersBios) {
    const InstalledProgram game;
    // This image has the size and the checksum of a real one.
    game.folder.write("scph1001.bin", std::string(524284, '\0') + "\x99\x75\xDE\x36");
    fs::permissions(game.folder.write("translate", "#!/bin/sh\nexit 1\n"), fs::perms::all);
    const ProcessResult result = game.run({"--bios", "scph1001.bin"}, {"RAZ_SCRIPT=wait:5; key:Return; wait:5; key:Return; "
                                                                       "wait:5; idle; quit"});
    EXPECT_NE(result.output.find("translating the BIOS SCPH-1001"), std::string::npos) << result.output;
}

// The working folder may contain the BIOS of another build.
TEST(Program, UsesTheBiosNextToIt) {
    Player player;
    player.folder.write("bios/openbios.bin", "another build's");
    write_disc(player.folder.path / "test.iso", {jr(RA), NOP});
    const ProcessResult result = player.run({"--disc", "test.iso"});
    EXPECT_EQ(result.exit_code, 0) << result.output;
}

// The disc boots a loader, which then replaces itself with the title's program.
TEST(Program, FindsTheTitlesProgramBehindALoader) {
    constexpr u32 NAME = PROGRAM + 8 * 4, LOAD_EXEC = 0x51;
    Player player;
    const Code loader = {lui(A0, NAME >> 16),
                         ori(A0, A0, NAME & 0xFFFF),
                         lui(A1, STACK >> 16),
                         ori(A1, A1, STACK & 0xFFFF),
                         addiu(A1 + 1, ZERO, 0),
                         addiu(T0, ZERO, 0xA0),
                         jr(T0),
                         addiu(T1, ZERO, LOAD_EXEC)};
    write_program_disc(player.folder.path / "test.iso", make_program(loader, "cdrom:\\GAME.EXE;1"),
                       make_program({jr(RA), addiu(V0, ZERO, 7)}));
    player.folder.write(".gitignore", "");
    player.folder.write("game.toml", TITLE);
    const ProcessResult result = player.run({"--game", "game.toml"});
    EXPECT_EQ(result.exit_code, 0);
    EXPECT_NE(result.output.find("text image guard armed (0x80010000..0x80010800, disc GAME.EXE)"), std::string::npos)
        << result.output;

    ProcessStart copy; // for its translation into native code
    copy.arguments = {fs::absolute("bin/disc_program"), "test.iso", ".", "game.toml"};
    copy.folder = player.folder.path.string();
    EXPECT_EQ(process_run(copy, 600000).output, "GAME.EXE\n");
}

// The folder for a game's states is the same with and without a description. It is beside the one of the built-in title.
TEST(Program, GivesEachGameItsOwnSavestates) {
    Player player;
    write_disc(player.folder.path / "test.iso", {jr(RA), NOP});
    player.folder.write("game.toml", TITLE);
    const fs::path states = player.folder.path / "savestates/openbios";
    std::vector<fs::path> found;
    for (const std::vector<std::string>& way : {std::vector<std::string>{"--disc", "test.iso"}, {"--game", "game.toml"}}) {
        fs::remove_all(states);
        player.run(way);
        for (const fs::directory_entry& entry : fs::directory_iterator(states)) found.push_back(entry.path());
    }
    ASSERT_EQ(found.size(), 2u);
    EXPECT_EQ(found[0], found[1]);
}

// Each of the two discs has a program of its own, and the player may start with either of them.
TEST(Program, LooksForTheSameStatesWithEitherDisc) {
    Player player;
    std::vector<u8> exe = make_program({jr(RA), NOP, jr(RA), NOP});
    write_program_disc(player.folder.path / "one.iso", exe);
    store_le32(&exe[0x10], PROGRAM + 8);
    write_program_disc(player.folder.path / "two.iso", exe);
    std::string title = TITLE;
    title.replace(title.find("disc = 'test.iso'"), 17, "discs = ['one.iso', 'two.iso']");
    player.folder.write("game.toml", title);
    std::string looked_for[2];
    setenv("PSX_LOAD_SLOT", "3", 1);
    for (const int disc : {0, 1}) {
        const std::string output = player.run({"--game", "game.toml", "--disc", disc ? "two.iso" : "one.iso"}).output;
        const size_t at = output.find("LOAD FAILED slot 3"), number = output.find("_disc", at);
        ASSERT_NE(number, output.npos) << output;
        EXPECT_EQ(output[number + 5], disc ? '2' : '1');
        looked_for[disc] = output.substr(at, number - at);
    }
    unsetenv("PSX_LOAD_SLOT");
    EXPECT_EQ(looked_for[0], looked_for[1]);
}

TEST(Program, WritesAFunctionTraceOnRequest) {
    Player player;
    write_disc(player.folder.path / "test.iso", {jr(RA), NOP});
    setenv("PSX_FNTRACE_ALL", "1", 1);
    player.run({"--disc", "test.iso"});
    unsetenv("PSX_FNTRACE_ALL");
    EXPECT_NE(read_all(player.folder.path / "psx_cps_exit_trace.json").find("\"target\":\"0x80010000\""), std::string::npos);
}

TEST(Program, WritesReadyFileAndBenchmark) {
    Player player;
    write_disc(player.folder.path / "test.iso", {jr(RA), NOP});
    const std::string receipt = player.folder.path / "ready.json";
    const std::pair<const char*, const char*> variables[] = {{"PSX_OPENXR_READY_FILE", receipt.c_str()},
                                                             {"PSX_LOAD_SLOT", "12"},
                                                             {"PSX_RUNTIME_PERF_DIAG", "1"},
                                                             {"PSX_BENCH_WINDOW", "1:3"}};
    for (const auto& [name, value] : variables) setenv(name, value, 1);
    const ProcessResult result = player.run({"--disc", "test.iso"});
    for (const auto& variable : variables) unsetenv(variable.first);
    EXPECT_NE(read_all(receipt).find("\"ready\":0,\"error\":\"state_load_request_invalid\""), std::string::npos);
    EXPECT_NE(result.output.find("[BENCH] window=1:3 frames=2 "), std::string::npos) << result.output;
}

TEST(Program, ReportsAnUnusableDisc) {
    Player player;
    const fs::path half = player.folder.path / "half.iso";
    write_disc(half, {jr(RA), NOP});
    fs::resize_file(half, read_all(half).find("PS-X EXE")); // an incomplete copy
    const ProcessResult incomplete = player.run({"--disc", "half.iso"});
    EXPECT_EQ(incomplete.exit_code, 1);
    for (const char* told : {"The disc's program can't be read.",
                             "The Game Has Stopped: The game can't continue, because parts of its disc image can't be read."})
        EXPECT_NE(incomplete.output.find(told), std::string::npos) << incomplete.output;
    const ProcessResult result = player.run({"--disc", "missing.cue"});
    EXPECT_EQ(result.exit_code, 1);
    EXPECT_NE(result.output.find("Disc Image Not Found: "), std::string::npos) << result.output;
    EXPECT_NE(result.output.find("psxtovel: no disc image selected; exiting.\n"), std::string::npos);
}

TEST(Program, EndsIfNetplayCantStart) {
    Player player;
    write_disc(player.folder.path / "test.iso", {jr(RA), NOP});
    const ProcessResult result = player.run({"--disc", "test.iso", "--net-slot", "1"});
    EXPECT_EQ(result.exit_code, 1);
    EXPECT_NE(result.output.find("psxtovel: netplay start failed (-1) — "), std::string::npos) << result.output;
    player.folder.write("game.toml", std::string(TITLE) + "[netplay]\nrequired_tracks = 3\n");
    const ProcessResult other = player.run({"--game", "game.toml", "--disc", "test.iso", "--net-slot", "1"});
    EXPECT_EQ(other.exit_code, 1);
    EXPECT_NE(other.output.find("Disc has 1 track(s); netplay requires 3"), std::string::npos) << other.output;

    const size_t found = other.output.find("fingerprint ");
    ASSERT_NE(found, std::string::npos) << other.output;
    const std::string fingerprint = other.output.substr(found + strlen("fingerprint "), 64);
    player.folder.write("game.toml", std::string(TITLE) + "[netplay]\nrequired_disc_fp = '" + fingerprint + "'\n");
    const ProcessResult right = player.run({"--game", "game.toml", "--disc", "test.iso", "--net-slot", "1"});
    EXPECT_NE(right.output.find("psxtovel: netplay start failed (-1) — "), std::string::npos) << right.output;
}

} // namespace
