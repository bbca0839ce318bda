// Tests the launcher's window in the way that a player sees it. A script clicks and types, and screenshots are checked.
#include "common/png.h"
#include "launcher/model/input.h"
#include "launcher/pages/front_end.h"
#include "launcher/pages/pick.h"
#include "launcher/shell/shell_local.h"
#include "launcher/text.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "tests/disc_rig.h"
#include "tests/display_rig.h"
#include "tests/launcher_rig.h"
#include "tests/virtual_gamepad.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <regex>
#include <stb/stb_image.h>

namespace fs = std::filesystem;

namespace {

const fs::path& folder() {
    static const TempFolder folder;
    return folder.path;
}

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
    std::string path;

    Window() {
        fs::current_path(folder());
        static const std::string s_config = folder() / "config.ini", s_binds = folder() / "keybinds.ini";
        info.title = "Our Game";
        info.system_name = "PLAYSTATION";
        info.system_id = "psx";
        info.media_noun = "Disc";
        info.config_ini_path = s_config.c_str();
        info.binds_path = s_binds.c_str();
        info.disc_verify = verify_disc;
        settings.netplay_launch.session = 5;
    }
    int play(const std::string& script, const char* disc = nullptr) {
        return play_launcher(script, info, settings, disc, &path);
    }
};

std::string disc(const char* name) {
    const std::string path = folder() / name;
    EXPECT_TRUE(write_file_atomic(path, "x", 1));
    return path;
}

TEST(LauncherWindow, StartsTheGameAndRemembersItsSize) {
    const std::string picture = folder() / "dashboard.png";
    Window window;
    const std::string game = disc("game.cue");
    EXPECT_EQ(window.play("size:900x700; wait:3; shot:" + picture + "; press:PLAY; wait:20; quit", game.c_str()),
              LAUNCHER_PLAY);
    EXPECT_EQ(window.path, game);

    int width, height;
    u8* pixels = stbi_load(picture.c_str(), &width, &height, nullptr, 3);
    ASSERT_TRUE(pixels);
    EXPECT_EQ(width, 900);
    EXPECT_EQ(height, 700);
    const u8* play = pixels + (655 * 900 + 700) * 3; // a pixel of the button PLAY in the lower right corner, which is blue
    EXPECT_GT(play[2], play[0] + 60);
    stbi_image_free(pixels);

    std::string size;
    ASSERT_EQ(read_text_file(folder() / "launcher-window.ini", size, 1000), FileRead::ok);
    EXPECT_NE(size.find("logical_width=900\nlogical_height=700\n"), std::string::npos) << size;
}

TEST(LauncherWindow, ConvertsTheChosenRawDump) {
    static const std::string s_converted = disc("game.cue");
    Window window;
    window.info.disc_verify = [](const char* path, TovelLauncherCDiscVerify* out) {
        verify_disc(path, out);
        out->is_raw_dump = path != s_converted;
        if (out->is_raw_dump) out->verdict = DISC_VERDICT_REJECTED;
        return 1;
    };
    window.info.prepare_disc = [](const char*, char* out, size_t size, char*, size_t) {
        copy_text(out, size, s_converted.c_str());
        return 1;
    };
    const char* script = "wait:5; press:Convert 2448-byte dump…; wait:3; idle; wait:5; press:PLAY; wait:20; quit";
    EXPECT_EQ(window.play(script, disc("dump.img").c_str()), LAUNCHER_PLAY);
    EXPECT_EQ(window.path, s_converted);
}

TEST(LauncherWindow, WorksWithoutAMouse) {
    Window window;
    for (const char* script :
         {"wait:5; gamepad:0; wait:20; quit",                                                 // presses the button A
          "wait:5; gamepad:13; gamepad:13; gamepad:11; gamepad:12; gamepad:0; wait:20; quit", // starts at the disc
          "wait:5; key:Return; wait:20; quit"})
        EXPECT_EQ(window.play(script, disc("game.cue").c_str()), LAUNCHER_PLAY) << script;
}

// The gamepad moves to the button on the left of PLAY.
TEST(LauncherWindow, ClosesWithAGamepad) {
    Window window;
    EXPECT_EQ(window.play("wait:5; gamepad:13; gamepad:0; wait:20; press:PLAY; wait:20", disc("game.cue").c_str()),
              LAUNCHER_CLOSED);
}

TEST(LauncherWindow, EnlargesTheCoverWithAGamepad) {
    const std::string covers = folder() / "artwork";
    fs::create_directories(covers + "/SLZZ-09017");
    const u8 pixel[3] = {};
    ASSERT_TRUE(png_write((covers + "/SLZZ-09017/front.png").c_str(), 1, 1, 3, pixel));
    Window window;
    window.info.regional_artwork = covers.c_str();
    // From PLAY to the disc's button, and from there up to the cover.
    window.play("wait:5; gamepad:13; gamepad:13; gamepad:11; gamepad:11; gamepad:0; wait:3; press:Close; quit",
                disc("game.cue").c_str());
}

