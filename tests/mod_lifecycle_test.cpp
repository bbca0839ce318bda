// Tests the whole life of a mod. An archive is installed and its features are chosen, and the built-in title runs with the mod.
// After the mod was removed, everything must be as before.
#include "common/text.h"
#include "launcher/mod_provider.h"
#include "platform/process.h"
#include "runtime/media/boot_program.h"
#include "runtime/mods/launcher_provider.h"
#include "runtime/mods/mod_runtime.h"
#include "tests/mod_rig.h"

#include <gtest/gtest.h>
#include <stb/stb_image.h>

namespace {

struct Color {
    int r, g, b;
};

struct TitleScreen {
    std::string output;
    Color letter, sky, star;
};

// Runs the title with these mods, skips the film, and returns what the title screen shows.
TitleScreen look(const std::filesystem::path& mods) {
    enum { RUN_TIMEOUT_MS = 600000 };
    const std::string picture = mods / "picture.png";
    ProcessStart start;
    start.arguments = {"bin/run_exe", "--disc", "title/title.cue", "--mods", mods, "--pad", "180: start; 186:",
                       "--seconds",   "11",     "--vram",          picture};
    TitleScreen screen = {process_run(start, RUN_TIMEOUT_MS).output, {}, {}, {}};
    int w = 0, h = 0, channels;
    stbi_uc* pixels = stbi_load(picture.c_str(), &w, &h, &channels, 3);
    const auto at = [&](int x, int y) {
        const stbi_uc* pixel = pixels + 3 * (y * w + x);
        return Color{pixel[0], pixel[1], pixel[2]};
    };
    if (pixels) screen.letter = at(50, 38), screen.sky = at(20, 5), screen.star = at(273, 29);
    stbi_image_free(pixels);
    return screen;
}

TEST(ModLifecycle, OutdatedModsAreNamedBeforeTheGameStarts) {
    using namespace PSXTovelV4;
    const TempFolder folder;
    const auto add = [&](const std::string& id, const std::string& name, const std::string& address) {
        folder.write("installed/" + id + "/1.0.0/manifest.toml",
                     "format_version = 11\nid = \"" + id + "\"\nversion = \"1.0.0\"\nname = \"" + name +
                         "\"\n[[target]]\ngame_id = \"*\"\n[[feature]]\nid = \"f\"\nname = \"" + name +
                         "\"\ndefault_enabled = true\n[[patch]]\nfeature = \"f\"\ntarget = \"main_exe\"\naddress = " + address +
                         "\nexpected = \"0123456789abcdef\"\nreplace = \"0000000000000000\"\n");
    };
    add("yours.old", "Old river", "0x80010000");
    add("yours.late", "Late river", "0x801f0000"); // the game has nothing at this address yet
    std::string error;
    ASSERT_TRUE(mod_runtime_initialize(folder.path, "SLZZ-09017", 0, {}, &error)) << error;
    const TovelLauncherCModProvider* mods = mod_runtime_launcher_provider();
    EXPECT_FALSE(mods->commit(nullptr, "title/title.cue"));
    EXPECT_STREQ(mods->error(nullptr), "Old river: made for another revision of the game (0x80010000 differs)");
    ASSERT_TRUE(mods->feature_enable(nullptr, "yours.old", "f", 0)) << mods->error(nullptr);
    EXPECT_TRUE(mods->commit(nullptr, "title/title.cue")) << mods->error(nullptr);

    const std::string on_disc = sha256_text(read_boot_program(find_boot_program("title/title.cue")));
    for (const std::string& program : {on_disc, std::string(64, '0')}) {
        folder.write("installed/yours.exact/1.0.0/manifest.toml", "format_version = 11\nid = \"yours.exact\"\n"
                                                                  "version = \"1.0.0\"\nname = \"Exact\"\n"
                                                                  "[[feature]]\nid = \"f\"\nname = \"F\"\n"
                                                                  "default_enabled = true\n[[target]]\ngame_id = \"*\"\n"
                                                                  "exe_sha256 = \"" +
                                                                      program + "\"\n");
        ASSERT_TRUE(mod_runtime_initialize(folder.path, "SLZZ-09017", 0, {}, &error)) << error;
        ASSERT_TRUE(mods->feature_enable(nullptr, "yours.old", "f", 0)) << mods->error(nullptr);
        EXPECT_EQ(mods->commit(nullptr, "title/title.cue"), program == on_disc) << mods->error(nullptr);
    }
}

// The mod requests enhanced sound from the program, and one of the start-up steps grants the request.
TEST(ModLifecycle, EnhancedSoundSoundsDifferent) {
    const TempFolder folder;
    const auto listen = [&] {
        const std::string wav = folder.path / "sound.wav";
        ProcessStart start;
        start.arguments = {"bin/run_exe", "--disc", "title/title.cue", "--mods", folder.path, "--pad", "180: start; 186:",
                           "--seconds",   "8",      "--wav",           wav};
        const ProcessResult result = process_run(start, 600000);
        EXPECT_EQ(result.exit_code, 124) << result.output;
        return read_all(wav);
    };
    const std::string usual = listen();
    folder.write("installed/yours.sound/1.0.0/manifest.toml", R"(format_version = 11
id = "yours.sound"
version = "1.0.0"
name = "Sound"
[[target]]
game_id = "*"
[[feature]]
id = "f"
name = "Sound"
default_enabled = true
[[plugin]]
feature = "f"
id = "psx.enhanced-audio"
netplay = "host_only"
)");
    const std::string enhanced = listen();
    EXPECT_EQ(enhanced.size(), usual.size());
    EXPECT_FALSE(enhanced == usual);
}

TEST(ModLifecycle, InstallsRunsAndUninstalls) {
    using namespace PSXTovelV4;
    const TempFolder folder;
    const TovelLauncherCModProvider* mods = mod_runtime_launcher_provider();
    std::string error;
    ASSERT_TRUE(mod_runtime_initialize(folder.path, "SLZZ-09017", 0, {}, &error)) << error;

    ASSERT_TRUE(mods->install(nullptr, "mods/foxfire.psxmod")) << mods->error(nullptr);
    ASSERT_EQ(mods->feature_count(nullptr), 4);
    ASSERT_TRUE(mods->feature_set_option(nullptr, "ember-eddy.foxfire", "aurora", "stars", "255")) << mods->error(nullptr);
    ASSERT_TRUE(mods->commit(nullptr, "title/title.cue")) << mods->error(nullptr);
    const TitleScreen modded = look(folder.path);
    EXPECT_NE(modded.output.find("applied mod plan " + mod_runtime_fingerprint()), std::string::npos) << modded.output;
    EXPECT_GT(modded.letter.b, modded.letter.r) << "letters of blue fire";
    EXPECT_GT(modded.sky.g, modded.sky.r) << "a green sky";

    for (const char* feature : {"flame", "aurora"})
        ASSERT_TRUE(mods->feature_enable(nullptr, "ember-eddy.foxfire", feature, 0)) << mods->error(nullptr);
    ASSERT_TRUE(mods->remove(nullptr, "ember-eddy.foxfire", "1.0.0")) << mods->error(nullptr);
    ASSERT_TRUE(mods->commit(nullptr, "title/title.cue")) << mods->error(nullptr);
    EXPECT_FALSE(std::filesystem::exists(folder.path / "installed/ember-eddy.foxfire/1.0.0"));
    const TitleScreen stock = look(folder.path);
    EXPECT_EQ(stock.output.find("mod plan"), std::string::npos) << stock.output;
    EXPECT_GT(stock.letter.r, stock.letter.b);
    EXPECT_GT(stock.sky.r, stock.sky.g);
    EXPECT_LT(stock.star.g, 150);
}

// Readers of the manual will pack, install and play this mod.
TEST(ModLifecycle, TheManualsExampleBrightensTheStars) {
    using namespace PSXTovelV4;
    const TempFolder folder;
    const TovelLauncherCModProvider* mods = mod_runtime_launcher_provider();
    std::string error;
    ASSERT_TRUE(mod_runtime_initialize(folder.path, "SLZZ-09017", 0, {}, &error)) << error;
    const std::string archive = folder.write("night-river.psxmod", zip({{"manifest.toml", manuals_example()}}));
    ASSERT_TRUE(mods->install(nullptr, archive.c_str())) << mods->error(nullptr);
    ASSERT_TRUE(mods->commit(nullptr, "title/title.cue")) << mods->error(nullptr);
    const TitleScreen screen = look(folder.path);
    EXPECT_GT(screen.star.g, 200) << screen.output;
}

} // namespace
