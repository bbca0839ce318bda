// Tests how start-up interprets the command line and the environment.
#include "runtime/host/game_mode.h"
#include "runtime/host/start_args.h"
#include "tests/disc_rig.h"

#include <gtest/gtest.h>

namespace {

StartArgs read(std::vector<const char*> arguments) {
    arguments.insert(arguments.begin(), "psxtovel");
    return read_start_args(int(arguments.size()), arguments.data());
}

// Returns the settings that differ from those of a start without arguments.
std::string summary(const StartArgs& a) {
    const StartArgs plain;
    std::string text;
    const auto add = [&](const char* name, const std::string& value, const std::string& usual) {
        if (value != usual) text.append(text.empty() ? "" : " ").append(name).append("=").append(value);
    };
    const auto add_number = [&](const char* name, i64 value, i64 usual) {
        add(name, std::to_string(value), std::to_string(usual));
    };
    add("bios", a.bios, plain.bios);
    add_number("chosen", a.bios_chosen, false);
    add("game", a.game, "");
    add("disc", a.disc, "");
    add("cards", a.memcard_dir, "");
    add("title", a.window_title, "");
    add_number("renderer", a.renderer, -1);
    add_number("game_mode", a.game_mode, -1);
    add_number("headless", a.headless + a.headless_opengl, 0);
    add_number("hidden", a.hidden_window, false);
    add_number("check", a.launcher_disc_check, false);
    add_number("launcher", a.force_launcher - a.no_launcher, 0);
    add_number("net", a.netplay.enabled, false);
    add_number("slot", a.netplay.slot, 0);
    add_number("player", a.netplay.input_player, -1);
    add_number("delay", a.netplay.delay, 2);
    add_number("session", a.netplay.session_id, 1);
    add("bind", a.netplay.bind, plain.netplay.bind);
    add("peer", a.netplay.peer, "");
    return text;
}

TEST(StartArgs, AreReadAsDocumented) {
    const TempFolder folder;
    folder.write("my old disc.cue", "");
    folder.write("my", "");
    const std::string my = (folder.path / "my").string(), disc = my + " old disc.cue", long_text(100, 'x');
    const struct {
        std::vector<const char*> arguments;
        std::string summary;
    } cases[] = {
        {{}, ""},
        {{"--bios", "a.bin"}, "bios=a.bin chosen=1"},
        {{"a.bin", "b.bin"}, "bios=a.bin chosen=1"}, // with a message about the second file
        {{"--bios", "a.bin", "b.bin", "--headless"}, "bios=a.bin chosen=1 headless=1 launcher=-1"},
        {{"--disc", my.c_str(), "old", "disc.cue", "--game", "g.toml"}, "game=g.toml disc=" + disc},
        {{"--disc", my.c_str(), "new"}, "bios=new chosen=1 disc=" + my},
        {{"--disc", "not", "there"}, "bios=there chosen=1 disc=not"},
        {{"--disc"}, ""},
        {{"misspelled.CHD"}, "disc=misspelled.CHD"},
        {{disc.c_str(), "b.bin"}, "bios=b.bin chosen=1 disc=" + disc}, // the first file is too small to be a BIOS
        {{"--memcard-dir", "cards", "--window-title", "A title"}, "cards=cards title=A title"},
        {{"--renderer", "opengl", "--renderer", "Vulkan"}, "renderer=1"},
        {{"--renderer", "vulkan", "--debug-port", "4370", "--no-such-thing"}, "renderer=2"},
        {{"--game-mode", "--no-game-mode"}, "game_mode=0"},
        {{"--headless-opengl"}, "headless=2 launcher=-1"},
        {{"--hidden-window"}, "hidden=1 launcher=-1"},
        {{"--netplay-query", "x", "--launcher-disc-check"}, "check=1 launcher=1"},
        {{"--netplay"}, "net=1"},
        {{"--net-slot", "1", "--net-input-player", "no number"}, "net=1 slot=1 player=0"},
        {{"--net-delay", "3", "--net-session-id", "4000000000"}, "net=1 delay=3 session=4000000000"},
        {{"--net-bind", long_text.c_str(), "--net-peer", "p:1"}, "net=1 bind=" + long_text.substr(0, 63) + " peer=p:1"},
    };
    for (const auto& c : cases) EXPECT_EQ(summary(read(c.arguments)), c.summary);
}

TEST(StartArgs, ComeFromTheEnvironmentToo) {
    const struct {
        const char *name, *value, *summary;
    } cases[] = {{"PSX_HEADLESS", "1", "headless=1 launcher=-1"},
                 {"PSX_HEADLESS", "0", ""},
                 {"PSX_HEADLESS", "", ""},
                 {"PSX_HIDDEN_WINDOW", "yes", "hidden=1"},
                 {"PSX_NETPLAY", "1", "net=1"},
                 {"PSX_NETPLAY", "0", ""},
                 {"PSX_NET_DELAY", "5", "delay=5"},
                 {"PSX_NET_PEER", "", ""}};
    for (const auto& c : cases) {
        setenv(c.name, c.value, 1);
        EXPECT_EQ(summary(read({})), c.summary) << c.name << '=' << c.value;
        unsetenv(c.name);
    }
    setenv("PSX_NET_SLOT", "3", 1);
    EXPECT_EQ(summary(read({"--net-slot", "1"})), "net=1 slot=1") << "the command line has the last word";
    unsetenv("PSX_NET_SLOT");
}

TEST(GameMode, FollowsTheMostSpecificSource) {
    const struct {
        GameModeInputs inputs;
        int on;
        const char* reason;
    } cases[] = {
        {{"1", "gamescope", "wayland-1", "1", 0}, 0, "--no-game-mode"},
        {{"0", nullptr, nullptr, nullptr, 1}, 1, "--game-mode"},
        {{"0", "gamescope", nullptr, nullptr, -1}, 0, "PSX_GAME_MODE"},
        {{"00", nullptr, nullptr, nullptr, -1}, 1, "PSX_GAME_MODE"},
        {{"", "KDE:gamescope", nullptr, nullptr, -1}, 1, "gamescope session"},
        {{nullptr, "KDE", "wayland-1", nullptr, -1}, 1, "gamescope session"},
        {{nullptr, "KDE", "", "1", -1}, 1, "Steam gamepad session"},
        {{nullptr, nullptr, nullptr, "10", -1}, 0, "desktop"},
    };
    for (const auto& c : cases) {
        const char* reason = nullptr;
        EXPECT_EQ(psx_game_mode_detect(&c.inputs, &reason), c.on) << c.reason;
        EXPECT_STREQ(reason, c.reason);
    }
}

} // namespace