TEST(LauncherWindow, BindsGamepadButtonsByPressingThem) {
    Window window;
    window.settings.source[0] = SOURCE_GAMEPAD;
    // Circle is four rows down and one to the right. It gets A, but not the stick's button, which is pressed next. Square is
    // below Circle and gets B. The next press of B leaves the page.
    const std::string down = "gamepad:12; ", right = "gamepad:14; ", a = "gamepad:0; ", b = "gamepad:1; ",
                      stick = "gamepad:7; ";
    const std::string script =
        "size:1280x720; view:controller; wait:3; " + down + down + down + down + right + a + a + stick + down + a + b + b + a;
    EXPECT_EQ(window.play(script + "wait:20; quit", disc("game.cue").c_str()), LAUNCHER_PLAY);
    std::string layout;
    ASSERT_EQ(read_text_file(folder() / "input.ini", layout, 10000), FileRead::ok);
    layout.erase(0, layout.find("[mapping."));
    EXPECT_TRUE(std::regex_search(layout, std::regex("\ncircle += a\n"))) << layout;
    EXPECT_TRUE(std::regex_search(layout, std::regex("\nsquare += b\n"))) << layout;
}

TEST(LauncherWindow, BindsGamepadsOfOtherConsoles) {
    const std::string bindings = folder() / "n64/input.cfg";
    fs::create_directory(folder() / "n64");
    Window window;
    window.info.system_name = "NINTENDO 64";
    window.info.binds_path = bindings.c_str();
    window.play("gamepad:4; view:controller; wait:5; press:None; wait:5; press:Script; wait:5; press:Auto Map All; wait:3; "
                "gamepad:1; gamepad:0; key:escape; wait:3; press:Save Profile; wait:3; press:Input Profile Saved!; quit");
    std::string layout;
    ASSERT_EQ(read_text_file(folder() / "n64/input.ini", layout, 10000), FileRead::ok);
    layout.erase(0, layout.find("[mapping."));
    EXPECT_TRUE(std::regex_search(layout, std::regex("\na += b\nb += a\n"))) << layout;
}

TEST(LauncherWindow, WaitingForAKeyCanBeCanceled) {
    Window window;
    for (const char* script : {"view:settings; wait:3; caphk:4; wait:3; gamepad:1; gamepad:1; gamepad:0; wait:20; quit",
                               "view:settings; wait:3; caphk:4; wait:3; press:PLAY; wait:20; quit"})
        EXPECT_EQ(window.play(script, disc("game.cue").c_str()), LAUNCHER_PLAY) << script;
}

TEST(LauncherWindow, PlugsATransferPakIn) {
    Window window;
    window.info.system_name = "NINTENDO 64";
    window.info.tpak_offered = 1;
    window.settings.source[0] = SOURCE_KEYBOARD;
    window.play("view:controller; wait:5; press:None; wait:5; press:Transfer Pak; wait:5; view:dashboard; wait:5; "
                "press:No cartridge; quit");
    EXPECT_EQ(window.settings.tpak_state[0], 1);
}

TEST(LauncherWindow, OffersAPatchForTheGame) {
    Window window;
    window.info.system_name = "NINTENDO 64";
    window.info.rom_patch_offered = 1;
    window.play("wait:5; press:Mods; wait:5; press:No patch selected; wait:3; quit", disc("game.z64").c_str());
}

TEST(LauncherWindow, EndsWithoutAGame) {
    Window window;
    EXPECT_EQ(window.play("wait:2; quit"), LAUNCHER_CLOSED);
    EXPECT_EQ(window.settings.netplay_launch.session, 0u);
    EXPECT_EQ(window.play("wait:50", disc("other region.cue").c_str()), LAUNCHER_REGIONAL_HANDOFF);
    EXPECT_EQ(window.path, "");
}

TEST(LauncherWindow, RefusesAMatchThatItCantStart) {
    const std::string record = folder() / "match";
    setenv("TOVEL_NETPLAY_LAUNCH", record.c_str(), 1);
    Window window;
    EXPECT_EQ(window.play(""), LAUNCHER_CLOSED);
    EXPECT_STREQ(env_text("TOVEL_NETPLAY_LAUNCH"), "");
    std::string status;
    ASSERT_EQ(read_text_file(record + ".status", status, 1000), FileRead::ok);
    EXPECT_TRUE(status.starts_with("{\"ok\":false,\"why\":\"this build of the game cannot start a match")) << status;
}

