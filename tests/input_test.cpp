// Tests the path from the player's devices to the console's controllers. SDL's virtual gamepads are used instead of real ones.
#include "config/keybinds.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/devices/sio/sio.h"
#include "runtime/frame/events.h"
#include "runtime/input/capture.h"
#include "runtime/input/gamepad_map.h"
#include "runtime/input/input.h"
#include "runtime/input/input_guard.h"
#include "runtime/input/players.h"
#include "runtime/input/wheel_force.h"
#include "runtime/menu/hotkeys.h"
#include "runtime/menu/slots_input.h"
#include "runtime/mods/controllers.h"
#include "runtime/window/cadence.h"
#include "runtime/window/menu_host.h"
#include "runtime/window/osd.h"
#include "tests/guest_rig.h"
#include "tests/temp_folder.h"
#include "tests/virtual_gamepad.h"

#include <SDL3/SDL.h>
#include <filesystem>
#include <gtest/gtest.h>

namespace {

constexpr u16 pressed(unsigned buttons) { return u16(~buttons); }

struct Input : testing::Test {
    TempFolder temporary;
    std::string folder = temporary.path;

    void SetUp() override {
        SDL_SetHint("SDL_JOYSTICK_ALLOW_BACKGROUND_EVENTS", "1");
        ASSERT_TRUE(SDL_InitSubSystem(SDL_INIT_GAMEPAD)) << SDL_GetError();
        sio_init();
    }
    void TearDown() override {
        input_end();
        for (PlayerInput& player : g_players) player = {};
        SDL_QuitSubSystem(SDL_INIT_GAMEPAD);
    }
    void write(const char* name, const std::string& text) {
        ASSERT_TRUE(write_file_atomic(folder + "/" + name, text.data(), text.size()));
    }
    std::string read(const char* name) {
        std::string text;
        read_text_file(folder + "/" + name, text, 1 << 20);
        return text;
    }
    void start(const char* first, const char* second, int mode) {
        load_input_config(folder);
        set_player_device(g_players[0], first, mode);
        set_player_device(g_players[1], second, mode);
        refresh_player_devices();
    }
};

int buttons_after_sampling(int port) {
    SDL_UpdateGamepads();
    sample_pad_into_sio();
    return sio_get_pad_buttons_slot(port);
}

// --- Gamepads ---

TEST_F(Input, AGamepadPressesTheConsolesButtons) {
    VirtualGamepad gamepad("Pad");
    start("AUTO", "", PLAYER_ANALOG);
    EXPECT_TRUE(sio_get_pad_connected(0));
    EXPECT_EQ(sio_get_pad_analog(0), u32(PAD_ANALOG));
    gamepad.press(SDL_GAMEPAD_BUTTON_SOUTH);
    gamepad.press(SDL_GAMEPAD_BUTTON_DPAD_LEFT);
    gamepad.push(SDL_GAMEPAD_AXIS_LEFTX, 32767);
    gamepad.push(SDL_GAMEPAD_AXIS_RIGHTY, -32768);
    gamepad.push(SDL_GAMEPAD_AXIS_RIGHT_TRIGGER, 20000);
    EXPECT_EQ(buttons_after_sampling(0), pressed(PAD_CROSS | PAD_LEFT | PAD_R2));
    u8 sticks[4];
    sio_get_pad_sticks(0, sticks);
    EXPECT_EQ(std::vector<u8>(sticks, sticks + 4), (std::vector<u8>{255, 128, 128, 0}));
    EXPECT_FALSE(sio_get_pad_connected(1));

    start("gamepad", "", PLAYER_DIGITAL);
    EXPECT_EQ(buttons_after_sampling(0), pressed(PAD_CROSS | PAD_LEFT | PAD_R2 | PAD_RIGHT)) << "the stick too";

    g_players[0].deadzone = 0;
    gamepad.push(SDL_GAMEPAD_AXIS_LEFTX, 2000);
    EXPECT_EQ(buttons_after_sampling(0), pressed(PAD_CROSS | PAD_LEFT | PAD_R2)) << "a stick at rest presses nothing";
    g_players[0].mode = PLAYER_ANALOG;
    buttons_after_sampling(0);
    sio_get_pad_sticks(0, sticks);
    EXPECT_GT(sticks[0], 128);
}

TEST_F(Input, AGamepadSelectsSavestates) {
    VirtualGamepad gamepad("Pad");
    start("AUTO", "", PLAYER_ANALOG);
    slots_open(0, false);
    const struct {
        int button, x, y; // `button` is -1 if only the stick moves
        int moved;
    } steps[] = {{SDL_GAMEPAD_BUTTON_DPAD_DOWN, 0, 0, 4},
                 {SDL_GAMEPAD_BUTTON_DPAD_RIGHT, 0, 0, 1},
                 {SDL_GAMEPAD_BUTTON_DPAD_UP, 0, 0, -4},
                 {SDL_GAMEPAD_BUTTON_DPAD_LEFT, 0, 0, -1},
                 {-1, 18000, 30000, 4},
                 {-1, 30000, -18000, 1},
                 {-1, -18000, -30000, -4},
                 {-1, -30000, 0, -1}};
    for (const auto& step : steps) {
        const int before = savestate_menu_selected();
        for (const bool down : {true, false}) {
            if (step.button >= 0) gamepad.press(step.button, down);
            gamepad.push(SDL_GAMEPAD_AXIS_LEFTX, down * step.x);
            gamepad.push(SDL_GAMEPAD_AXIS_LEFTY, down * step.y);
            SDL_UpdateGamepads();
            slots_work();
        }
        EXPECT_EQ(savestate_menu_selected() - before, step.moved) << step.button << " " << step.x << " " << step.y;
    }
    slots_close();
    while (input_guard_is_holding()) psx_host_sleep_ms(1); // otherwise, the next test's buttons wouldn't reach the game
}

TEST_F(Input, TheKeyboardBelongsToPlayerOneUntilTheyUseAGamepad) {
    psx_keybinds_init(folder);
    bool& key = const_cast<bool*>(SDL_GetKeyboardState(nullptr))[SDL_GetScancodeFromName("X")];
    key = true;
    std::unique_ptr<VirtualGamepad> gamepad;
    for (const bool has_gamepad : {false, true}) {
        if (has_gamepad) gamepad = std::make_unique<VirtualGamepad>("Pad");
        for (const char* second : {"", "keyboard"}) {
            start("auto", second, PLAYER_ANALOG);
            const bool is_left = has_gamepad && *second;
            EXPECT_EQ(buttons_after_sampling(0), pressed(is_left ? 0 : PAD_CROSS)) << has_gamepad << second;
        }
        EXPECT_EQ(buttons_after_sampling(1), pressed(PAD_CROSS)) << has_gamepad;
    }
    key = false;
}

TEST_F(Input, IsCapturedWithoutReachingTheGame) {
    VirtualGamepad gamepad("Pad");
    start("auto", "", PLAYER_DIGITAL);
    gamepad.press(SDL_GAMEPAD_BUTTON_START);
    gamepad.push(SDL_GAMEPAD_AXIS_LEFTX, 32767);
    SDL_UpdateGamepads();
    const struct {
        bool suppress;
        PsxNetPad pad;
    } cases[] = {{false, {pressed(PAD_START | PAD_RIGHT), {128, 128, 128, 128}, PAD_DIGITAL, 1}},
                 {true, {pressed(0), {128, 128, 128, 128}, PAD_DIGITAL, 1}}};
    for (const auto& c : cases) {
        PsxNetPad pad;
        EXPECT_TRUE(capture_pad_slot_view(0, &pad, c.suppress));
        EXPECT_EQ(memcmp(&pad, &c.pad, sizeof pad), 0) << c.suppress;
    }
    const PsxNetPad with_sticks = captured_pad_with_sticks(0);
    EXPECT_EQ(with_sticks.buttons, pressed(PAD_START));
    EXPECT_EQ(with_sticks.axis[0], 255);
    EXPECT_TRUE(netplay_sdl_start_held(0));
    EXPECT_EQ(sio_get_pad_buttons_slot(0), pressed(0));
    PsxNetPad pad;
    EXPECT_FALSE(capture_pad_slot_view(1, &pad, false)) << "nothing is plugged in there";
}

TEST_F(Input, EachGamepadKeepsItsPort) {
    auto first = std::make_unique<VirtualGamepad>("One");
    VirtualGamepad second("Two");
    start("auto", "auto", PLAYER_ANALOG);
    const u32 of_first = g_players[0].instance, of_second = g_players[1].instance;
    EXPECT_NE(of_first, of_second);
    EXPECT_EQ(g_players[0].instance, first->id);
    second.press(SDL_GAMEPAD_BUTTON_START);
    EXPECT_EQ(buttons_after_sampling(1), pressed(PAD_START));
    EXPECT_EQ(buttons_after_sampling(0), pressed(0));

    sio_set_pad_type(1, PAD_DIGITAL, 0x80, 0x80, 0x80, 0x80); // the game wants a digital pad
    first.reset();
    input_gamepad_removed(of_first);
    EXPECT_EQ(g_players[0].instance, 0u) << "the other one isn't taken away from its player";
    EXPECT_EQ(g_players[1].instance, of_second);
    EXPECT_EQ(sio_get_pad_analog(1), u32(PAD_DIGITAL)) << "nor reset";
    EXPECT_EQ(leading_gamepad(), g_players[1].gamepad) << "but leads out of menus";
    VirtualGamepad third("Three");
    input_gamepad_added();
    EXPECT_EQ(g_players[0].instance, third.id) << "stands in";
    EXPECT_EQ(leading_gamepad(), g_players[0].gamepad);
    first = std::make_unique<VirtualGamepad>("One");
    input_gamepad_added();
    EXPECT_EQ(g_players[0].instance, first->id);

    first.reset(), second.unplug(), third.unplug();
    drain_host_events();
    VirtualGamepad second_again("Two");
    drain_host_events();
    EXPECT_EQ(g_players[0].instance, 0u) << "it wakes first, and is still the other player's";
    EXPECT_EQ(g_players[1].instance, second_again.id);
}

TEST_F(Input, TheSecondPlayerJoinsWithASecondGamepad) {
    InputOptions options;
    options.second_joins = true;
    VirtualGamepad first("One");
    input_start(options);
    EXPECT_EQ(g_players[1].kind, PlayerDevice::none) << "the first one plays alone";
    VirtualGamepad second("Two");
    drain_host_events();
    EXPECT_EQ(g_players[0].instance, first.id);
    EXPECT_EQ(g_players[1].instance, second.id) << "switched on later";
    input_end();
    input_start(options);
    EXPECT_EQ(g_players[1].instance, second.id);
}

TEST_F(Input, ASinglePlayerCanUseAnyGamepad) {
    auto first = std::make_unique<VirtualGamepad>("One");
    VirtualGamepad second("Two");
    start("auto", "keyboard", PLAYER_ANALOG);
    EXPECT_EQ(g_players[0].instance, first->id);
    sio_set_pad_type(0, PAD_DIGITAL, 0x80, 0x80, 0x80, 0x80); // the game wants a digital pad
    second.press(SDL_GAMEPAD_BUTTON_START);
    drain_host_events();
    EXPECT_EQ(g_players[0].instance, second.id);
    EXPECT_EQ(buttons_after_sampling(0), pressed(PAD_START));
    EXPECT_EQ(sio_get_pad_analog(0), u32(PAD_DIGITAL)) << "the game hasn't noticed anything";

    first.reset();
    first = std::make_unique<VirtualGamepad>("One"); // the player plugs it in again after charging
    drain_host_events();
    EXPECT_EQ(g_players[0].instance, second.id);
    second.unplug();
    drain_host_events();
    EXPECT_EQ(g_players[0].instance, first->id);
}

TEST_F(Input, TheMenuGetsTheButtonsOfAnyGamepad) {
    static u32 s_pressed_on;
    psx_host_set_input_sink(
        [](const void* event, void*) {
            const SDL_GamepadButtonEvent& button = static_cast<const SDL_Event*>(event)->gbutton;
            if (button.type == SDL_EVENT_GAMEPAD_BUTTON_DOWN) s_pressed_on = button.which;
            return 0;
        },
        nullptr);
    VirtualGamepad gamepad("Pad");
    start("keyboard", "", PLAYER_ANALOG);
    gamepad.press(SDL_GAMEPAD_BUTTON_GUIDE);
    drain_host_events();
    EXPECT_EQ(s_pressed_on, gamepad.id) << "though no player uses it";
    psx_host_set_input_sink(nullptr, nullptr);
}

TEST_F(Input, TakesAGamepadThatIsPluggedInLater) {
    start("auto", "", PLAYER_ANALOG);
    VirtualGamepad gamepad("Pad");
    drain_host_events();
    EXPECT_EQ(g_players[0].instance, gamepad.id);
    gamepad.unplug();
    drain_host_events();
    EXPECT_EQ(g_players[0].instance, 0u);
}

TEST_F(Input, RefreshingDevicesKeepsTheGamesPadMode) {
    start("auto", "", PLAYER_ANALOG);
    sio_set_pad_type(0, PAD_DIGITAL, 0x80, 0x80, 0x80, 0x80); // the game wants a digital pad
    refresh_player_devices();
    EXPECT_EQ(sio_get_pad_analog(0), u32(PAD_DIGITAL));
}

TEST_F(Input, APadIsDigitalUntilTheGameSwitchesToAnalog) {
    VirtualGamepad gamepad("Pad");
    start("auto", "", PLAYER_BY_GAME);
    gamepad.push(SDL_GAMEPAD_AXIS_LEFTX, 32767);
    for (const u32 wanted : {PAD_DIGITAL, PAD_ANALOG, PAD_DIGITAL}) {
        sio_set_pad_type(0, wanted, 0x80, 0x80, 0x80, 0x80);
        const bool is_plain = wanted == PAD_DIGITAL;
        EXPECT_EQ(buttons_after_sampling(0), pressed(is_plain ? PAD_RIGHT : 0)) << wanted;
        u8 sticks[4];
        sio_get_pad_sticks(0, sticks);
        EXPECT_EQ(sticks[0], is_plain ? 0x80 : 255) << wanted;
        EXPECT_EQ(sio_get_pad_analog(0), wanted);
    }
}

// Normally, a wheel is used as an ordinary controller, because hardly any game supports a JogCon.
TEST_F(Input, AWheelIsAJogconIfForceFeedbackIsOn) {
    VirtualGamepad wheel("Some G29 Racing");
    start("auto", "", PLAYER_ANALOG);
    EXPECT_EQ(sio_get_pad_analog(0), u32(PAD_ANALOG));
    VirtualGamepad gamepad("Pad");
    input_end();
    start("auto", "", PLAYER_DIGITAL);
    EXPECT_EQ(g_players[0].instance, gamepad.id);
    input_end();
    g_jogcon_ffb = true;
    start("auto", "", PLAYER_DIGITAL);
    EXPECT_EQ(sio_get_pad_analog(0), u32(PAD_JOGCON));
    g_jogcon_ffb = false;
}

TEST_F(Input, AJogconsMotorPushesOrPullsBack) {
    const struct {
        u8 command, strength;
        bool inverted;
        PsxJogconFfb force;
    } cases[] = {{1, 15, false, {32767, 0}},  {2, 15, false, {-32767, 0}}, {1, 5, true, {-10922, 0}},
                 {3, 0xFF, true, {0, 32767}}, {0, 15, false, {}},          {1, 0xF0, false, {}}};
    for (const auto& c : cases) {
        wheel_force_configure({false, c.inverted});
        EXPECT_EQ(jogcon_force(c.command, c.strength), c.force) << int(c.command) << " " << int(c.strength);
    }
    wheel_force_configure({});
}

TEST_F(Input, SticksHaveTheirFullRangeOutsideTheDeadzone) {
    const struct {
        int x, y, deadzone, anti_deadzone;
        u8 out_x, out_y;
    } cases[] = {
        {32767, 0, 3277, 0, 255, 128},    {3000, 0, 3277, 0, 128, 128},   {-32768, 0, 3277, 0, 0, 128},
        {0, 3278, 3277, 16384, 128, 192}, {-32768, -32768, 0, 0, 37, 37}, {32767, 32767, 32767, 0, 128, 128},
        {18022, 0, 3277, 0, 192, 128},
    };
    for (const auto& c : cases) {
        u8 x, y;
        psx_stick_to_dualshock(c.x, c.y, c.deadzone, c.anti_deadzone, &x, &y);
        EXPECT_TRUE(x == c.out_x && y == c.out_y) << c.x << " " << c.y << " gave " << int(x) << " " << int(y);
    }
}

// --- input.ini ---

TEST_F(Input, GamepadBindingsComeFromTheFile) {
    VirtualGamepad gamepad("Pad");
    start("auto", "", PLAYER_ANALOG);
    EXPECT_NE(read("input.ini").find("\nrs_right = rightx+\n"), std::string::npos) << "written when missing";

    const std::string guid = g_players[0].guid;
    write("input.ini", "[controller]\ndeadzone = 99999\n[mapping]\ncross = b, lefttrigger- ; and nothing else\n"
                       "ls_up = dpup\nstart = nonsense, leftx\n[mapping." +
                           guid +
                           "]\ncircle = a\n"
                           "[gamepads]\ncross = x\n[[[\n=\nno equals sign\n[mapping.");
    start("auto", "", PLAYER_ANALOG);
    EXPECT_EQ(controller_deadzone, 32767);
    gamepad.press(SDL_GAMEPAD_BUTTON_SOUTH);
    gamepad.press(SDL_GAMEPAD_BUTTON_START);
    EXPECT_EQ(buttons_after_sampling(0), pressed(PAD_CIRCLE));
    gamepad.press(SDL_GAMEPAD_BUTTON_EAST);
    gamepad.press(SDL_GAMEPAD_BUTTON_DPAD_UP);
    EXPECT_EQ(buttons_after_sampling(0), pressed(PAD_CIRCLE | PAD_CROSS | PAD_UP)) << "the general map came first";
    u8 sticks[4];
    sio_get_pad_sticks(0, sticks);
    EXPECT_EQ(sticks[1], 0) << "and so did its stick";

    write("input.ini", "[controller]\nenabled = off\ndeadzone = 3277\n");
    start("auto", "", PLAYER_ANALOG);
    EXPECT_EQ(buttons_after_sampling(0), pressed(0));
}

// --- Keys ---

struct Keys {
    bool down[SDL_SCANCODE_COUNT] = {};
    Keys(std::initializer_list<const char*> names) {
        for (const char* name : names) down[SDL_GetScancodeFromName(name)] = true;
    }
};

TEST_F(Input, KeyBindingsComeFromTheFile) {
    psx_keybinds_init(folder);
    EXPECT_EQ(psx_keybinds_pad_word(Keys({"X", "Up", "Right Shift"}).down, 1), pressed(PAD_CROSS | PAD_UP | PAD_SELECT));
    const std::string written = read("keybinds.ini");
    EXPECT_NE(written.find("\n[player5]\nup        = Up\n"), std::string::npos);

    write("keybinds.ini", "cross = Q\n[player1] and more\n# cross = W\nCROSS = Space, ,\ntriangle = ,, Esc\n"
                          "circle = Mouse6\nrs_left = J\n[player6]\nsquare = P\n[player2]\nup = None\n");
    psx_keybinds_init(folder);
    const struct {
        const char* key;
        unsigned buttons;
    } cases[] = {{"Space", PAD_CROSS},
                 {",", PAD_CROSS | PAD_TRIANGLE},
                 {"Escape", PAD_TRIANGLE},
                 {"Q", PAD_L1},
                 {"S", 0},
                 {"Z", PAD_SQUARE},
                 {"P", 0}};
    for (const auto& c : cases) EXPECT_EQ(psx_keybinds_pad_word(Keys({c.key}).down, 1), pressed(c.buttons)) << c.key;
    EXPECT_EQ(psx_keybinds_pad_word(Keys({"Up", "X"}).down, 2), pressed(PAD_CROSS));
    u8 sticks[4] = {0x80, 0x80, 0x80, 0x80};
    psx_keybinds_sticks(Keys({"J", "Down"}).down, 1, sticks);
    EXPECT_EQ(std::vector<u8>(sticks, sticks + 4), (std::vector<u8>{128, 255, 0, 128}));

    const std::string by_hand = read("keybinds.ini");
    psx_keybinds_save();
    EXPECT_EQ(read("keybinds.ini"), by_hand) << "nothing was changed";
    psx_keybinds_bind(1, psx_keybinds_row("triangle"), false, SDL_GetScancodeFromName("F"));
    psx_keybinds_bind(2, psx_keybinds_row("l1"), true, SDL_GetScancodeFromName(","));
    psx_keybinds_save();
    std::string changed = by_hand;
    changed.replace(changed.find(",, Esc"), 6, "F, Escape");
    EXPECT_EQ(read("keybinds.ini"), changed + "l1        = Q, ,\n");
}

TEST_F(Input, SuppressedKeysCountAgainOnceReleased) {
    write("keybinds.ini", "\xEF\xBB\xBF[player3]\ncross = G\n"); // with a byte order mark
    psx_keybinds_init(folder);
    const Keys held = {"G"}, none = {};
    psx_keybinds_suppress_control(3, SDL_GetScancodeFromName("G"));
    EXPECT_EQ(psx_keybinds_pad_word(held.down, 3), pressed(0));
    EXPECT_EQ(psx_keybinds_pad_word(none.down, 3), pressed(0));
    EXPECT_EQ(psx_keybinds_pad_word(held.down, 3), pressed(PAD_CROSS));
}

TEST_F(Input, ASessionHasItsOwnKeys) {
    i32 controls[KEYBIND_ROWS] = {};
    controls[psx_keybinds_row("circle")] = SDL_GetScancodeFromName("X");
    EXPECT_FALSE(psx_keybinds_set_session_player(6, controls));
    ASSERT_TRUE(psx_keybinds_set_session_player(4, controls));
    EXPECT_EQ(psx_keybinds_pad_word(Keys({"X", "Up"}).down, 4), pressed(PAD_CIRCLE));
    psx_keybinds_clear_session_players();
    EXPECT_EQ(psx_keybinds_pad_word(Keys({"X", "Up"}).down, 4), pressed(PAD_CROSS | PAD_UP));
    controls[0] = 1000;
    EXPECT_FALSE(psx_keybinds_set_session_player(4, controls));
}

TEST_F(Input, UnreadableFilesArentReplaced) {
    for (const char* name : {"input.ini", "keybinds.ini"}) std::filesystem::create_directory(folder + "/" + name);
    load_input_config(folder);
    psx_keybinds_save();
    for (const char* name : {"input.ini", "keybinds.ini"}) EXPECT_TRUE(std::filesystem::is_directory(folder + "/" + name));
}

// --- Motors ---

void game_sends(std::initializer_list<u8> packet) {
    enum : u32 { DATA = 0x1F801040, CTRL = 0x1F80104A, SELECTED = 3 };
    sio_write(CTRL, SELECTED);
    for (u8 byte : packet) {
        sio_write(DATA, byte);
        sio_advance(1258);
    }
    sio_write(CTRL, 0);
}

TEST_F(Input, MotorsTurnForAsLongAsTheGameWants) {
    power_on();
    VirtualGamepad gamepad("Pad");
    start("auto", "", PLAYER_ANALOG);
    game_sends({1, 0x43, 0, 1, 0, 0, 0, 0, 0});
    game_sends({1, 0x4D, 0, 0, 1, 0xFF, 0xFF, 0xFF, 0xFF});
    game_sends({1, 0x43, 0, 0, 0, 0, 0, 0, 0});
    const struct {
        u8 small, large;
        u16 low, high;
    } cases[] = {{0, 128, 32896, 0}, {1, 0, 0, 0xFFFF}, {0, 0, 0, 0}};
    for (const auto& c : cases) {
        game_sends({1, 0x42, 0, c.small, c.large, 0, 0, 0, 0});
        update_controller_rumble();
        EXPECT_EQ(gamepad.low, c.low);
        EXPECT_EQ(gamepad.high, c.high);
    }
    EXPECT_TRUE(psx_mod_set_host_rumble(0, 1, 300));
    for (int frame = 0; frame < 9; frame++) {
        update_controller_rumble();
        EXPECT_EQ(gamepad.low, frame < 8 ? 0xFFFF : 0) << frame;
        EXPECT_EQ(gamepad.high, frame < 8 ? 0xFFFF : 0) << frame;
    }
}

TEST_F(Input, AModMayChooseThePadModeFromTheInputInUse) {
    VirtualGamepad gamepad("Pad");
    const auto by_use = [](const PSXModControllerPolicyQuery* query) {
        return query->directions_are_used ? 2u : query->stick_is_used ? 1u : query->default_mode;
    };
    EXPECT_FALSE(psx_mod_set_controller_presentation_policy(0, by_use, 3, 1));
    ASSERT_TRUE(psx_mod_set_controller_presentation_policy(0, by_use, PLAYER_ANALOG, 1));
    start("auto", "", PLAYER_DIGITAL);
    EXPECT_EQ(sio_get_pad_analog(0), u32(PAD_ANALOG)) << "that is what the game finds";
    PsxNetPad pad;
    const auto look = [&] {
        SDL_UpdateGamepads();
        EXPECT_TRUE(capture_pad_slot_view(0, &pad, false));
        return pad.type;
    };
    EXPECT_EQ(look(), PAD_DIGITAL);
    gamepad.push(SDL_GAMEPAD_AXIS_LEFTX, 32767);
    EXPECT_EQ(look(), PAD_ANALOG);
    EXPECT_EQ(pad.axis[0], 255);
    gamepad.press(SDL_GAMEPAD_BUTTON_DPAD_UP);
    EXPECT_EQ(look(), PAD_DIGITAL);
    EXPECT_EQ(pad.buttons, pressed(PAD_UP | PAD_RIGHT)) << "the stick presses a direction now";
    u8 sticks[4];
    EXPECT_TRUE(psx_mod_read_local_pad_sticks(0, sticks));
    EXPECT_EQ(sticks[0], 255);
    EXPECT_FALSE(psx_mod_read_local_pad_sticks(1, sticks));
    mod_controllers_reset();
    EXPECT_EQ(look(), PAD_DIGITAL);
}

TEST_F(Input, PlayersAreToldWhichButtonsOpenTheMenu) {
    const auto message = [] {
        static OsdImage s_image;
        host_osd_image(s_image, 0);
        return std::vector<u32>(s_image.pixels, s_image.pixels + s_image.width * s_image.height);
    };
    const struct {
        const char* name;
        bool has_sticks;
        const char* told;
    } gamepads[] = {{"Large", true, nullptr}, // an earlier test may have had one, too
                    {"Small", false, "Gamepad: Small\nMenu: Select (Back) + Start"},
                    {"Tiny", false, "Gamepad: Tiny"},
                    {"Large", true, "Gamepad: Large\nMenu: Select (Back) + press left stick"}};
    for (const auto& gamepad : gamepads) {
        const VirtualGamepad plugged_in(gamepad.name, gamepad.has_sticks);
        start("auto", "", PLAYER_ANALOG);
        hotkeys_poll();
        if (!gamepad.told) continue;
        const std::vector<u32> told = message();
        host_osd_push(gamepad.told, 0);
        EXPECT_EQ(told, message()) << gamepad.told;
    }
}

TEST_F(Input, AShortcutsButtonIsntPassedOnToTheGame) {
    VirtualGamepad gamepad("Pad");
    start("auto", "", PLAYER_ANALOG);
    HotkeySettings hotkeys;
    hotkeys.pads[SHORTCUT_FAST_FORWARD] = 1000 + (1 << SDL_GAMEPAD_BUTTON_NORTH);
    hotkeys_configure(hotkeys);
    gamepad.press(SDL_GAMEPAD_BUTTON_NORTH);
    const auto buttons = [] {
        SDL_UpdateGamepads();
        hotkeys_poll();
        return buttons_after_sampling(0);
    };
    EXPECT_EQ(buttons(), pressed(PAD_TRIANGLE)) << "it needs Back";
    EXPECT_EQ(g_fast_forward_speed, 0);
    EXPECT_TRUE(psx_mod_allow_direct_shortcut(SHORTCUT_FAST_FORWARD));
    EXPECT_EQ(buttons(), pressed(0));
    EXPECT_EQ(g_fast_forward_speed, 4);
    mod_controllers_reset();
    EXPECT_EQ(buttons(), pressed(0)) << "it is still held";
    gamepad.press(SDL_GAMEPAD_BUTTON_NORTH, false);
    buttons();
    gamepad.press(SDL_GAMEPAD_BUTTON_NORTH);
    EXPECT_EQ(buttons(), pressed(PAD_TRIANGLE));
}

} // namespace
