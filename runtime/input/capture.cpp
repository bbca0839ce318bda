#include "runtime/input/capture.h"

#include "config/keybinds.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/input/gamepad_map.h"
#include "runtime/input/players.h"
#include "runtime/menu/hotkeys.h"
#include "runtime/mods/controllers.h"
#include "runtime/netplay/netplay.h"

#include <SDL3/SDL.h>
#include <algorithm>

// Keys move the second player only if they are his: all players have the same ones until someone changes that.
static bool has_keyboard(int port) {
    return g_players[port].kind == PlayerDevice::keyboard || (port == 0 && g_players[1].kind != PlayerDevice::keyboard);
}

static bool is_pushed(const u8* stick) { return stick[0] != 0x80 || stick[1] != 0x80; }

// For developers: whatever gamepad is at hand.
static void add_every_gamepad(PsxNetPad& pad, bool analog) {
    SDL_JoystickID* ids = SDL_GetJoysticks(nullptr);
    for (const SDL_JoystickID* id = ids; id && *id; id++) {
        if (!SDL_IsGamepad(*id)) continue;
        PlayerInput anyone;
        anyone.gamepad = SDL_GetGamepadFromID(*id);
        if (!anyone.gamepad) anyone.gamepad = SDL_OpenGamepad(*id); // and it stays open
        if (!anyone.gamepad) continue;
        char guid[40];
        SDL_GUIDToString(SDL_GetJoystickGUIDForID(*id), guid, sizeof guid);
        anyone.guid = guid;
        pad.buttons &= controller_pad_buttons(controller_map_for(anyone), anyone.gamepad, analog, 0);
        u8 sticks[4];
        pad_sticks_for(anyone, sticks);
        for (int stick = 0; analog && stick < 4; stick += 2)
            if (is_pushed(sticks + stick)) std::copy_n(sticks + stick, 2, pad.axis + stick);
    }
    SDL_free(ids);
}

static bool takes_any_gamepad(int port) { return port == 0 && dev_any_input_enabled(); }

// What the devices press, on a pad with sticks or without. `stick_is_used`: the left one of a gamepad.
static PsxNetPad read_devices(int port, bool analog, bool* stick_is_used = nullptr) {
    const PlayerInput& player = g_players[port];
    PsxNetPad pad;
    if (player.gamepad) {
        pad.buttons &= controller_pad_buttons(controller_map_for(player), player.gamepad, analog, player.deadzone,
                                              port == 0 ? hotkey_claimed_buttons() : 0);
        if (analog) pad_sticks_for(player, pad.axis);
    }
    if (takes_any_gamepad(port)) add_every_gamepad(pad, analog);
    if (stick_is_used) *stick_is_used = is_pushed(pad.axis);
    if (has_keyboard(port)) {
        const bool* keys = SDL_GetKeyboardState(nullptr);
        pad.buttons &= psx_keybinds_pad_word(keys, port + 1);
        if (analog) psx_keybinds_sticks(keys, port + 1, pad.axis);
    }
    return pad;
}

int controller_policy_resolve_mode(int port, const PsxNetPad& pad, bool stick_is_used) {
    constexpr u16 DIRECTIONS = PAD_UP | PAD_RIGHT | PAD_DOWN | PAD_LEFT;
    PSXModControllerPolicyQuery query;
    query.player = u32(port) + 1;
    query.port = u32(port);
    query.default_mode = query.current_mode = u32(g_players[port].mode);
    query.stick_is_used = stick_is_used;
    query.directions_are_used = (~pad.buttons & DIRECTIONS) != 0;
    query.buttons = pad.buttons;
    query.lx = pad.axis[0], query.ly = pad.axis[1], query.rx = pad.axis[2], query.ry = pad.axis[3];
    return int(mod_controller_choose_mode(query));
}

static int current_mode(int port, bool suppress) {
    if (!mod_controller_policy(u32(port)).choose) return g_players[port].mode;
    bool stick_is_used = false;
    const PsxNetPad pad = suppress ? PsxNetPad() : read_devices(port, true, &stick_is_used);
    return controller_policy_resolve_mode(port, pad, stick_is_used);
}

bool capture_pad_slot_view(int port, PsxNetPad* pad, bool suppress, bool force_sticks) {
    const PlayerInput& player = g_players[port];
    if (player.kind == PlayerDevice::none && !takes_any_gamepad(port)) return false;
    const bool analog = player.wheel || force_sticks || current_mode(port, suppress) == PLAYER_ANALOG;
    *pad = suppress ? PsxNetPad() : read_devices(port, analog);
    pad->type = player.wheel ? PAD_JOGCON : analog ? PAD_ANALOG : PAD_DIGITAL;
    pad->valid = 1;
    return true;
}

int psx_mod_read_local_pad_sticks(u32 port, u8 out[4]) {
    if (!out) return 0;
    std::fill_n(out, 4, u8(0x80));
    if (port > 1 || psx_netplay_active()) return 0;
    const PlayerInput& player = g_players[port];
    if (player.kind != PlayerDevice::keyboard && !player.gamepad && !takes_any_gamepad(int(port))) return 0;
    std::copy_n(read_devices(int(port), true).axis, 4, out);
    return 1;
}

bool netplay_sdl_start_held(int port) {
    if (port != 0 && port != 1) return false;
    const PlayerInput& player = g_players[port];
    if (player.kind == PlayerDevice::keyboard)
        return !(psx_keybinds_pad_word(SDL_GetKeyboardState(nullptr), port + 1) & PAD_START);
    return player.gamepad && SDL_GetGamepadButton(player.gamepad, SDL_GAMEPAD_BUTTON_START);
}
