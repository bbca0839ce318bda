#include "runtime/input/capture.h"

#include "runtime/devices/sio/pads.h"
#include "runtime/input/gamepad_map.h"
#include "runtime/input/keybinds.h"
#include "runtime/input/players.h"

#include <SDL3/SDL.h>
#include <algorithm>

// Keys move the second player only if they are his: all players have the same ones until someone changes that.
static bool has_keyboard(int port) {
    return g_players[port].kind == PlayerDevice::keyboard ||
           (port == 0 && g_players[1].kind != PlayerDevice::keyboard);
}

// For developers: whatever gamepad is at hand.
static void add_every_gamepad(PsxNetPad& pad, bool analog) {
    SDL_JoystickID* ids = SDL_GetJoysticks(nullptr);
    for (const SDL_JoystickID* id = ids; id && *id; id++) {
        if (!SDL_IsGamepad(*id)) continue;
        PlayerInput anyone;
        anyone.deadzone = 0;
        anyone.gamepad = SDL_GetGamepadFromID(*id);
        if (!anyone.gamepad) anyone.gamepad = SDL_OpenGamepad(*id); // and it stays open
        if (!anyone.gamepad) continue;
        char guid[40];
        SDL_GUIDToString(SDL_GetJoystickGUIDForID(*id), guid, sizeof guid);
        anyone.device = guid;
        pad.buttons &= controller_pad_buttons(controller_map_for(anyone), anyone.gamepad, analog, 0);
        u8 sticks[4];
        pad_sticks_for(anyone, sticks);
        for (int stick = 0; analog && stick < 4; stick += 2)
            if (sticks[stick] != 0x80 || sticks[stick + 1] != 0x80)
                std::copy_n(sticks + stick, 2, pad.axis + stick);
    }
    SDL_free(ids);
}

bool capture_pad_slot_view(int port, PsxNetPad* out, bool suppress, bool force_sticks) {
    const PlayerInput& player = g_players[port];
    const bool any_gamepad = port == 0 && dev_any_input_enabled();
    if (player.kind == PlayerDevice::none && !any_gamepad) return false;
    const bool analog = player.mode == PLAYER_ANALOG || player.wheel || force_sticks;
    PsxNetPad& pad = *out;
    pad = {};
    pad.type = player.wheel ? PAD_JOGCON : analog ? PAD_ANALOG : PAD_DIGITAL;
    pad.valid = 1;
    if (suppress) return true;
    if (player.gamepad) {
        pad.buttons &=
            controller_pad_buttons(controller_map_for(player), player.gamepad, analog, player.deadzone);
        if (analog) pad_sticks_for(player, pad.axis);
    }
    if (any_gamepad) add_every_gamepad(pad, analog);
    if (has_keyboard(port)) {
        const bool* keys = SDL_GetKeyboardState(nullptr);
        pad.buttons &= psx_keybinds_pad_word(keys, port + 1);
        if (analog) psx_keybinds_sticks(keys, port + 1, pad.axis);
    }
    return true;
}

bool netplay_sdl_start_held(int port) {
    if (port != 0 && port != 1) return false;
    const PlayerInput& player = g_players[port];
    if (player.kind == PlayerDevice::keyboard)
        return !(psx_keybinds_pad_word(SDL_GetKeyboardState(nullptr), port + 1) & PAD_START);
    return player.gamepad && SDL_GetGamepadButton(player.gamepad, SDL_GAMEPAD_BUTTON_START);
}
