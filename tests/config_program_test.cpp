// Tests how the program uses the files beside it, game.toml and settings.toml.
#include "common/bytes.h"
#include "tests/program_rig.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {

struct Installed : InstalledProgram {
    ProcessResult run(std::vector<std::string> arguments = {}) const {
        arguments.insert(arguments.begin(), "--headless");
        return InstalledProgram::run(std::move(arguments));
    }
    bool has(const char* name) const { return fs::exists(folder.path / name); }
};

void expect_lines(const ProcessResult& result, std::initializer_list<const char*> lines) {
    for (const char* line : lines)
        EXPECT_NE(result.output.find(std::string("psxtovel: ") + line), std::string::npos) << line << " isn't in\n"
                                                                                           << result.output;
}

TEST(ProgramConfig, TheTitlesSettingsAreApplied) {
    const Installed program;
    program.describe("[runtime]\ndisc_speed = '2x'\nmemcard_dir = 'cards'\nfast_boot = true\n"
                     "warm_cd_routes = [{arm_lba = 7, lbas = [8, 9]}]\n"
                     "[video]\naspect_ratio = '16:9'\nframe_interpolation = true\n"
                     "[controller]\ndirect_shortcut = 'rewind'\ndirect_shortcut_button = 'nose'\n");
    const ProcessResult result = program.run();
    EXPECT_EQ(result.exit_code, 0);
    expect_lines(result, {"loaded game config ", "disc speed divisor=2 (applied post-BIOS, instant budget ",
                          "warm CD route armed at LBA 7 (2 entries, 32 sectors/frame)",
                          "bios_backend=LLE (toveliled BIOS)  bios_boot=HLE (shell skipped)  image=OPENBIOS",
                          "widescreen is mod-owned on PSX; clamping display aspect 16:9 -> 4:3",
                          "Frame interpolation is mod-owned for this title; ignoring the legacy Settings value",
                          "[controller] direct_shortcut 'rewind' / button 'nose' not recognised; ignored"});
    EXPECT_TRUE(program.has("cards/card1.mcd"));
    EXPECT_FALSE(program.has("card1.mcd"));
}

TEST(ProgramConfig, ThePlayersSettingsOverrideTheTitles) {
    const Installed program;
    program.describe("[runtime]\nmemcard_dir = 'cards'\n");
    program.folder.write("settings.toml", "[video]\nfov_scale = 9\nrenderer = 'vulkan'\nturbo_loads = true\n"
                                          "[memcard]\ndir = 'mine'\nenable2 = false\n[disc]\npath = 'game.iso'\n");
    program.folder.write(".psxtovel.env", "PSX_VSYNC=0\nPSX_VSINC=0\nexport PSX_LANG=de\n");
    const ProcessResult result = program.run();
    EXPECT_EQ(result.exit_code, 0);
    expect_lines(result, {"settings.toml [video] fov_scale 9 ignored (must be > 0 and <= 8)",
                          "settings requested Vulkan, but this game does not offer Vulkan in the launcher; using OpenGL.",
                          "settings.toml [video] turbo_loads = true is DEPRECATED and ignored; ",
                          "unknown variable PSX_VSINC; is it misspelled?", ".psxtovel.env: line 3 should be NAME=value"});
    EXPECT_EQ(result.output.find("unknown variable PSX_VSYNC;"), std::string::npos);
    EXPECT_TRUE(program.has("mine/card1.mcd"));
    EXPECT_FALSE(program.has("mine/card2.mcd") || program.has("cards"));
    program.run({"--memcard-dir", "named"});
    EXPECT_TRUE(program.has("named/card1.mcd"));
}

TEST(ProgramConfig, TheTitlesPatchesReplaceInstructions) {
    const Installed program;
    // The patch replaces the guest's first instruction with jr ra, so the guest ends before it prints its text.
    const auto run_with = [&](const std::string& expected) {
        program.describe("patch = [{id = 'ends', address = '80010000', expected = '" + expected +
                         "', replacement = '3E00008'}]");
        return program.run().output;
    };
    char first[9];
    snprintf(first, sizeof first, "%08X", load_le32(&read_all(program.folder.path / "HELLO.EXE")[0x800]));
    const std::string wrong = run_with("5"), right = run_with(first);
    EXPECT_NE(wrong.find("hello, world"), std::string::npos);
    EXPECT_NE(wrong.find(std::string("game.toml expects 00000005 at 0x80010000, but the game's program has ") + first),
              std::string::npos);
    EXPECT_EQ(right.find("hello, world"), std::string::npos);
    EXPECT_EQ(right.find("game.toml expects"), std::string::npos);
}

