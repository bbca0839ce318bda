// Tests when a mod controls the mouse. SDL's mouse functions are replaced, so that no window is needed.
#include "config/keybinds.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/mods/local_mouse.h"

#include <SDL3/SDL.h>
#include <gtest/gtest.h>
#include <vector>

static bool s_focused, s_grabbed, s_grab_fails;
static SDL_Window* const WINDOW = reinterpret_cast<SDL_Window*>(&s_focused); // only compared with other pointers

extern "C" {
SDL_Window* window_in_focus() __asm__("SDL_GetKeyboardFocus");
SDL_Window* window_in_focus() { return s_focused ? WINDOW : nullptr; }
int grab_mouse(int on) __asm__("SDL_SetRelativeMouseMode");
int grab_mouse(int on) {
    if (on && s_grab_fails) return -1;
    s_grabbed = on;
    return 0;
}
bool grab_mouse_in(SDL_Window*, bool on) __asm__("SDL_SetWindowRelativeMouseMode"); // the function's name in SDL 3
bool grab_mouse_in(SDL_Window*, bool on) { return grab_mouse(on) == 0; }
}

namespace {

std::vector<u32> s_told;
bool s_game_allows;

struct LocalMouse : testing::Test {
    PSXModMousePolicy policy;

    void SetUp() override {
        s_focused = s_game_allows = true;
        s_grab_fails = false;
        policy.hold = MOUSE_HOLD_RIGHT_BUTTON;
        policy.allow = [](u32) { return int(s_game_allows); };
        policy.event = [](const PSXModMouseEvent* event) { s_told.push_back(event->kind); };
        policy.sample = [](u64, PSXModMouseSample* sample) {
            sample->active = 1;
            sample->x = 200;
        };
        ASSERT_TRUE(psx_mod_set_local_mouse_policy(&policy));
        frame();
        s_told.clear();
    }
    void TearDown() override { psx_local_mouse_clear(); }

    // Runs one frame. Returns the position of the right stick.
    u8 frame(int type = PAD_ANALOG, u16 buttons = PAD_NO_BUTTONS) {
        u8 axis[4] = {0x80, 0x80, 0x80, 0x80};
        psx_local_mouse_begin(WINDOW, true);
        psx_local_mouse_pad(type, buttons, axis);
        return axis[2];
    }
    bool button(u8 number, bool down, u32 mouse = 0) {
        SDL_Event event = {};
        event.type = down ? SDL_EVENT_MOUSE_BUTTON_DOWN : SDL_EVENT_MOUSE_BUTTON_UP;
        event.button.which = mouse;
        event.button.button = number;
        return psx_local_mouse_event(event);
    }
    bool escape(bool down) {
        SDL_Event event = {};
        event.type = down ? SDL_EVENT_KEY_DOWN : SDL_EVENT_KEY_UP;
        event.key.scancode = static_cast<SDL_Scancode>(41);
        return psx_local_mouse_event(event);
    }
    void move() {
        SDL_Event event = {};
        event.type = SDL_EVENT_MOUSE_MOTION;
        event.motion.xrel = 3;
        psx_local_mouse_event(event);
    }
    void expect_told(std::vector<u32> kinds) {
        EXPECT_EQ(s_told, kinds);
        s_told.clear();
    }
};

TEST_F(LocalMouse, AClickCapturesItAndEscapeReleasesIt) {
    EXPECT_FALSE(psx_mod_set_local_mouse_policy(&policy)) << "there is one already";
    move();
    EXPECT_EQ(frame(), 0x80);
    EXPECT_FALSE(button(1, true, ~0u)) << "a finger's touch";
    expect_told({});

    EXPECT_TRUE(button(1, true));
    EXPECT_TRUE(button(1, false)) << "the click isn't the game's";
    EXPECT_TRUE(s_grabbed);
    EXPECT_EQ(frame(), 200);
    move();
    button(3, true);
    button(3, false);
    expect_told({MOUSE_TAKEN, MOUSE_MOTION, MOUSE_HOLD, MOUSE_HOLD_END});

    EXPECT_TRUE(escape(true));
    EXPECT_FALSE(s_grabbed);
    EXPECT_TRUE(escape(false));
    EXPECT_FALSE(escape(true)) << "the next one is for others";
    escape(false);
    EXPECT_EQ(frame(), 0x80);
    expect_told({MOUSE_RESET});
}

TEST_F(LocalMouse, IsCapturedOnlyIfTheGameCanUseIt) {
    const auto click = [&] {
        button(1, true);
        button(1, false);
        return s_grabbed;
    };
    frame(PAD_DIGITAL);
    EXPECT_FALSE(click());
    frame(PAD_ANALOG, u16(~PAD_START));
    EXPECT_FALSE(click());
    frame();
    s_focused = false;
    EXPECT_FALSE(click());
    s_focused = true;
    s_grab_fails = true;
    EXPECT_FALSE(click());
    s_grab_fails = false;
    EXPECT_TRUE(click());
    s_told.clear();
    s_focused = false;
    frame();
    EXPECT_FALSE(s_grabbed) << "another window has the player's eye";
    expect_told({MOUSE_RESET});
}

TEST_F(LocalMouse, MayStayCapturedWhileTheGamePauses) {
    for (const bool stays : {false, true}) {
        EXPECT_TRUE(psx_mod_set_local_mouse_persistent_capture(stays));
        EXPECT_TRUE(psx_mod_set_local_mouse_capture_across_transitions(stays));
        frame();
        button(1, true);
        button(1, false);
        s_told.clear();
        s_game_allows = false;
        EXPECT_EQ(frame(), 0x80);
        EXPECT_EQ(frame(), 0x80);
        EXPECT_EQ(s_grabbed, stays);
        expect_told({MOUSE_RESET});
        s_game_allows = true;
        EXPECT_EQ(frame(), stays ? 200 : 0x80);
    }
}

} // namespace
