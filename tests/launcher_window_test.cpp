// The launcher's window as a player sees it: a script clicks and types, and what is on the screen is looked at.
#include "launcher/launcher.h"
#include "launcher/shell/shell_local.h"
#include "launcher/text.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "tests/display_rig.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <stb/stb_image.h>

namespace fs = std::filesystem;

namespace {

const fs::path FOLDER = fs::temp_directory_path() / "launcher_window_test";

int verify_disc(const char* path, TovelLauncherCDiscVerify* out) {
    copy_text(out->serial, "SLZZ-09017");
    out->identified = out->fingerprint_ok = 1;
    out->verdict = DISC_VERDICT_VERIFIED;
    out->regional_handoff = strstr(path, "other region") != nullptr;
    return 1;
}

struct Window {
    TovelLauncherCGameInfo info = {};
    TovelLauncherCSettings settings = {};
    char path[1024] = "";

    Window() {
        fs::create_directories(FOLDER);
        fs::current_path(FOLDER);
        static const std::string s_config = FOLDER / "config.ini", s_binds = FOLDER / "keybinds.ini";
        info.title = "Our Game";
        info.system_name = "PLAYSTATION";
        info.system_id = "psx";
        info.media_noun = "Disc";
        info.config_ini_path = s_config.c_str();
        info.binds_path = s_binds.c_str();
        info.disc_verify = verify_disc;
        settings.netplay_launch.session = 5;
    }
    int play(const char* script, const char* disc = nullptr) {
        setenv("RAZ_SCRIPT", script, 1);
        return tovel_launcher_run_window("Launcher", &settings, &info, nullptr, disc, path, sizeof path);
    }
};

std::string disc(const char* name) {
    const std::string path = FOLDER / name;
    EXPECT_TRUE(write_file_atomic(path, "x", 1));
    return path;
}

TEST(LauncherWindow, PlaysTheDiscAndRemembersItsSize) {
    const std::string picture = FOLDER / "dashboard.png";
    Window window;
    const std::string game = disc("game.cue");
    // PLAY stands in the corner.
    EXPECT_EQ(
        window.play(("size:900x700; wait:3; shot:" + picture + "; click:780,655; wait:20; quit").c_str(),
                    game.c_str()),
        LAUNCHER_PLAY);
    EXPECT_EQ(window.path, game);

    int width, height;
    u8* pixels = stbi_load(picture.c_str(), &width, &height, nullptr, 3);
    ASSERT_TRUE(pixels);
    EXPECT_EQ(width, 900);
    EXPECT_EQ(height, 700);
    const u8* play = pixels + (655 * 900 + 700) * 3; // its accent is blue
    EXPECT_GT(play[2], play[0] + 60);
    stbi_image_free(pixels);

    std::string size;
    ASSERT_EQ(read_text_file(FOLDER / "launcher-window.ini", size, 1000), FileRead::ok);
    EXPECT_NE(size.find("logical_width=900\nlogical_height=700\n"), std::string::npos) << size;
}

TEST(LauncherWindow, EndsWithoutAGame) {
    Window window;
    EXPECT_EQ(window.play("wait:2; quit"), LAUNCHER_CLOSED);
    EXPECT_EQ(window.settings.netplay_launch.session, 0u);
    EXPECT_EQ(window.play("wait:50", disc("other region.cue").c_str()), LAUNCHER_REGIONAL_HANDOFF);
    EXPECT_STREQ(window.path, "");
}

TEST(LauncherWindow, RefusesAMatchThatItDoesNotKnow) {
    const std::string record = FOLDER / "match";
    setenv("TOVEL_NETPLAY_LAUNCH", record.c_str(), 1);
    Window window;
    EXPECT_EQ(window.play(""), LAUNCHER_CLOSED);
    EXPECT_STREQ(env_text("TOVEL_NETPLAY_LAUNCH"), "");
    std::string status;
    ASSERT_EQ(read_text_file(record + ".status", status, 1000), FileRead::ok);
    EXPECT_TRUE(status.starts_with("{\"ok\":false,\"why\":\"this build of the game cannot start a match"))
        << status;
}

TEST(LauncherWindow, FitsTheDisplay) {
    const struct {
        WindowSize wished, area, expected;
    } cases[] = {{{1100, 880}, {1920, 1080}, {1100, 880}},
                 {{1100, 880}, {1024, 700}, {820, 636}},
                 {{1100, 880}, {700, 500}, {545, 436}},
                 {{2000, 1000}, {1000, 1000}, {936, 600}}};
    for (const auto& c : cases) {
        const WindowSize size = fit_launcher_window(c.wished, c.area);
        EXPECT_TRUE(size == c.expected) << size.width << " x " << size.height;
    }
}

TEST(LauncherDialogs, KnowFilesByTheirLastExtension) {
    const char* const cue[] = {"*.cue"};
    const char* const odd[] = {".cue", "", nullptr};
    EXPECT_TRUE(file_fits_patterns("/discs.d/GAME.CUE", cue, 1));
    EXPECT_FALSE(file_fits_patterns("/discs.cue/game", cue, 1));
    EXPECT_FALSE(file_fits_patterns("game.cue.bak", cue, 1));
    EXPECT_FALSE(file_fits_patterns("game.cue", odd, 3));
    EXPECT_TRUE(file_fits_patterns("game", nullptr, 0));
}

} // namespace

int main(int argc, char** argv) {
    need_display(argc, argv);
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}
