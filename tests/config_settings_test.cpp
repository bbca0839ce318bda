// Tests settings.toml. Many forms are accepted when the file is read, but it is always written in the same form.
#include "config/user_settings.h"
#include "tests/disc_rig.h"

#include <cmath>
#include <gtest/gtest.h>

namespace fs = std::filesystem;
using namespace PSXTovelV4;

namespace {

const std::string HEAD = "# psxtovel user settings - written by the launcher. Safe to hand-edit.\n"
                         "# Overrides the bundled game.toml; the command line overrides this file.\n\n[video]\n";

struct Settings : testing::Test {
    TempFolder folder;
    fs::path file = folder.path / "settings.toml";
    UserSettings read(const std::string& text) { return load_user_settings(folder.write("settings.toml", text)); }
    std::string written(const UserSettings& settings) {
        EXPECT_TRUE(save_user_settings(file, settings));
        return read_all(file);
    }
    // Reads one line of a table. Returns the line that is written back for it.
    std::string again(const std::string& table, const std::string& line) {
        std::string text = written(read('[' + table + "]\n" + line + '\n'));
        text.erase(0, HEAD.size());
        return text.substr(0, text.rfind('\n') + 1);
    }
};

TEST_F(Settings, DefaultsArentWritten) {
    EXPECT_FALSE(load_user_settings("").syntax_error);
    EXPECT_FALSE(load_user_settings(folder.path / "none.toml").syntax_error);
    EXPECT_EQ(written({}), HEAD);
}

TEST_F(Settings, ABrokenFileIsIgnored) {
    for (const char* text : {"[video]\nrenderer = 'vulkan'\na = 'x", "a = '\xFF'", "[[["}) {
        const UserSettings settings = read(text);
        EXPECT_TRUE(settings.syntax_error) << text;
        EXPECT_FALSE(settings.renderer.is_chosen);
    }
    // A file that can't be read isn't reported as a syntax error, because it may still be valid.
    const UserSettings settings = load_user_settings(folder.path);
    EXPECT_FALSE(settings.syntax_error);
    EXPECT_TRUE(settings.is_locked());
}

TEST_F(Settings, ChangesAreSavedOrTheFailureIsReported) {
    const auto choose = [](UserSettings& settings) { settings.volume.choose(40); };
    folder.write("settings.toml", "[launcher]\nskip_launcher = true\n");
    EXPECT_EQ(change_user_settings({file, {}}, choose), "");
    EXPECT_NE(read_all(file).find("[audio]\nvolume = 40\n\n[launcher]\nskip_launcher = true\n"), std::string::npos);
    folder.write("settings.toml", "[[[");
    EXPECT_NE(change_user_settings({file, {}}, choose), "");
    EXPECT_EQ(change_user_settings({file, {}}, [](UserSettings&) {}), "");
    EXPECT_EQ(read_all(file), "[[[");
    EXPECT_NE(change_user_settings({"/proc/nowhere/settings.toml", {}}, choose), "");
}

struct Line {
    // `again` is the line that is written back, or "" if the line is dropped.
    const char *table, *line, *again;
};

TEST_F(Settings, ValuesAreCheckedAndNormalized) {
    const Line lines[] = {
        {"video", "renderer = 'Vulkan'", ""},
        {"video", "renderer = 'vulkan'", "renderer          = \"vulkan\"\n"},
        {"video", "window_width = 639", ""},
        {"video", "window_width = 7680", "window_width      = 7680\n"},
        {"video", "internal_resolution = 720", "internal_resolution = \"720p\"\n"},
        {"video", "fov_scale = 1", "fov_scale         = 1\n"},
        {"video", "fov_scale = 1.50", "fov_scale         = 1.5\n"},
        {"video", "turbo_loads = true", ""},
        {"video", "fullscreen = 5", "fullscreen        = 0\n"},
        {"video", "fullscreen = true", "fullscreen        = 1\n"},
        {"video", "vsync = 'VRR'", ""},
        {"video", "vsync = 'off'", "vsync             = \"immediate\"\n"},
        {"video", "frame_interpolation_fps = 60", ""},
        {"video", "frame_interpolation_fps = 144", "frame_interpolation_fps = 144\n"},
        {"video", "aspect_ratio = '16:9'", "aspect_ratio      = \"16:9\"\n"},
        {"video", "aspect_ratio = '1:9'", ""},
        {"hotkeys", "rewind_pad = 2098152", ""},
        {"hotkeys", "rewind_pad = 2098151", "\n[hotkeys]\nrewind_pad = 2098151\n"},
        {"hotkeys", "fast_forward_speed = 2.25", "\n[hotkeys]\nfast_forward_speed = 2.3\n"},
        {"hotkeys", "fast_forward_speed = 5.01", ""},
        {"hotkeys", "fast_forward_speed = nan", ""},
        {"hotkeys", "fast_forward_mode = 'toggle'", "\n[hotkeys]\nfast_forward_mode = \"toggle\"\n"},
        {"netplay", "player_name = ''", ""},
        {"disc", "selected = -3", "\n[disc]\nselected = 1\n"},
        {"controller", "p2_analog = false", "\n[controller]\np2_mode   = \"digital\"\n"},
        {"controller", "p2_analog = false\np2_mode = 'analog'", "\n[controller]\np2_mode   = \"analog\"\n"},
        {"controller", "p3_mode = 'HYBRID'", "\n[controller]\np3_mode   = \"analog\"\n"},
        {"controller", "p1_deadzone = 100", "\n[controller]\np1_deadzone = 100\n"}, // other players' deadzones aren't written
        {"kadenzo_timing", "mode = 'Easy'\nextra_early = 61", "\n[kadenzo_timing]\nmode = \"easy\"\n"},
        {"kadenzo_timing", "mode = 'hard'", ""},
    };
    for (const Line& line : lines) EXPECT_EQ(again(line.table, line.line), line.again) << line.line;
}

TEST_F(Settings, ABrokenTableDoesntAffectOthers) {
    const UserSettings settings = read("video = 3\n[launcher]\nskip_launcher = true\n");
    EXPECT_TRUE(settings.skip_launcher.is_chosen && settings.skip_launcher);
}

TEST_F(Settings, UnknownKeysAndValuesAreReported) {
    std::vector<std::string> remarks;
    load_user_settings(folder.write("settings.toml", "bios_path = 'a'\naudio = 1\n[video]\nrenderer = 1\nrendrer = 'vulkan'\n"
                                                     "internal_resolution = 720\nfullscreen = 5\nturbo_loads = true\n"
                                                     "[controller]\np1_mode = 'dualshok'\np2_device = 'auto'\n"),
                       {}, &remarks);
    EXPECT_EQ(remarks,
              (std::vector<std::string>{
                  "audio should be a table (line 2)", "controller.p1_mode should be \"analog\" or \"digital\" (line 10)",
                  "unknown key bios_path; is it misspelled? (line 1)", "unknown key video.rendrer; is it misspelled? (line 5)",
                  "video.fullscreen should be a number from 0 to 2 (line 7)",
                  "video.renderer should be \"software\" or \"opengl\" or \"vulkan\" (line 4)"}));
}

TEST_F(Settings, TheSharedDeadzoneIsTheDefault) {
    const UserSettings settings = read("[controller]\ndeadzone = 5000\np1_deadzone = 100\n");
    EXPECT_EQ(settings.deadzone[0], 100);
    EXPECT_TRUE(settings.deadzone[4].is_chosen && settings.deadzone[4] == 5000);
}

TEST_F(Settings, WrittenFilesCanBeReadAgain) {
    UserSettings settings;
    settings.player_name.choose("a \"b\\\n\x7F é");
    settings.fast_forward_speed.choose(NAN);
    settings.vsync.choose(-3);
    settings.renderer.choose(7);
    settings.bios_path.choose(folder.path / "bios/open\\bios.bin");
    settings.disc_path.choose("/elsewhere/\xFF.cue"); // not UTF-8
    settings.memcard_dir.choose(folder.path);
    const std::string text = written(settings);
    EXPECT_NE(text.find("\nrenderer          = \"software\"\nvsync             = \"adaptive\"\n"), std::string::npos);
    EXPECT_NE(text.find("fast_forward_speed = 4\n"), std::string::npos);
    EXPECT_NE(text.find("dir     = \".\"\n"), std::string::npos);
    const UserSettings back = load_user_settings(file);
    EXPECT_EQ(back.player_name, settings.player_name);
    EXPECT_EQ(back.bios_path.value, "bios/open\\bios.bin");
    EXPECT_FALSE(back.disc_path.is_chosen);
    EXPECT_FALSE(save_user_settings("/proc/nowhere/settings.toml", settings));
}

} // namespace