TEST(LauncherWindow, StoresAChordWhenItsFirstButtonIsReleased) {
    constexpr int SELECT = 4, L1 = 9, A = 0;
    const struct {
        std::vector<int> pressed;
        int released, code;
    } cases[] = {{{L1, A}, L1, 1000 + (1 << L1 | 1 << A)}, {{A}, A, A + 1}, {{SELECT}, SELECT, -1}, {{L1}, A, -1}};
    const auto model = std::make_unique<LauncherModel>();
    model->info.host_shortcut_count = 1;
    model->direct_shortcut = -1;
    for (const auto& c : cases) {
        model->settings.shortcut_pads[0] = -1;
        launcher_model_begin_assist_capture(model.get(), 0, true);
        SDL_Event event = {};
        event.type = SDL_EVENT_GAMEPAD_BUTTON_DOWN;
        for (const int button : c.pressed) {
            event.gbutton.button = u8(button);
            capture_event(model.get(), event);
            EXPECT_TRUE(model->capture.active);
        }
        event.type = SDL_EVENT_GAMEPAD_BUTTON_UP;
        event.gbutton.button = u8(c.released);
        capture_event(model.get(), event);
        EXPECT_EQ(model->settings.shortcut_pads[0], c.code);
        EXPECT_EQ(model->capture.active, c.code < 0);
    }
}

TEST(LauncherWindow, StopsWaitingForAGamepadAfterAWhile) {
    const auto model = std::make_unique<LauncherModel>();
    const LauncherCapture& capture = model->capture;
    model->profile = launcher_profile_by_name("PLAYSTATION");
    model->settings.source[0] = SOURCE_GAMEPAD;
    copy_text(model->settings.guid[0], "gamepad");
    launcher_model_begin_map_all(model.get());
    for (const double seconds : {1., 5.9}) capture_held_buttons(model.get(), seconds);
    EXPECT_EQ(capture.step, 0u);
    capture_held_buttons(model.get(), 6.1);
    EXPECT_EQ(capture.step, 1u);
    capture_held_buttons(model.get(), 7);
    EXPECT_FALSE(capture.wait_for_release);
    model->capture.wait_for_release = true; // the last button is still held
    capture_held_buttons(model.get(), 9.1);
    EXPECT_FALSE(capture.active);
}

TEST(LauncherWindow, BindsATriggerThatIsPressedQuickly) {
    SDL_SetHint("SDL_JOYSTICK_ALLOW_BACKGROUND_EVENTS", "1");
    ASSERT_TRUE(SDL_InitSubSystem(SDL_INIT_GAMEPAD)) << SDL_GetError();
    VirtualGamepad gamepad("Pad");
    LauncherGamepadInfo pad;
    ASSERT_EQ(launcher_input_poll(&pad, 1, false), 1);

    const auto model = std::make_unique<LauncherModel>();
    model->info.host_shortcut_count = 1;
    model->settings.source[0] = SOURCE_GAMEPAD;
    model->settings.pad_id[0] = int(gamepad.id);
    const auto move_trigger = [&](int value) {
        capture_held_buttons(model.get(), 1);
        gamepad.push(SDL_GAMEPAD_AXIS_RIGHT_TRIGGER, value);
        SDL_UpdateGamepads();
        for (SDL_Event event; SDL_PollEvent(&event);) capture_event(model.get(), event);
    };
    launcher_model_begin_assist_capture(model.get(), 0, true);
    move_trigger(32767);
    EXPECT_EQ(model->settings.shortcut_pads[0], 100 + SDL_GAMEPAD_AXIS_RIGHT_TRIGGER * 2 + 1);
    move_trigger(-32768);
    launcher_model_begin_pad_capture(model.get(), 4); // a button of the console's pad
    EXPECT_TRUE(model->capture.active);
    move_trigger(32767);
    EXPECT_FALSE(model->capture.active);
    launcher_input_shutdown();
    gamepad.unplug();
    SDL_QuitSubSystem(SDL_INIT_GAMEPAD);
}

TEST(LauncherWindow, FitsTheDisplay) {
    const struct {
        LauncherWindowSize wished, area, expected;
    } cases[] = {{{1100, 880}, {1920, 1080}, {1100, 880}},
                 {{1100, 880}, {1024, 700}, {820, 636}},
                 {{1100, 880}, {700, 500}, {545, 436}},
                 {{2000, 1000}, {1000, 1000}, {936, 600}}};
    for (const auto& c : cases) {
        const LauncherWindowSize size = fit_launcher_window(c.wished, c.area);
        EXPECT_TRUE(size == c.expected) << size.width << " x " << size.height;
    }
}

