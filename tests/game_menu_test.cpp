// Tests our in-game menu from the host's side: keys go in, and requests come out.
#include "config/host_keymap.h"
#include "platform/clock.h"
#include "runtime/frame/pause.h"
#include "runtime/menu/game_menu.h"
#include "runtime/menu/slots_input.h"
#include "runtime/state/slot_menu.h"
#include "tests/virtual_gamepad.h"

#include <SDL3/SDL.h>
#include <gtest/gtest.h>
#include <string>
#include <vector>

namespace {

// A fake host that records the menu's requests as text.
struct {
    std::vector<std::string> wishes;
    PsxHostVideoSettings video;
    int discs;
    bool online;
} s_host;

void note(const std::string& wish) { s_host.wishes.push_back(wish); }

PsxMenuHost host_table() {
    PsxMenuHost host = {};
    host.version = 1;
    host.set_paused = [](int paused) {
        if (paused && s_host.online) return 0;
        note(paused ? "hold" : "go on");
        return 1;
    };
    host.netplay_active = [] { return int(s_host.online); };
    host.video_get = [](PsxHostVideoSettings* out) { *out = s_host.video; };
    host.video_apply = [](const PsxHostVideoSettings* wanted) {
        note("video");
        return psx_host_video_restart_bits(&s_host.video, wanted);
    };
    host.request_exit = [](int kind) {
        static const char* const names[] = {"quit", "launcher", "restart"};
        note(names[kind]);
    };
    host.disc_count = [] { return s_host.discs; };
    host.disc_mounted = [] { return 1; };
    host.disc_insert = [](int disc) {
        note("disc " + std::to_string(disc));
        return 0;
    };
    return host;
}

struct GameMenu : testing::Test {
    const PsxMenuProvider& menu = *tovel_ui_psx_menu_provider();
    PsxMenuHost host = host_table();

    void attach(int discs, bool online = false) {
        host_keymap_load("");
        s_host = {{}, {0, 0, 1, 0, 1, 0, 0, 1000}, discs, online};
        ASSERT_TRUE(menu.attach(menu.user, nullptr, nullptr, &host));
    }
    ~GameMenu() { menu.detach(menu.user); }

