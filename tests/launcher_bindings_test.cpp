// Tests changing keys and buttons in the launcher, and the files that are written.
#include "config/host_keymap.h"
#include "launcher/bindings/bindings.h"
#include "launcher/bindings/pad_store.h"
#include "launcher/consoles/other_bindings.h"
#include "launcher/model/input.h"
#include "launcher/shell/shell.h"
#include "launcher/text.h"
#include "platform/files.h"
#include "tests/disc_rig.h"

#include <filesystem>
#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {

class Bindings : public testing::Test {
protected:
    LauncherModel& start(const char* console) {
        info.system_name = console;
        info.players = 5;
        info.config_ini_path = config.c_str();
        launcher_model_init(&model, nullptr, &info, nullptr);
        model.settings.multitap = 1;
        launcher_binds_load(&model, config.c_str(), path("keybinds.ini").c_str());
        return model;
    }
    std::string path(const char* name) const { return folder.path / name; }
    void write(const char* name, const std::string& text) const {
        ASSERT_TRUE(write_file_atomic(path(name), text.data(), text.size()));
    }
    std::string read(const char* name) const {
        std::string text;
        EXPECT_EQ(read_text_file(path(name), text, 1 << 20), FileRead::ok) << name;
        return text;
    }
    bool holds(const char* name, const std::string& lines) const { return read(name).find(lines) != std::string::npos; }

    const TempFolder folder;
    const std::string config = path("config.ini");
    TovelLauncherCGameInfo info = {};
    LauncherModel model;
};

constexpr u32 CROSS = 6, X_KEY = 27, MOUSE_1 = 513;

TEST_F(Bindings, KeysAreSavedInTheGamesFile) {
    start("PLAYSTATION");
    EXPECT_EQ(model.key_labels[0][CROSS], "X");
    launcher_binds_set_button_slot(&model, 2, CROSS, 1, MOUSE_1);
    EXPECT_EQ(model.alternate_key_labels[1][CROSS], "Mouse1");
    EXPECT_TRUE(holds("keybinds.ini", "cross     = X, Mouse1\n"));
    launcher_binds_set_button_slot(&model, 2, CROSS, 1, X_KEY); // moves the key from the first slot to the second
    EXPECT_EQ(model.key_labels[1][CROSS], "(unbound)");
    launcher_binds_reset_player(&model, 2);
    EXPECT_EQ(model.key_labels[1][CROSS], "X");
    launcher_binds_set_button(&model, 7, CROSS, X_KEY); // keyboards support five players
    EXPECT_EQ(model.key_labels[6][CROSS], "(unbound)");
}

TEST_F(Bindings, ReportWhetherTheyWereSaved) {
    start("PLAYSTATION");
    EXPECT_TRUE(launcher_binds_save_psx_keyboard(&model, 1));
    model.settings.source[0] = SOURCE_GAMEPAD;
    strcpy(model.settings.guid[0], "0300");
    EXPECT_TRUE(launcher_binds_save_psx_gamepad(&model, 1));
    for (const char* name : {"keybinds.ini", "input.ini"}) {
        fs::remove(path(name));
        fs::create_directory(path(name)); // a folder, which can't be written as a file
    }
    EXPECT_FALSE(launcher_binds_save_psx_keyboard(&model, 1));
    EXPECT_FALSE(launcher_binds_save_psx_gamepad(&model, 1));
    launcher_binds_set_pad_button(&model, 1, CROSS, PAD_BINDING_BUTTON, 2, 0);
    EXPECT_TRUE(model.has_unsaved_binds);
    launcher_binds_set_hotkey(&model, 4, 'x', 0);
    EXPECT_FALSE(model.has_unsaved_binds);
    launcher_binds_set_button(&model, 1, CROSS, MOUSE_1);
    EXPECT_TRUE(model.has_unsaved_binds);
}

