#include "runtime/input/input_guard.h"

#include "config/keybinds.h"
#include "platform/clock.h"
#include "runtime/devices/sio/pads.h"

#include <SDL3/SDL.h>

// The guard is active until s_at_least_until. After that, it is only active while a control is held, and at most until
// s_at_most_until. Both are times in milliseconds, or 0 if there is no guard.
static u64 s_at_least_until, s_at_most_until;

void input_guard_open() {
    constexpr u64 AT_LEAST_MS = 90, AT_MOST_MS = 700;
    const u64 now = psx_host_mono_ms();
    s_at_least_until = now + AT_LEAST_MS;
    s_at_most_until = now + AT_MOST_MS;
}

static bool key_is_held() {
    constexpr int RETURN = 40, SPACE = 44, KEYPAD_ENTER = 88, L = 15;
    const bool* keys = SDL_GetKeyboardState(nullptr);
    return keys[RETURN] || keys[SPACE] || keys[KEYPAD_ENTER] || keys[L] || psx_keybinds_pad_word(keys, 1) != PAD_NO_BUTTONS;
}

static bool gamepad_button_is_held() {
    bool held = false;
    SDL_JoystickID* ids = SDL_GetJoysticks(nullptr);
    for (const SDL_JoystickID* id = ids; id && *id && !held; id++) {
        if (!SDL_IsGamepad(*id)) continue;
        SDL_Gamepad* gamepad = SDL_GetGamepadFromID(*id);
        if (!gamepad) gamepad = SDL_OpenGamepad(*id); // stays open until the program ends
        for (int button = 0; gamepad && button < SDL_GAMEPAD_BUTTON_COUNT; button++)
            held |= SDL_GetGamepadButton(gamepad, static_cast<SDL_GamepadButton>(button));
    }
    SDL_free(ids);
    return held;
}

// Returns whether a key or button is still held that may have been pressed for the menu.
static bool savestate_input_guard_active() { return key_is_held() || gamepad_button_is_held(); }

bool input_guard_is_holding() {
    if (!s_at_most_until) return false;
    const u64 now = psx_host_mono_ms();
    if (now < s_at_least_until) return true;
    if (now < s_at_most_until && savestate_input_guard_active()) return true;
    s_at_least_until = s_at_most_until = 0;
    return false;
}
