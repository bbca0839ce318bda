#include "runtime/input/shortcuts.h"

#include "config/host_keymap.h"
#include "config/keybinds.h"
#include "runtime/input/players.h"
#include "runtime/mods/controllers.h"
#include "runtime/state/rewind.h"
#include "runtime/window/menu_host.h"

#include <SDL3/SDL.h>
#include <algorithm>
#include <bit>

int g_hotkey_pads[SHORTCUTS] = {1272, 2040, 1528, 0};

int usable_hotkey_code(int code, int otherwise) {
    const bool is_usable = code == 0 || (code >= 1 && code <= 26) || (code >= 100 && code <= 111) || code > 1000;
    return is_usable ? code : otherwise;
}

static constexpr int MASKS = 1000;

static bool button_is_held(SDL_Gamepad* pad, int button) {
    return button < SDL_GAMEPAD_BUTTON_COUNT && SDL_GetGamepadButton(pad, static_cast<SDL_GamepadButton>(button));
}

static bool may_act_alone(int shortcut) {
    if (!(g_mod_direct_shortcuts >> shortcut & 1)) return false;
    return shortcut != SHORTCUT_REWIND || (g_rewind_enabled && !psx_rewind_title_blocked());
}

static bool mask_is_held(SDL_Gamepad* pad, u32 mask, bool alone) {
    constexpr int BITS = 31;
    int buttons = 0;
    for (int button = 0; button < BITS; button++) {
        if (!(mask >> button & 1)) continue;
        if (!button_is_held(pad, button)) return false;
        buttons++;
    }
    return buttons > 1 || (buttons == 1 && (alone || button_is_held(pad, SDL_GAMEPAD_BUTTON_BACK)));
}

static bool stick_is_pushed(SDL_Gamepad* pad, int code) {
    constexpr int PUSHED = 16000;
    const int value = SDL_GetGamepadAxis(pad, static_cast<SDL_GamepadAxis>(code / 2 - 50));
    return code & 1 ? value > PUSHED : value < -PUSHED;
}

bool hotkey_shortcut_down(int shortcut) {
    constexpr int LAST_BUTTON = 99, LAST_STICK = 111;
    const int code = g_hotkey_pads[shortcut];
    SDL_Gamepad* pad = leading_gamepad();
    if (!pad || code <= 0) return false;
    // Savestates and rewind would open behind the game menu and take its input. The player may have chosen the menu's buttons
    // for a shortcut as well.
    if (menu_chord_is_held() || psx_host_ui_capture_active()) return false;
    if (code >= MASKS) return mask_is_held(pad, u32(code - MASKS), may_act_alone(shortcut));
    if (!button_is_held(pad, SDL_GAMEPAD_BUTTON_BACK)) return false;
    if (code <= LAST_BUTTON) return button_is_held(pad, code - 1);
    return code <= LAST_STICK && stick_is_pushed(pad, code);
}

static u32 s_claimed;
u32 hotkey_claimed_buttons() { return s_claimed; }

void hotkeys_claim_buttons() {
    // Reserved buttons that are still held. They stay reserved until they are released, even if their shortcut has been changed
    // meanwhile.
    static u32 s_kept;
    SDL_Gamepad* pad = leading_gamepad();
    u32 wanted = 0, held = 0;
    for (int shortcut = 0; shortcut < SHORTCUTS; shortcut++) {
        const u32 mask = u32(std::max(g_hotkey_pads[shortcut] - MASKS, 0));
        if (std::has_single_bit(mask) && may_act_alone(shortcut)) wanted |= mask;
    }
    for (int button = 0; pad && button < SDL_GAMEPAD_BUTTON_COUNT; button++) held |= u32(button_is_held(pad, button)) << button;
    s_kept = (s_kept | wanted) & held;
    s_claimed = s_kept | wanted;
}

u32 menu_chord_button(SDL_Gamepad* pad) {
    const bool has_stick = !pad || SDL_GamepadHasButton(pad, SDL_GAMEPAD_BUTTON_LEFT_STICK);
    return has_stick ? SDL_GAMEPAD_BUTTON_LEFT_STICK : SDL_GAMEPAD_BUTTON_START;
}

bool menu_chord_is_held() {
    SDL_Gamepad* pad = leading_gamepad();
    return pad && button_is_held(pad, SDL_GAMEPAD_BUTTON_BACK) && button_is_held(pad, int(menu_chord_button(pad)));
}

bool hotkey_belongs_to_pad(int action, u32 keycode, int scancode, u32 modifiers) {
    const bool is_alone = !(modifiers & (SDL_KMOD_CTRL | SDL_KMOD_ALT));
    return is_alone && psx_keybinds_uses_control(1, scancode) &&
           host_keymap_match_default(action, keycode, scancode, modifiers);
}