    bool press(u32 key, bool repeat = false) {
        SDL_Event event = {};
        event.type = SDL_EVENT_KEY_DOWN;
        event.key.key = key;
        event.key.repeat = repeat;
        return menu.event(menu.user, &event);
    }
    void press_all(std::initializer_list<u32> keys) {
        for (const u32 key : keys) EXPECT_TRUE(press(key));
    }
    bool button(u32 type, u8 button, u32 gamepad = 0) {
        SDL_Event event = {};
        event.type = type;
        event.gbutton.which = gamepad;
        event.gbutton.button = button;
        return menu.event(menu.user, &event);
    }
    bool is_open() { return menu.is_open(menu.user); }
    std::vector<std::string> wishes() { return std::exchange(s_host.wishes, {}); }
};
using Wishes = std::vector<std::string>;

TEST_F(GameMenu, PausesTheGameWhileItIsOpen) {
    attach(1);
    EXPECT_FALSE(press(SDLK_RETURN)) << "closed, it leaves keys to the game";
    EXPECT_FALSE(press(SDLK_F10, true));
    press_all({SDLK_F10});
    EXPECT_EQ(wishes(), Wishes{"hold"});
    press_all({SDLK_RETURN, SDLK_ESCAPE, SDLK_ESCAPE});
    EXPECT_FALSE(is_open());
    EXPECT_EQ(wishes(), Wishes{"go on"});
}

TEST_F(GameMenu, AsksBeforeItQuits) {
    attach(1);
    // Opens the page System, whose last row is "Quit game".
    press_all({SDLK_F10, SDLK_DOWN, SDLK_RETURN, SDLK_UP, SDLK_RETURN});
    EXPECT_TRUE(is_open());
    press_all({SDLK_RETURN});
    EXPECT_EQ(wishes(), (Wishes{"hold", "go on", "quit"}));
}

TEST_F(GameMenu, RestartsForSettingsThatNeedIt) {
    attach(1);
    // Opens the page Graphics, whose last row is "Render thread".
    press_all({SDLK_F10, SDLK_UP, SDLK_RETURN, SDLK_UP, SDLK_RIGHT});
    EXPECT_EQ(wishes(), (Wishes{"hold", "video"}));
    press_all({SDLK_F10});
    EXPECT_EQ(wishes(), (Wishes{"go on", "restart"}));

    press_all({SDLK_F10, SDLK_UP, SDLK_RETURN, SDLK_UP, SDLK_RIGHT, SDLK_RIGHT, SDLK_F10});
    EXPECT_EQ(wishes(), (Wishes{"hold", "video", "video", "go on"})) << "it was changed back";
}

TEST_F(GameMenu, ChangesDiscs) {
    attach(3);
    press_all({SDLK_F10, SDLK_UP, SDLK_RETURN, SDLK_RIGHT, SDLK_RIGHT, SDLK_RIGHT, SDLK_DOWN, SDLK_RETURN});
    EXPECT_FALSE(is_open());
    EXPECT_EQ(wishes(), (Wishes{"hold", "disc 3", "go on"}));
}

TEST_F(GameMenu, DoesntPauseOnlineGames) {
    attach(3, true);
    press_all({SDLK_F10, SDLK_UP, SDLK_RETURN, SDLK_DOWN, SDLK_RETURN, SDLK_F10});
    EXPECT_EQ(wishes(), Wishes{}) << "neither a pause nor another disc";
}

TEST_F(GameMenu, DoesntRestartOnlineGames) {
    attach(1, true);
    press_all({SDLK_F10, SDLK_UP, SDLK_RETURN, SDLK_UP, SDLK_RIGHT, SDLK_F10});
    EXPECT_EQ(wishes(), Wishes{"video"});
}

TEST_F(GameMenu, OpensWithTwoButtonsOfAGamepad) {
    attach(1);
    EXPECT_FALSE(button(SDL_EVENT_GAMEPAD_BUTTON_DOWN, SDL_GAMEPAD_BUTTON_LEFT_STICK, 9)) << "the other player's";
    EXPECT_FALSE(button(SDL_EVENT_GAMEPAD_BUTTON_DOWN, SDL_GAMEPAD_BUTTON_BACK));
    EXPECT_TRUE(button(SDL_EVENT_GAMEPAD_BUTTON_DOWN, SDL_GAMEPAD_BUTTON_LEFT_STICK));
    EXPECT_TRUE(is_open());
    button(SDL_EVENT_GAMEPAD_BUTTON_DOWN, SDL_GAMEPAD_BUTTON_LEFT_STICK);
    EXPECT_TRUE(is_open()) << "it wasn't let go";
    button(SDL_EVENT_GAMEPAD_BUTTON_UP, SDL_GAMEPAD_BUTTON_LEFT_STICK);
    button(SDL_EVENT_GAMEPAD_BUTTON_DOWN, SDL_GAMEPAD_BUTTON_LEFT_STICK);
    EXPECT_FALSE(is_open());
    for (const u8 held : {SDL_GAMEPAD_BUTTON_BACK, SDL_GAMEPAD_BUTTON_LEFT_STICK}) button(SDL_EVENT_GAMEPAD_BUTTON_UP, held);
}

TEST_F(GameMenu, NoticesReleasesWhileSaveStatesAreOpen) {
    attach(1);
    psx_host_set_input_sink([](const void* event, void*) { return tovel_ui_psx_menu_provider()->event(nullptr, event); },
                            nullptr);
    button(SDL_EVENT_GAMEPAD_BUTTON_DOWN, SDL_GAMEPAD_BUTTON_BACK);
    slots_open(0, true);
    SDL_Event event = {};
    event.type = SDL_EVENT_GAMEPAD_BUTTON_UP;
    event.gbutton.button = SDL_GAMEPAD_BUTTON_BACK;
    EXPECT_TRUE(host_pause_event(event));
    slots_close();
    psx_host_set_input_sink(nullptr, nullptr);
    button(SDL_EVENT_GAMEPAD_BUTTON_DOWN, SDL_GAMEPAD_BUTTON_LEFT_STICK);
    EXPECT_FALSE(is_open());
    button(SDL_EVENT_GAMEPAD_BUTTON_UP, SDL_GAMEPAD_BUTTON_LEFT_STICK);
}

TEST_F(GameMenu, NoticesReleasesWhileItIsClosed) {
    constexpr int DOWN = 32767, REPEAT_MS = 450;
    attach(1);
    SDL_Event event = {};
    event.type = SDL_EVENT_GAMEPAD_AXIS_MOTION;
    event.gaxis.axis = SDL_GAMEPAD_AXIS_LEFTY;
    press(SDLK_F10);
    event.gaxis.value = DOWN;
    menu.event(menu.user, &event);
    press(SDLK_F10);
    event.gaxis.value = 0;
    menu.event(menu.user, &event);
    press(SDLK_F10);
    const auto picture = [] {
        const OverlayImages::Image image = psx_host_overlay_images(640, 480, true).menu;
        return std::vector<u32>(image.pixels, image.pixels + image.w * image.h);
    };
    const std::vector<u32> before = picture();
    psx_host_sleep_ms(REPEAT_MS);
    EXPECT_EQ(picture(), before) << "the selection moves by itself";
}

TEST_F(GameMenu, MovesOnceForAPushOfTheStick) {
    constexpr int DOWN = 32767, JITTER = 500;
    attach(1);
    press_all({SDLK_F10});
    SDL_Event event = {};
    event.type = SDL_EVENT_GAMEPAD_AXIS_MOTION;
    event.gaxis.axis = SDL_GAMEPAD_AXIS_LEFTY;
    for (const auto& [gamepad, value] : {std::pair(1, DOWN), {2, JITTER}, {1, DOWN - 1}, {1, 0}}) {
        event.gaxis.which = u32(gamepad);
        event.gaxis.value = i16(value);
        menu.event(menu.user, &event);
    }
    // The page is now System, whose last row is "Quit game".
    press_all({SDLK_RETURN, SDLK_UP, SDLK_RETURN, SDLK_RETURN});
    EXPECT_EQ(wishes(), (Wishes{"hold", "go on", "quit"}));
}

TEST_F(GameMenu, OpensEvenIfAnotherMenuHasTakenTheFirstButton) {
    SDL_SetHint("SDL_JOYSTICK_ALLOW_BACKGROUND_EVENTS", "1");
    ASSERT_TRUE(SDL_InitSubSystem(SDL_INIT_GAMEPAD)) << SDL_GetError();
    VirtualGamepad gamepad("Pad");
    SDL_Gamepad* pad = SDL_OpenGamepad(gamepad.id);
    gamepad.press(SDL_GAMEPAD_BUTTON_BACK);
    SDL_UpdateGamepads();
    attach(1);
    SDL_Event event = {};
    event.type = SDL_EVENT_GAMEPAD_BUTTON_DOWN;
    event.gbutton.which = gamepad.id;
    event.gbutton.button = SDL_GAMEPAD_BUTTON_LEFT_STICK;
    EXPECT_TRUE(menu.event(menu.user, &event));
    EXPECT_TRUE(is_open());
    for (const u8 held : {SDL_GAMEPAD_BUTTON_BACK, SDL_GAMEPAD_BUTTON_LEFT_STICK}) button(SDL_EVENT_GAMEPAD_BUTTON_UP, held);
    SDL_CloseGamepad(pad);
    gamepad.unplug();
    SDL_QuitSubSystem(SDL_INIT_GAMEPAD);
}

TEST_F(GameMenu, OpensWithOtherButtonsOnAGamepadWithoutSticks) {
    ASSERT_TRUE(SDL_InitSubSystem(SDL_INIT_GAMEPAD)) << SDL_GetError();
    VirtualGamepad gamepad("Pad", false);
    SDL_Event event = {};
    event.type = SDL_EVENT_GAMEPAD_BUTTON_DOWN;
    event.gbutton.which = gamepad.id;
    SDL_Gamepad* pad = SDL_OpenGamepad(gamepad.id);
    attach(1);
    for (const int button : {SDL_GAMEPAD_BUTTON_BACK, SDL_GAMEPAD_BUTTON_START}) {
        event.gbutton.button = u8(button);
        menu.event(menu.user, &event);
    }
    EXPECT_TRUE(is_open());
    SDL_CloseGamepad(pad);
    gamepad.unplug();
    SDL_QuitSubSystem(SDL_INIT_GAMEPAD);
}

TEST_F(GameMenu, GivesAnImageToOtherPresenters) {
    attach(1);
    EXPECT_FALSE(psx_host_overlay_images(640, 480, true).menu.pixels);
    EXPECT_TRUE(press(SDLK_F10));
    EXPECT_TRUE(psx_host_overlay_images(640, 480, true).menu.pixels);
    EXPECT_FALSE(psx_host_overlay_images(640, 480, false).menu.pixels); // the presenter draws the menu itself
}

TEST_F(GameMenu, KeepsTheShapeOfSaveStatesInWideWindows) {
    psx_savestate_menu_set_state(true, 0);
    const OverlayImages::Image slots = psx_host_overlay_images(1920, 1080, false).menu;
    EXPECT_NEAR(slots.w * 1080, slots.h * 1920, 1080);
    psx_savestate_menu_set_state(false, 0);
}

TEST_F(GameMenu, RefusesUnknownHostVersions) {
    PsxMenuHost newer = host;
    newer.version = 2;
    EXPECT_FALSE(menu.attach(menu.user, nullptr, nullptr, &newer));
    EXPECT_FALSE(menu.attach(menu.user, nullptr, nullptr, nullptr));
}

} // namespace