TEST_F(Bindings, HotkeysChangeOneLineOfTheConfiguration) {
    write("config.ini",
          "[Other]\nturbo = 1\n\n[keymap]\n; mine\n# Turbo = Tab\nRewind=F5 # back\nTurboToggle = F9\n\n[Last]\n");
    start("PLAYSTATION");
    EXPECT_EQ(model.hotkey_labels[14], "F5");
    EXPECT_EQ(model.hotkey_labels[0], "Alt+Return");
    launcher_binds_set_hotkey(&model, 4, 'f', 0x40 | 0x01); // Ctrl and Shift
    launcher_binds_set_hotkey(&model, 0, 0, 0);
    EXPECT_EQ(read("config.ini"), "[Other]\nturbo = 1\n\n[keymap]\n; mine\nTurbo = Ctrl+Shift+F\nRewind=F5 # back\n"
                                  "TurboToggle = F9\nFullscreen = None\n\n[Last]\n");

    for (const char key : {',', '#'}) { // these characters have a meaning in the file
        launcher_binds_set_hotkey(&model, 4, u32(key), 0x40);
        launcher_binds_set_hotkey(&model, 14, u32(key), 0);
        launcher_binds_load(&model, config.c_str(), path("keybinds.ini").c_str());
        EXPECT_EQ(model.hotkey_labels[4], std::string("Ctrl+") + key);
        EXPECT_EQ(model.hotkey_labels[14], std::string(1, key));
        host_keymap_load(config);
        EXPECT_TRUE(host_keymap_match_event(HOST_TURBO, u32(key), 0, 0x40));
        EXPECT_TRUE(host_keymap_match_event(HOST_REWIND, u32(key), 0, 0));
    }
}

TEST_F(Bindings, GamepadsKeepTheirLayoutAndPlayer) {
    write("input.ini", "; mine\n[controller]\ndeadzone = 99\n\n[gamepads]\nAB12 = Old Pad\n\n[mapping]\n"
                       "left = dpright\nright = dpright\ncross = b, a\nls_up = NONE\n");
    start("PLAYSTATION");
    const LauncherGamepadInfo pads[] = {{7, "New Pad", "cd34", 0, 0}, {8, "Gamepad", "ab12", 0, 0}};
    launcher_model_set_source(&model, 0, SOURCE_GAMEPAD, 0, nullptr, nullptr);
    launcher_model_set_source(&model, 1, SOURCE_GAMEPAD, 0, nullptr, nullptr);
    launcher_binds_sync_psx_pad_sources(&model, pads, 2);
    launcher_binds_sync_psx_pad_sources(&model, pads, 2);
    EXPECT_STREQ(model.settings.guid[0], "cd34");
    EXPECT_STREQ(model.settings.guid[1], "ab12");

    launcher_binds_set_pad_button(&model, 1, CROSS, PAD_BINDING_AXIS, 5, 1);
    EXPECT_EQ(model.pad_labels[0][CROSS], "righttrigger+");
    EXPECT_EQ(model.pad_labels[1][CROSS], "b, a");
    launcher_binds_rename_psx_gamepad(&model, 1, "Mine");
    launcher_binds_sync_psx_pad_sources(&model, pads, 2);
    EXPECT_STREQ(model.settings.pad_name[0], "Mine");
    launcher_binds_sync_psx_pad_sources(&model, nullptr, 0); // the gamepad is unplugged
    EXPECT_EQ(model.settings.pad_id[0], 0);
    EXPECT_STREQ(model.settings.guid[0], "cd34");

    const std::string file = read("input.ini");
    EXPECT_TRUE(file.starts_with("; mine\n[controller]\ndeadzone = 99\n\n[gamepads]\nAB12 = Old Pad\ncd34 = Mine\n\n"
                                 "[mapping]\nleft = dpleft\nright = dpright\ncross = b, a\nls_up = NONE\n\n"
                                 "[mapping.cd34]\ndeadzone  = 10\nname_custom = 1\nup        = dpup\n"))
        << file;

    launcher_binds_delete_psx_gamepad(&model, 1);
    EXPECT_EQ(model.settings.source[0], SOURCE_KEYBOARD);
    EXPECT_FALSE(holds("input.ini", "cd34"));

    write("input.ini", "[mapping]\ncross = x\n"); // by the game, while the launcher is closed
    start("PLAYSTATION");
    EXPECT_EQ(model.pad_labels[0][CROSS], "x");
}

// A file that a player has written: short, with lists and comments, and in its own order.
constexpr char BY_HAND[] = "; by hand\r\n\r\n[mapping.AB12]\r\n; jump with both\r\ncross = a, rightshoulder ; yes\r\n"
                           "square=x;duck\r\ncircle = none # off\r\nDEADZONE = 20\r\n\r\n[gamepads]\r\nAB12 = Pad #1\r\n"
                           "; general\r\n[mapping]\r\nl2 = lefttrigger, leftshoulder\r\nnonsense\r\n; the end";

