// Runs our own guest software on the whole runtime: the kernel boots, and a program runs on it and prints what it finds.
#include "platform/files.h"
#include "platform/process.h"
#include "tests/temp_folder.h"

#include <algorithm>
#include <filesystem>
#include <gtest/gtest.h>
#include <random>

namespace {

enum { RUN_TIMEOUT_MS = 600000 };

ProcessResult run(std::vector<std::string> arguments) {
    ProcessStart start;
    start.arguments = std::move(arguments);
    start.errors = ProcessOutput::inherited;
    return process_run(start, RUN_TIMEOUT_MS);
}

ProcessResult run_guest(const std::string& name, const std::vector<std::string>& more = {}) {
    std::vector<std::string> arguments = {"bin/run_exe", "guest/test_" + name + ".exe", "--seconds", "60"};
    arguments.insert(arguments.end(), more.begin(), more.end());
    return run(std::move(arguments));
}

struct GuestProgram {
    const char* name;
    int exit_code; // returned by the program's main()
    bool devices = false;
};

const TempFolder CARD_FOLDER;
const std::string FRESH_CARD = CARD_FOLDER.path / "fresh.mcd";
void take_fresh_card() {
    for (const auto& file : std::filesystem::directory_iterator(CARD_FOLDER.path)) // also removes leftovers of killed programs
        std::filesystem::remove(file);
}

const std::vector<std::string> DEVICES = {"--disc", "guest/test_disc.iso", "--pad", "0: select + cross", "--card1", FRESH_CARD};

class GuestTest : public testing::TestWithParam<GuestProgram> {};

TEST_P(GuestTest, PrintsTheExpectedOutput) {
    take_fresh_card();
    ProcessResult guest = run_guest(GetParam().name, GetParam().devices ? DEVICES : std::vector<std::string>());
    std::string wanted, error;
    std::string file = std::string("guest/test_") + GetParam().name + ".txt";
    ASSERT_EQ(read_text_file(file, wanted, 1 << 20, &error), FileRead::ok) << error;
    EXPECT_EQ(guest.output, wanted);
    EXPECT_EQ(guest.exit_code, GetParam().exit_code);
}

const GuestProgram PROGRAMS[] = {{"hello", 42},     {"library", 3},       {"heap", 0},       {"events", 0},     {"threads", 0},
                                 {"exceptions", 0}, {"timers", 0},        {"geometry", 0},   {"devices", 0},    {"fonts", 0},
                                 {"patches", 0},    {"jumps", 0},         {"sound", 0},      {"sprites", 0},    {"movie", 0},
                                 {"disc", 0, true}, {"loader", 42, true}, {"pads", 0, true}, {"cards", 0, true}};
INSTANTIATE_TEST_SUITE_P(Programs, GuestTest, testing::ValuesIn(PROGRAMS),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(Processor, GivesTheSameResultsAsOtherMachines) {
    ProcessResult native = run({"guest/cpu_native"});
    ProcessResult emulated = run({"qemu-mipsel", "guest/cpu_linux"});
    ProcessResult guest = run_guest("cpu");
    ASSERT_EQ(native.exit_code, 0);
    ASSERT_EQ(emulated.exit_code, 0) << emulated.error;
    EXPECT_EQ(emulated.output, native.output);
    EXPECT_EQ(guest.output, native.output);
    EXPECT_EQ(guest.exit_code, 0);
}

// --- A game that saves ---

const std::vector<std::string> CARD = {"--card1", FRESH_CARD};

TEST(Save, IsThereAfterARestart) {
    take_fresh_card();
    EXPECT_EQ(run_guest("save", CARD).output, "found save 0\nwrote save 1: 1\n");
    EXPECT_EQ(run_guest("save", CARD).output, "found save 1\nwrote save 2: 1\n");
}

// Expects each frame of the save to be either old or new. Frames are written in order, so no new frame may follow an old one.
void expect_whole_card(int kill) {
    enum { SAVE = 0x2000, FRAME = 128 };
    std::vector<u8> card;
    std::string error;
    ASSERT_EQ(read_file(FRESH_CARD, card, 1 << 20, &error), FileRead::ok) << error;
    ASSERT_EQ(card.size(), 131072u) << "kill " << kill;
    const u8 newest = card[SAVE];
    size_t at = SAVE;
    while (at < 2 * SAVE && card[at] == newest) at++;
    EXPECT_EQ(at % FRAME, 0u) << "kill " << kill << " left a mixed frame";
    while (at < 2 * SAVE && card[at] == u8(newest - 1)) at++;
    EXPECT_EQ(at, size_t(2 * SAVE)) << "kill " << kill;
}

TEST(Save, KeepsTheCardIntactIfTheProgramIsKilled) {
    enum { KILLS = 10, LONGEST_LIFE_MS = 60 };
    std::minstd_rand random(std::random_device{}());
    take_fresh_card();
    run_guest("save", CARD);
    for (int kill = 0; kill < KILLS; kill++) {
        ProcessStart start;
        start.arguments = {"bin/run_exe", "guest/test_save.exe", "--pad", "0: start", CARD[0], CARD[1]};
        Process game;
        ASSERT_TRUE(game.start(start));
        char text[64];
        game.read(text, sizeof text); // the game has found the card, and keeps saving from now on
        game.wait(int(random() % LONGEST_LIFE_MS));
        game.kill();
        game.wait();
        expect_whole_card(kill);
    }
}

// --- Two games on one card ---

const char AAA[] = "bu00:AAA: 1\n", BBB[] = "bu00:BBB: 1\n";
const std::vector<std::string> AS_BBB = {"--pad", "0: start", "--card1", FRESH_CARD};

void expect_both_saves(const char* when) {
    enum { BLOCK = 0x2000 };
    std::vector<u8> card;
    std::string error, found;
    ASSERT_EQ(read_file(FRESH_CARD, card, 1 << 20, &error), FileRead::ok) << error;
    for (size_t at = BLOCK; at < 3 * BLOCK; at += BLOCK)
        if (std::count(&card[at], &card[at] + BLOCK, card[at]) == BLOCK) found += char(card[at]);
    std::ranges::sort(found);
    EXPECT_EQ(found, "AB") << when;
}

// When the state was saved, the card didn't have the other game's save yet.
TEST(TwoGames, KeepTheirSavesWhenAStateIsLoaded) {
    const std::string state = CARD_FOLDER.path / "state.pst";
    take_fresh_card();
    run({"bin/run_exe", "guest/test_late_save.exe", CARD[0], CARD[1], "--seconds", "3", "--save", state});
    EXPECT_EQ(run_guest("late_save", AS_BBB).output, BBB);
    EXPECT_EQ(run({"bin/run_exe", "--load", state, CARD[0], CARD[1], "--seconds", "60"}).output, AAA);
    expect_both_saves("after the state");
}

TEST(TwoGames, SaveAtTheSameTime) {
    for (int round = 0; round < 3; round++) {
        take_fresh_card();
        ProcessStart start;
        start.arguments = {"bin/run_exe", "guest/test_late_save.exe", "--seconds", "60"};
        start.arguments.insert(start.arguments.end(), AS_BBB.begin(), AS_BBB.end());
        start.output = ProcessOutput::discarded;
        Process other;
        ASSERT_TRUE(other.start(start));
        EXPECT_EQ(run_guest("late_save", CARD).output, AAA);
        other.wait();
        expect_both_saves("at the same time");
    }
}

} // namespace
