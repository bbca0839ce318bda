// Tests the host's own keys and gamepad buttons: which ones they are, and what they do in the savestate menu.
#include "config/host_keymap.h"
#include "config/keybinds.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "runtime/audio/audio.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/input/input_guard.h"
#include "runtime/input/players.h"
#include "runtime/input/shortcuts.h"
#include "runtime/menu/hotkeys.h"
#include "runtime/menu/slots_input.h"
#include "runtime/mods/local_mouse.h"
#include "runtime/state/rewind.h"
#include "runtime/state/slot_menu.h"
#include "runtime/window/menu_host.h"
#include "tests/virtual_gamepad.h"

#include <SDL3/SDL.h>
#include <cstdlib>
#include <gtest/gtest.h>

namespace {

constexpr u32 LEFT_ALT = 0x100, RIGHT_ALT = 0x200, NUM_LOCK = 0x1000;
constexpr u32 F7 = 0x40000040;

struct Key {
    const char* name;
    u32 modifiers;
    bool matches(int action) const {
        return host_keymap_match_event(action, SDL_GetKeyFromName(name), SDL_GetScancodeFromName(name), modifiers);
    }
    bool is_held_for(int action) const {
        bool keys[SDL_SCANCODE_COUNT] = {};
        keys[SDL_GetScancodeFromName(name)] = true;
        return host_keymap_down(action, keys, modifiers);
    }
};

struct HostKeys : testing::Test {
    char path[32] = "/tmp/keymap_XXXXXX";
    HostKeys() { close(mkstemp(path)); }
    ~HostKeys() { unlink(path); }
    void load(const char* text) {
        ASSERT_TRUE(write_file_atomic(path, text, strlen(text)));
        host_keymap_load(path);
    }
};

TEST_F(HostKeys, HaveDefaultsWithoutAFile) {
    host_keymap_load("/nowhere/config.ini");
    const struct {
        int action;
        Key key;
        bool matches;
    } cases[] = {
        {HOST_FULLSCREEN, {"Return", LEFT_ALT}, true},
        {HOST_FULLSCREEN, {"Return", RIGHT_ALT | NUM_LOCK}, true},
        {HOST_FULLSCREEN, {"Return", 0}, false},
        {HOST_FULLSCREEN, {"F", SDL_KMOD_CTRL}, true},
        {HOST_DISPLAY_PERF, {"F", SDL_KMOD_CTRL}, false},
        {HOST_DISPLAY_PERF, {"F", 0}, true},
        {HOST_TURBO, {"Tab", 0}, true},
        {HOST_VOLUME_UP, {"Keypad +", 0}, true},
        {HOST_OPEN_MENU, {"F10", 0}, true},
        {HOST_ACTIONS, {"F10", 0}, false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.key.matches(c.action), c.matches) << c.key.name << " for " << c.action;
        EXPECT_EQ(c.key.is_held_for(c.action), c.matches) << c.key.name << " for " << c.action;
    }
    EXPECT_EQ(host_keymap_label(HOST_REWIND), "F8");
    EXPECT_EQ(host_keymap_label(HOST_FULLSCREEN), "Alt+RETURN");
    EXPECT_EQ(host_keymap_close_hint(HOST_FULLSCREEN), "ESC / ALT+RETURN / CIRCLE: BACK");
    EXPECT_EQ(host_keymap_label(HOST_ACTIONS), "");
}

TEST_F(HostKeys, ComeFromTheFile) {
    load("Rewind = F1\n[keymap]\nturbo=shift+ctrl+enter , Tab, nonsense\n; Scanlines = F2\n"
         "Rewind = (unbound)\nVolumeUp = A, B, C, D, E\nScanlines = Ctrl+=\n[Other]\nTurbo = Q\n");
    EXPECT_TRUE((Key{"Return", SDL_KMOD_CTRL | SDL_KMOD_SHIFT}.matches(HOST_TURBO)));
    EXPECT_FALSE((Key{"Return", SDL_KMOD_CTRL}.matches(HOST_TURBO)));
    EXPECT_TRUE((Key{"Tab", 0}.matches(HOST_TURBO)));
    EXPECT_FALSE((Key{"F8", 0}.matches(HOST_REWIND))) << "no key was asked for";
    EXPECT_EQ(host_keymap_label(HOST_REWIND), "");
    EXPECT_EQ(host_keymap_close_hint(HOST_REWIND), "ESC / CIRCLE: BACK");
    EXPECT_TRUE((Key{"D", 0}.matches(HOST_VOLUME_UP)));
    EXPECT_FALSE((Key{"E", 0}.matches(HOST_VOLUME_UP))) << "four are enough";
    EXPECT_EQ(host_keymap_label(HOST_SCANLINES), "Ctrl+EQUAL");
    EXPECT_TRUE((Key{"F7", 0}.matches(HOST_SAVE_STATE_MENU))) << "not mentioned";
}

TEST_F(HostKeys, MayBeCharactersThatTheFileUses) {
    load("[KeyMap]\nTurbo = ,\nRewind = Ctrl+,, F5\nSaveStateMenu = #\nScanlines = F2 # as ever\n"
         "TurboToggle = Ctrl+#\nDisplayPerf = F3, , F4\nCaptureMark = ;\n");
    const struct {
        int action;
        Key key;
    } cases[] = {
        {HOST_TURBO, {",", 0}},           {HOST_REWIND, {",", SDL_KMOD_CTRL}}, {HOST_REWIND, {"F5", 0}},
        {HOST_SAVE_STATE_MENU, {"#", 0}}, {HOST_SCANLINES, {"F2", 0}},         {HOST_TURBO_TOGGLE, {"#", SDL_KMOD_CTRL}},
        {HOST_DISPLAY_PERF, {"F3", 0}},   {HOST_DISPLAY_PERF, {"F4", 0}},      {HOST_CAPTURE_MARK, {";", 0}},
    };
    for (const auto& c : cases) EXPECT_TRUE(c.key.matches(c.action)) << c.key.name << " for " << c.action;
    EXPECT_FALSE((Key{",", 0}.matches(HOST_DISPLAY_PERF))) << "nothing stands between these";
}

TEST_F(HostKeys, ArentPassedOnToTheGame) {
    load("[KeyMap]\nVolumeUp = X\n");
    const auto press = [](const char* name, u32 modifiers, bool repeat = false, const char* typed = nullptr) {
        SDL_Event event = {};
        event.type = SDL_EVENT_KEY_DOWN;
        event.key = {
            SDL_EVENT_KEY_DOWN,    0, 0,    0,     0, SDL_GetScancodeFromName(name), SDL_GetKeyFromName(typed ? typed : name),
            SDL_Keymod(modifiers), 0, true, repeat};
        if (!psx_local_mouse_event(event) && !hotkey_fullscreen(event.key)) hotkey_key_down(event.key);
        bool keys[SDL_SCANCODE_COUNT] = {};
        keys[event.key.scancode] = true;
        return psx_keybinds_pad_word(keys, 1);
    };
    EXPECT_EQ(press("Return", 0), u16(~PAD_START));
    EXPECT_EQ(press("Return", LEFT_ALT), PAD_NO_BUTTONS); // Alt+Return toggles fullscreen
    EXPECT_EQ(press("Return", 0, true), PAD_NO_BUTTONS) << "still held, though Alt isn't";
    EXPECT_EQ(press("Return", 0), u16(~PAD_START)) << "pressed anew";

    EXPECT_EQ(press("Y", 0, false, "F"), u16(~PAD_R3)) << "on another keyboard";

    host_volume_set(50);
    EXPECT_EQ(press("X", 0), PAD_NO_BUTTONS);
    EXPECT_EQ(press("X", 0, true), PAD_NO_BUTTONS);
    EXPECT_EQ(host_volume_get(), 60) << "it goes on while the key is held";
    host_volume_set(100);
}

TEST_F(HostKeys, AlwaysIncludeOneForTheMenu) {
    const struct {
        const char* file;
        Key key;
        bool opens;
        const char* told; // the key that messages mention
    } cases[] = {
        {"", {"F10", 0}, true, "Escape"},
        {"OpenLauncher = Ctrl+F2", {"F2", SDL_KMOD_CTRL}, true, "Ctrl+F2"},
        {"OpenLauncher = F2", {"Escape", 0}, true, "F2"},
        {"OpenLauncher = None", {"L", SDL_KMOD_CTRL}, true, "Escape"},
        {"OpenLauncher = None", {"L", SDL_KMOD_ALT}, false, "Escape"},
        {"Rewind = F10", {"F10", 0}, false, "Escape"},
        {"Rewind = Escape", {"Escape", 0}, false, "Ctrl+L"},
        {"OpenLauncher = Ö", {"Ö", 0}, true, "Escape"}, // the messages' font lacks this letter
        {"", {"Return", 0}, false, "Escape"},           // Return is the pad's Start button
        {"OpenLauncher = Return", {"Return", 0}, false, "Escape"},
    };
    for (const auto& c : cases) {
        load((std::string("[KeyMap]\n") + c.file).c_str());
        SDL_KeyboardEvent event = {};
        event.key = SDL_GetKeyFromName(c.key.name);
        event.scancode = SDL_GetScancodeFromName(c.key.name);
        event.mod = SDL_Keymod(c.key.modifiers);
        EXPECT_EQ(is_menu_key(event, false), c.opens) << c.key.name << " with " << c.file;
        EXPECT_EQ(host_keymap_menu_key(), c.told) << c.file;
    }
}

// --- Slots ---

struct Slots : testing::Test {
    Slots() {
        host_keymap_load("");
        slots_open(F7, false);
        savestate_menu_move(-savestate_menu_selected());
    }
    ~Slots() { slots_close(); }
    static void press(u32 key) {
        SDL_Event event = {};
        event.type = SDL_EVENT_KEY_DOWN;
        event.key.key = key;
        slots_event(event);
        event.type = SDL_EVENT_KEY_UP;
        slots_event(event);
    }
};

TEST_F(Slots, AreChosenByKeys) {
    const struct {
        u32 key;
        int slot;
    } steps[] = {{SDLK_LEFT, 11},  {SDLK_DOWN, 3},    {SDLK_UP, 11},   {SDLK_9, 8}, {SDLK_0, 9},
                 {SDLK_MINUS, 10}, {SDLK_EQUALS, 11}, {SDLK_RIGHT, 0}, {SDLK_1, 0}};
    for (const auto& step : steps) {
        press(step.key);
        EXPECT_EQ(savestate_menu_selected(), step.slot) << step.key;
    }
    savestate_menu_move(-25);
    EXPECT_EQ(savestate_menu_selected(), 11);
}

TEST_F(Slots, ThatAreEmptyKeepTheMenuOpen) {
    press(SDLK_RETURN);
    EXPECT_TRUE(slots_are_open());
}

TEST_F(Slots, CloseWithTheKeyThatOpenedThem) {
    SDL_Event still_down = {};
    still_down.type = SDL_EVENT_KEY_DOWN;
    still_down.key.key = F7;
    slots_event(still_down);
    EXPECT_TRUE(slots_are_open());
    still_down.type = SDL_EVENT_KEY_UP;
    slots_event(still_down);
    press(F7);
    EXPECT_FALSE(slots_are_open());
}

// Savestates would open behind the menu, and Cross would load one of them.
TEST(Shortcuts, LeaveTheGamepadToTheGameMenu) {
    SDL_SetHint("SDL_JOYSTICK_ALLOW_BACKGROUND_EVENTS", "1");
    ASSERT_TRUE(SDL_InitSubSystem(SDL_INIT_GAMEPAD)) << SDL_GetError();
    VirtualGamepad gamepad("Pad");
    set_player_device(g_players[0], "auto", PLAYER_ANALOG);
    refresh_player_devices();
    const struct {
        int button;
        bool menu_is_open, opens_slots;
    } cases[] = {{SDL_GAMEPAD_BUTTON_RIGHT_SHOULDER, false, true},
                 {SDL_GAMEPAD_BUTTON_RIGHT_SHOULDER, true, false},
                 {SDL_GAMEPAD_BUTTON_LEFT_STICK, false, false}}; // this opens the menu
    gamepad.press(SDL_GAMEPAD_BUTTON_BACK);
    for (const auto& c : cases) {
        g_hotkey_pads[SHORTCUT_SAVE_STATE_MENU] = 1000 + (1 << SDL_GAMEPAD_BUTTON_BACK | 1 << c.button);
        psx_host_set_ui_capture(c.menu_is_open);
        gamepad.press(c.button);
        SDL_UpdateGamepads();
        EXPECT_EQ(hotkey_shortcut_down(SHORTCUT_SAVE_STATE_MENU), c.opens_slots);
    }
    close_player(g_players[0]);
    SDL_QuitSubSystem(SDL_INIT_GAMEPAD);
}

TEST(Shortcuts, CloseMenusForGood) {
    SDL_SetHint("SDL_JOYSTICK_ALLOW_BACKGROUND_EVENTS", "1");
    ASSERT_TRUE(SDL_InitSubSystem(SDL_INIT_GAMEPAD)) << SDL_GetError();
    VirtualGamepad gamepad("Pad");
    set_player_device(g_players[0], "auto", PLAYER_ANALOG);
    refresh_player_devices();
    g_rewind_enabled = true;
    g_hotkey_pads[SHORTCUT_SAVE_STATE_MENU] = 1000 + (1 << SDL_GAMEPAD_BUTTON_BACK | 1 << SDL_GAMEPAD_BUTTON_RIGHT_SHOULDER);
    const auto press = [&](int button, bool down) {
        gamepad.press(button, down);
        SDL_UpdateGamepads();
        hotkeys_poll();
    };
    while (input_guard_is_holding()) psx_host_sleep_ms(10); // other tests have closed menus
    press(SDL_GAMEPAD_BUTTON_BACK, true);
    press(SDL_GAMEPAD_BUTTON_RIGHT_STICK, true);
    EXPECT_TRUE(psx_rewind_is_open());
    press(SDL_GAMEPAD_BUTTON_RIGHT_STICK, false);
    psx_rewind_toggle(); // Select closes the browser
    input_guard_open();
    press(SDL_GAMEPAD_BUTTON_RIGHT_STICK, true);
    EXPECT_FALSE(psx_rewind_is_open() && input_guard_is_holding());

    slots_open(F7, false);
    press(SDL_GAMEPAD_BUTTON_RIGHT_SHOULDER, true);
    EXPECT_FALSE(slots_are_open());
    hotkeys_poll();
    EXPECT_FALSE(slots_are_open());
    g_rewind_enabled = false;
    close_player(g_players[0]);
    SDL_QuitSubSystem(SDL_INIT_GAMEPAD);
}

} // namespace