TEST(LauncherWindow, PreparesABiosFromItsSettings) {
    static int s_tries;
    s_tries = 0;
    Window window;
    window.info.bios_applies = window.info.codegen_present = 1;
    window.info.bios_verify = [](const char* path, TovelLauncherCBiosVerify* out) {
        out->needs_build = *path != 0;
        copy_text(out->message, "Prepare it once for this build.");
        return 1;
    };
    window.info.bios_prepare = [](const char*, char* message, size_t size, LauncherProgressFn, void*) {
        s_tries++;
        copy_text(message, size, "The compiler is missing.");
        return 0;
    };
    copy_text(window.settings.bios_path, disc("bios.bin").c_str());
    window.play("view:settings; wait:3; press:Prepare BIOS; wait:1; idle; wait:3; press:Prepare BIOS; wait:1; idle; quit");
    EXPECT_EQ(s_tries, 2);
}

// --- Files that the player is asked for ---

TEST(FilePicker, FiltersFilesByTheirLastExtension) {
    EXPECT_TRUE(builtin_picker_matches("/discs.d/GAME.CUE", {"*.cue"}));
    EXPECT_FALSE(builtin_picker_matches("/discs.cue/game", {"*.cue"}));
    EXPECT_FALSE(builtin_picker_matches("game.cue.bak", {"*.cue"}));
    EXPECT_FALSE(builtin_picker_matches("game.cue", {".cue", ""}));
    EXPECT_TRUE(builtin_picker_matches("game", {}));
}

void desktop_dialog(const std::string& does) {
    const std::string program = folder() / "bin/zenity", text = "#!/bin/sh\n" + does + "\n";
    ASSERT_TRUE(write_file_atomic(program, text.data(), text.size()));
    fs::permissions(program, fs::perms::owner_all);
}

TEST(FilePicker, BlocksThePagesWhileTheDesktopsDialogIsOpen) {
    desktop_dialog("exec sleep 1000");
    Window window;
    EXPECT_EQ(window.play("press:Browse For Disc; wait:3; press:PLAY; wait:3; quit", disc("game.cue").c_str()),
              LAUNCHER_CLOSED);
}

TEST(FilePicker, StaysInAWindowThatFillsTheScreen) {
    desktop_dialog("exec sleep 1000"); // would be behind the window after a click beside it
    Window window;
    window.info.on_television = 1;
    setenv("RAZ_FORCE_SCALE", "1.001", 1); // "press" can't read the larger letters for televisions
    window.play("press:Browse For Disc; wait:3; press:Up; wait:3; quit", disc("game.cue").c_str());
    unsetenv("RAZ_FORCE_SCALE");
}

TEST(FilePicker, WorksWithOnlyAGamepad) {
    const fs::path home = folder() / "home";
    fs::create_directories(home / "discs");
    const std::string game = disc("home/discs/game.cue"), a = "gamepad:0; ", up = "gamepad:11; ", b = "gamepad:1; ";
    setenv("HOME", home.c_str(), 1);
    setenv("XDG_CACHE_HOME", folder().c_str(), 1); // otherwise, a graphics driver's folder would come first in the list
    Window window;
    // The button A opens the folder, then marks the disc, and then chooses it.
    EXPECT_EQ(window.play("wait:5; " + up + a + "wait:3; " + a + a + a + "wait:3; " + b + a + "wait:20; quit"), LAUNCHER_PLAY);
    EXPECT_EQ(window.path, game);
}

TEST(FilePicker, NeverWritesACardOverTheGame) {
    desktop_dialog("exit 255"); // the desktop's dialog fails, so the launcher uses its own
    const std::string game = disc("game.cue"), make_new = "press:New; wait:1; idle; wait:3; ",
                      save = "press:Save here; wait:3; quit";
    for (const char* name : {"card3.mcd", "game.cue.mcd"}) fs::remove(folder() / name);
    Window window;
    copy_text(window.settings.memcard_path[1], disc("card1.mcd").c_str());
    window.play(make_new + save, game.c_str());
    EXPECT_EQ(window.settings.memcard_path[1], folder() / "card3.mcd");
    window.play(make_new + "text:game.cue; wait:3; " + save, game.c_str());
    EXPECT_EQ(window.settings.memcard_path[1], folder() / "game.cue.mcd");
    EXPECT_EQ(fs::file_size(folder() / "game.cue.mcd"), 128u << 10);
    EXPECT_EQ(fs::file_size(game), 1u);
}

} // namespace

int main(int argc, char** argv) {
    need_display(argc, argv);
    fs::create_directories(folder() / "bin");
    setenv("PATH", ((folder() / "bin").string() + ":" + env_text("PATH")).c_str(), 1);
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}