TEST_F(Bindings, AFileWrittenByHandStaysAsItIs) {
    write("input.ini", BY_HAND);
    start("PLAYSTATION");
    const LauncherGamepadInfo pads[] = {{7, "Pad #1", "ab12", 0, 0}};
    launcher_model_set_source(&model, 0, SOURCE_GAMEPAD, 7, "Pad #1", "ab12");
    launcher_binds_apply_psx_pad_profile(&model, 0);
    launcher_binds_sync_psx_pad_sources(&model, pads, 1);
    launcher_binds_prepare_psx_launch(&model, pads, 1);
    EXPECT_EQ(read("input.ini"), BY_HAND);
    constexpr u32 SQUARE = 7, CIRCLE = 5, L2 = 9;
    EXPECT_EQ(model.pad_labels[0][CROSS], "a, rightshoulder");
    EXPECT_EQ(model.pad_labels[0][SQUARE], "x");
    EXPECT_EQ(model.pad_labels[0][CIRCLE], "(unbound)");
    EXPECT_EQ(model.pad_labels[1][L2], "lefttrigger, leftshoulder");

    launcher_binds_set_pad_button(&model, 1, CROSS, PAD_BINDING_NONE, 0, 0);
    EXPECT_EQ(model.pad_labels[0][CROSS], "(unbound)") << "as the game has it";
    launcher_binds_set_pad_button(&model, 1, L2, PAD_BINDING_BUTTON, 0, 0);
    std::string changed = BY_HAND;
    changed.replace(changed.find("a, rightshoulder"), strlen("a, rightshoulder"), "none");
    changed.insert(changed.find("\r\n[gamepads]"), "l2        = a\r\n");
    EXPECT_EQ(read("input.ini"), changed);

    launcher_binds_delete_psx_gamepad(&model, 1);
    EXPECT_EQ(read("input.ini"), "; by hand\r\n\r\n[gamepads]\r\n; general\r\n[mapping]\r\n"
                                 "l2 = lefttrigger, leftshoulder\r\nnonsense\r\n; the end");
}

TEST_F(Bindings, ANewGamepadStartsWithTheGeneralLayout) {
    write("input.ini", "[mapping]\ncross = a, rightshoulder\n");
    start("PLAYSTATION");
    const LauncherGamepadInfo pads[] = {{7, "Pad", "ab12", 0, 0}};
    launcher_model_set_source(&model, 0, SOURCE_GAMEPAD, 0, nullptr, nullptr);
    launcher_binds_prepare_psx_launch(&model, pads, 1);
    EXPECT_TRUE(read("input.ini").starts_with("[mapping]\ncross = a, rightshoulder\n\n[mapping.ab12]\n"));
    EXPECT_TRUE(holds("input.ini", "circle    = b\ncross     = a, rightshoulder\n")) << read("input.ini");
    EXPECT_TRUE(holds("input.ini", "\n\n[gamepads]\nab12 = Pad\n")) << read("input.ini");
}

TEST_F(Bindings, AnyGamepadIsUsedUntilThePlayerChoosesOne) {
    start("PLAYSTATION");
    const LauncherGamepadInfo one = {7, "One", "ab12", 0, 0}, other = {8, "Other", "cd34", 0, 0};
    launcher_model_set_source(&model, 0, SOURCE_GAMEPAD, 0, nullptr, nullptr);
    launcher_binds_sync_psx_pad_sources(&model, &one, 1);
    EXPECT_STREQ(model.settings.guid[0], "ab12");
    launcher_binds_sync_psx_pad_sources(&model, &other, 1);
    EXPECT_STREQ(model.settings.guid[0], "cd34");
    launcher_model_set_source(&model, 0, SOURCE_GAMEPAD, 8, "Other", "cd34");
    launcher_binds_sync_psx_pad_sources(&model, &one, 1);
    EXPECT_STREQ(model.settings.guid[0], "cd34");
    EXPECT_EQ(model.settings.pad_id[0], 0);

    launcher_model_set_source(&model, 0, SOURCE_KEYBOARD, 0, nullptr, nullptr);
    launcher_binds_sync_psx_pad_sources(&model, &one, 1);
    EXPECT_EQ(model.settings.source[0], SOURCE_KEYBOARD);
    model.settings.any_pad[0] = true; // the keyboard was only used because there was no gamepad
    launcher_binds_sync_psx_pad_sources(&model, nullptr, 0);
    EXPECT_EQ(model.settings.source[0], SOURCE_KEYBOARD);
    launcher_binds_sync_psx_pad_sources(&model, &one, 1);
    EXPECT_EQ(model.settings.source[0], SOURCE_GAMEPAD);
    EXPECT_EQ(model.settings.pad_id[0], 7);

    const LauncherGamepadInfo both[] = {one, other};
    launcher_model_set_source(&model, 1, SOURCE_NONE, 0, nullptr, nullptr);
    model.settings.any_pad[1] = true;
    launcher_binds_sync_psx_pad_sources(&model, both, 1);
    EXPECT_EQ(model.settings.source[1], SOURCE_NONE) << "the first one belongs to player 1";
    launcher_binds_sync_psx_pad_sources(&model, both, 2);
    EXPECT_EQ(model.settings.pad_id[1], 8);
}