TEST(ProgramConfig, BrokenSettingsAreSetAside) {
    const Installed program;
    program.folder.write("settings.toml.bad", "older");
    program.folder.write("settings.toml", "[memcard]\ndir = 'mine");
    const ProcessResult result = program.run();
    EXPECT_EQ(result.exit_code, 0);
    EXPECT_NE(result.output.find("Settings file ignored: settings.toml has a TOML syntax error, so ALL settings"),
              std::string::npos);
    EXPECT_NE(result.output.find("2 | dir = 'mine"), std::string::npos) << "where: " << result.output;
    EXPECT_FALSE(program.has("settings.toml") || program.has("mine"));
    EXPECT_EQ(read_all(program.folder.path / "settings.toml.bad2"), "[memcard]\ndir = 'mine");
    EXPECT_EQ(read_all(program.folder.path / "settings.toml.bad"), "older") << "it may hold more";
}

TEST(ProgramConfig, AnInvalidGameTomlEndsTheProgram) {
    const Installed program;
    program.describe("[audio]\nbuffer_ms = 5\n");
    const std::string path = (program.folder.path / "game.toml").string();
    for (const std::vector<std::string>& arguments : {std::vector<std::string>(), {"--game", "game.toml"}}) {
        const ProcessResult result = program.run(arguments);
        EXPECT_EQ(result.exit_code, 1);
        EXPECT_NE(result.output.find("game.toml: [audio] buffer_ms out of range (30..500): 5 (line 8)\n"), std::string::npos)
            << result.output;
    }
    const ProcessResult result = program.run({"--game", "none.toml"});
    EXPECT_EQ(result.exit_code, 1);
    expect_lines(result, {"failed to load --game none.toml: game config not found: "});
}

// Players share descriptions, and downloads are all in one folder, so only the program's own description may run commands.
TEST(ProgramConfig, GameTomlFromElsewhereCantRunCommands) {
    const Installed program;
    const fs::path top = program.folder.path, own = top / "program";
    constexpr char TOLD[] = "so its compile command isn't used: touch ran";
    program.describe("[runtime]\noverlay_cache = true\noverlay_autocompile_cmd = 'touch ran'\n");
    EXPECT_EQ(program.run().output.find(TOLD), std::string::npos) << "it came with the program";
    fs::create_directory(own);
    for (const char* name : {"psxtovel", "bios"}) fs::rename(top / name, own / name);
    const auto run = [&](std::vector<std::string> arguments) {
        ProcessStart start;
        start.arguments = {own / "psxtovel", "--headless", "--disc", top / "game.iso"};
        start.arguments.insert(start.arguments.end(), arguments.begin(), arguments.end());
        return process_run(start, 600000);
    };
    const ProcessResult named = run({"--game", top / "game.toml"});
    EXPECT_EQ(named.exit_code, 0);
    EXPECT_NE(named.output.find(TOLD), std::string::npos) << named.output;
    for (const char* name : {"game.toml", "regional-launch.toml"}) program.folder.write(name, "[[");
    const ProcessResult other = run({});
    EXPECT_EQ(other.exit_code, 0) << other.output;
}

TEST(ProgramConfig, FallsBackToSoftwareIfTheWindowCantOpen) {
    const Installed program;
    program.describe("[video]\nrenderer = 'opengl'\n");
    const ProcessResult result = program.InstalledProgram::run(
        {"--no-launcher"}, {"SDL_VIDEODRIVER=dummy", "SDL_AUDIODRIVER=dummy"}); // the dummy driver has no OpenGL
    EXPECT_EQ(result.exit_code, 0);
    expect_lines(result,
                 {"renderer backend requested: opengl\n", "can't open a window for this renderer; falling back to software\n"});
}

TEST(ProgramConfig, UndeclaredPluginsAreReported) {
    const Installed program;
    const ProcessResult result = program.run({"--audit-mod-plugins", program.folder.path.string()});
    EXPECT_EQ(result.exit_code, 1);
    EXPECT_NE(result.output.find("\n  UNDECLARED (can never run): psx.rewind\n"), std::string::npos);
    EXPECT_NE(result.output.find("\nmod plugin audit: FAIL\n"), std::string::npos) << result.output;
    EXPECT_FALSE(program.has("savestates"));
}

} // namespace
