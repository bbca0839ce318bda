#include "runtime/input/capture.h"

#include "config/keybinds.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/input/gamepad_map.h"
#include "runtime/input/players.h"
#include "runtime/input/shortcuts.h"
#include "runtime/mods/controllers.h"
#include "runtime/netplay/netplay.h"

#include <SDL3/SDL.h>
#include <algorithm>

// Returns whether this port's player uses the keyboard. Both players have the same keys by default, so the second player only
// gets the keyboard if it was chosen.
static bool has_keyboard(int port) {
    const PlayerInput &first = g_players[0], &second = g_players[1];
    const bool has_gamepad = first.gamepad || !first.own.empty(); // a gamepad counts even while it is switched off
    return g_players[port].kind == PlayerDevice::keyboard ||
           (port == 0 && !(has_gamepad && second.kind == PlayerDevice::keyboard));
}

static bool is_pushed(const u8* stick) { return stick[0] != 0x80 || stick[1] != 0x80; }

// What a player's devices report at one moment.
struct PadReading {
    u16 buttons = PAD_NO_BUTTONS;
    // The buttons for a pad without sticks, on which the gamepad's sticks press the directions.
    u16 plain_buttons = PAD_NO_BUTTONS;
    u8 sticks[4] = {0x80, 0x80, 0x80, 0x80};
    bool stick_is_used = false; // the gamepad's left stick is pushed

    PsxNetPad as_pad(bool analog) const {
        PsxNetPad pad;
        pad.buttons = analog ? buttons : plain_buttons;
        if (analog) std::copy_n(sticks, 4, pad.axis);
        return pad;
    }
};
static PadReading s_readings[2]; // latest reading for each port

static void press(PadReading& reading, const PlayerInput& player, int deadzone, u32 taken) {
    const GamepadMap& map = controller_map_for(player);
    reading.buttons &= controller_pad_buttons(map, player.gamepad, true, deadzone, taken);
    reading.plain_buttons &= controller_pad_buttons(map, player.gamepad, false, deadzone, taken);
}

// Adds the buttons and sticks of every connected gamepad. For developers (PSX_DEV_INPUT).
static void add_every_gamepad(PadReading& reading) {
    SDL_JoystickID* ids = SDL_GetJoysticks(nullptr);
    for (const SDL_JoystickID* id = ids; id && *id; id++) {
        if (!SDL_IsGamepad(*id)) continue;
        PlayerInput anyone;
        anyone.gamepad = SDL_GetGamepadFromID(*id);
        if (!anyone.gamepad) anyone.gamepad = SDL_OpenGamepad(*id); // stays open until the program ends
        if (!anyone.gamepad) continue;
        char guid[40];
        SDL_GUIDToString(SDL_GetJoystickGUIDForID(*id), guid, sizeof guid);
        anyone.guid = guid;
        press(reading, anyone, 0, 0);
        u8 sticks[4];
        pad_sticks_for(anyone, sticks);
        for (int stick = 0; stick < 4; stick += 2)
            if (is_pushed(sticks + stick)) std::copy_n(sticks + stick, 2, reading.sticks + stick);
    }
    SDL_free(ids);
}

static bool takes_any_gamepad(int port) { return port == 0 && dev_any_input_enabled(); }

static const PadReading& read_devices(int port) {
    const PlayerInput& player = g_players[port];
    PadReading& reading = s_readings[port] = {};
    if (player.gamepad) {
        press(reading, player, player.deadzone, player.gamepad == leading_gamepad() ? hotkey_claimed_buttons() : 0);
        pad_sticks_for(player, reading.sticks);
    }
    if (takes_any_gamepad(port)) add_every_gamepad(reading);
    reading.stick_is_used = is_pushed(reading.sticks);
    if (has_keyboard(port)) {
        const bool* keys = SDL_GetKeyboardState(nullptr);
        const u16 buttons = psx_keybinds_pad_word(keys, port + 1);
        reading.buttons &= buttons;
        reading.plain_buttons &= buttons;
        psx_keybinds_sticks(keys, port + 1, reading.sticks);
    }
    return reading;
}

int controller_policy_resolve_mode(int port, const PsxNetPad& pad, bool stick_is_used) {
    constexpr u16 DIRECTIONS = PAD_UP | PAD_RIGHT | PAD_DOWN | PAD_LEFT;
    PSXModControllerPolicyQuery query;
    query.player = u32(port) + 1;
    query.port = u32(port);
    query.default_mode = query.current_mode = u32(controller_mode(port));
    query.stick_is_used = stick_is_used;
    query.directions_are_used = (~pad.buttons & DIRECTIONS) != 0;
    query.buttons = pad.buttons;
    query.lx = pad.axis[0], query.ly = pad.axis[1], query.rx = pad.axis[2], query.ry = pad.axis[3];
    return int(mod_controller_choose_mode(query));
}

bool capture_pad_slot_view(int port, PsxNetPad* pad, bool suppress) {
    const PlayerInput& player = g_players[port];
    if (player.kind == PlayerDevice::none && !takes_any_gamepad(port)) return false;
    const PadReading& now = read_devices(port);
    const PadReading reading = suppress ? PadReading() : now;
    const int mode = mod_controller_policy(u32(port)).choose
                         ? controller_policy_resolve_mode(port, reading.as_pad(true), reading.stick_is_used)
                         : controller_mode(port);
    const bool analog = player.wheel || mode == PLAYER_ANALOG;
    *pad = reading.as_pad(analog);
    pad->type = player.wheel ? PAD_JOGCON : analog ? PAD_ANALOG : PAD_DIGITAL;
    pad->valid = 1;
    return true;
}

PsxNetPad captured_pad_with_sticks(int port) { return s_readings[port].as_pad(true); }

int psx_mod_read_local_pad_sticks(u32 port, u8 out[4]) {
    if (!out) return 0;
    std::fill_n(out, 4, u8(0x80));
    if (port > 1 || psx_netplay_active()) return 0;
    const PlayerInput& player = g_players[port];
    if (player.kind != PlayerDevice::keyboard && !player.gamepad && !takes_any_gamepad(int(port))) return 0;
    std::copy_n(s_readings[port].sticks, 4, out);
    return 1;
}

bool netplay_sdl_start_held(int port) {
    if (port != 0 && port != 1) return false;
    const PlayerInput& player = g_players[port];
    if (player.kind == PlayerDevice::keyboard)
        return !(psx_keybinds_pad_word(SDL_GetKeyboardState(nullptr), port + 1) & PAD_START);
    return player.gamepad && SDL_GetGamepadButton(player.gamepad, SDL_GAMEPAD_BUTTON_START);
}