TEST_F(Bindings, IdenticalGamepadsKeepTheirPlayers) {
    start("PLAYSTATION");
    const LauncherGamepadInfo pads[] = {{7, "Pad", "ab12", 0, 0}, {8, "Pad", "ab12", 0, 0}};
    const auto sync = [&](int first, int count) {
        launcher_binds_sync_psx_pad_sources(&model, pads + first, count);
        return std::pair(model.settings.pad_id[0], model.settings.pad_id[1]);
    };
    for (const int player : {0, 1}) launcher_model_set_source(&model, player, SOURCE_GAMEPAD, 0, nullptr, nullptr);
    EXPECT_EQ(sync(0, 2), std::pair(7, 8));
    EXPECT_EQ(sync(0, 2), std::pair(7, 8));
    EXPECT_EQ(sync(1, 1), std::pair(8, 8)) << "the first one was pulled out";
    EXPECT_EQ(sync(0, 2), std::pair(7, 8)) << "and came back";
    launcher_model_set_source(&model, 0, SOURCE_GAMEPAD, 8, "Pad", "ab12");
    launcher_model_set_source(&model, 1, SOURCE_GAMEPAD, 7, "Pad", "ab12");
    EXPECT_EQ(sync(0, 2), std::pair(8, 7)) << "as they were chosen";
    launcher_binds_prepare_psx_launch(&model, pads, 2);
    EXPECT_EQ(sync(0, 2), std::pair(8, 7));
}

TEST_F(Bindings, OtherConsolesHaveTheirOwnFiles) {
    start("GAME BOY"); // on this console, each key has only one function
    launcher_binds_set_button_slot(&model, 1, 0, 0, 81);
    EXPECT_EQ(model.key_labels[0][1], "(unbound)");
    EXPECT_TRUE(holds("keybinds.ini", "keyboard.up.0=key:81\n"));

    write("keybinds.ini", "[player1]\na = Q\n");
    start("NINTENDO ENTERTAINMENT SYSTEM");
    EXPECT_EQ(model.key_labels[0][4], "Q");
    EXPECT_TRUE(holds("keybinds.ini", "[camera]\nlook_up = Keypad 8\n")) << read("keybinds.ini");

    write("keybinds.ini", "[input.p1]\npad.X = axis:3\n\n[video]\nscale = 2\n");
    start("GENESIS");
    EXPECT_EQ(model.pad_labels[0][8], "righty+");
    launcher_binds_set_button(&model, 1, 0, 26);
    EXPECT_EQ(read("keybinds.ini"), "[input.p1]\npad.X = axis:3\nkey.Up = 26\n\n[video]\nscale = 2\n");

    write("keybinds.ini", "kb.A.0=none\n");
    start("NINTENDO 64");
    EXPECT_EQ(model.key_labels[0][0], "(unbound)");
    EXPECT_EQ(model.alternate_key_labels[0][2], "Space");

    start("SUPER NINTENDO");
    bool held[512] = {};
    held[27] = held[25] = true; // X and V, which stand for the buttons A and R
    EXPECT_EQ(tovelui_keybinds_read_player(held, 1), 0b000000001001u);
    launcher_model_set_source(&model, 0, SOURCE_GAMEPAD, 1, "Pad", "ab12");
    launcher_binds_set_pad_button(&model, 1, 4, PAD_BINDING_BUTTON, 2, 0); // A
    launcher_binds_set_pad_button(&model, 1, 4, PAD_BINDING_AXIS, 0, 1);   // a stick, which can't be bound
    EXPECT_TRUE(holds("config.ini", "Controls = DpadUp, DpadDown, DpadLeft, DpadRight, Back, Start, X, A, Y, X, Lb, Rb"));
    launcher_binds_save_snes_gamepad(&model, 1);
    EXPECT_TRUE(launcher_binds_snes_profile_exists(&model, 1));
    launcher_binds_delete_snes_gamepad(&model, 1);
    EXPECT_FALSE(launcher_binds_snes_profile_exists(&model, 1));
}

} // namespace
