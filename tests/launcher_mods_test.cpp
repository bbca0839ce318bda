// Tests the launcher's mod pages with the real mod runtime, in the way that a player uses them. A script clicks, and a fake
// version of the desktop's file dialog chooses files.
#include "launcher/mods/mods_local.h"
#include "platform/environment.h"
#include "runtime/mods/launcher_provider.h"
#include "runtime/mods/mod_runtime.h"
#include "tests/display_rig.h"
#include "tests/launcher_rig.h"
#include "tests/mod_rig.h"

#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {

TEST(ModOptions, NumbersKeepToTheirSteps) {
    const struct {
        i64 min, max, step, typed, kept;
    } cases[] = {{0, 100, 10, 57, 50},
                 {0, 100, 10, 250, 100},
                 {0, 100, 10, -5, 0},
                 {3, 100, 4, 10, 7},
                 {0, 100, 0, 57, 57},
                 {5, 1, 1, 9, 5},
                 {INT64_MIN, INT64_MAX, 1, INT64_MAX, INT64_MAX},
                 {INT64_MIN, INT64_MAX, INT64_MAX, 5, -1}};
    for (const auto& c : cases) {
        TovelLauncherCModOption option = {};
        option.min = c.min, option.max = c.max, option.step = c.step;
        EXPECT_EQ(mod_integer_on_grid(c.typed, option), c.kept) << c.typed;
    }
}

struct ModPages : testing::Test, ModsFolder {
    const TovelLauncherCModProvider& mods = *mod_runtime_launcher_provider();
    TovelLauncherCGameInfo info = {};
    TovelLauncherCSettings settings = {};
    std::string config = folder.path / "config.ini", binds = folder.path / "keybinds.ini";

    void SetUp() override {
        const fs::path archive = folder.write(
            "glow.psxmod",
            zip({{"manifest.toml", manifest_head("glow", "1.0.0", "author = \"Ann\"\n") + feature("f", true) + feature("g") +
                                       integer_option("f", "speed", 0, 100, 20) + "step = 10\n" +
                                       "[[resource]]\nfeature = \"g\"\nid = \"song\"\nlabel = \"Song\"\nrequired = true\n"}}));
        const fs::path song = folder.write("song.bin", "la la");
        const fs::path dialog =
            folder.write("zenity", "#!/bin/sh\ncase \"$*\" in\n*\"Install Mod Package\"*) echo '" + archive.string() +
                                       "';;\n*Song*) echo '" + song.string() + "';;\nesac\n");
        fs::permissions(dialog, fs::perms::owner_all);
        setenv("PATH", (folder.path.string() + ":" + env_text("PATH")).c_str(), 1);
        ASSERT_TRUE(mod_runtime_initialize(folder.path / "mods", "GAME", 0, {}, &error)) << error;
        folder.write("game.cue", "x");
        info.title = "Our Game";
        info.system_name = "PLAYSTATION";
        info.system_id = "psx";
        info.config_ini_path = config.c_str();
        info.binds_path = binds.c_str();
        info.disc_verify = [](const char*, TovelLauncherCDiscVerify* out) {
            out->identified = out->fingerprint_ok = 1;
            out->verdict = DISC_VERDICT_VERIFIED;
            return 1;
        };
        info.mod_provider = &mods;
    }
    void play(const std::string& script) {
        play_launcher("view:mods; wait:4; " + script + "; quit", info, settings, (folder.path / "game.cue").c_str());
    }
    // Returns the ids of all enabled features.
    std::string enabled() const {
        std::string ids;
        TovelLauncherCModFeature feature;
        for (int i = 0; mods.feature_get(nullptr, i, &feature); i++) ids += feature.enabled ? feature.id : "";
        return ids;
    }
};

TEST_F(ModPages, InstallEnableAndRemove) {
    play("press:Install .psxmod; wait:1; idle; wait:6");
    EXPECT_EQ(mods.package_count(nullptr), 1);
    EXPECT_EQ(enabled(), "f");

    play("tick:The g; wait:1; idle; wait:6");
    EXPECT_EQ(enabled(), "fg");
    TovelLauncherCModResource song;
    ASSERT_TRUE(mods.feature_resource_get(nullptr, "glow", "g", 0, &song));
    // The player had to choose this file when the feature was enabled.
    EXPECT_EQ(std::string(song.path), folder.path / "song.bin");

    play("press:Disable all; wait:4");
    EXPECT_EQ(enabled(), "");

    play("press:Installed packages; wait:4; press:Remove; wait:5; press:Remove; wait:5");
    EXPECT_EQ(mods.package_count(nullptr), 0);
}

TEST_F(ModPages, ScrollToTheFocus) {
    play("press:Install .psxmod; wait:1; idle; wait:6");
    const std::string down = "gamepad:12; ";
    play(down + down + down + down + down + "press:Select file; wait:1; idle; wait:6"); // the second feature's button
    TovelLauncherCModResource song;
    ASSERT_TRUE(mods.feature_resource_get(nullptr, "glow", "g", 0, &song));
    EXPECT_EQ(std::string(song.path), folder.path / "song.bin");
}

TEST_F(ModPages, AcceptTypedNumbers) {
    play("press:Install .psxmod; wait:1; idle; wait:6; press:20; wait:3; text:87; wait:3; press:Label speed; wait:5");
    TovelLauncherCModOption speed;
    ASSERT_TRUE(mods.feature_option_get(nullptr, "glow", "f", 0, &speed));
    EXPECT_STREQ(speed.value, "80");
}

} // namespace

int main(int argc, char** argv) {
    need_display(argc, argv);
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}
