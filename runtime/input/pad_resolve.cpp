#include "runtime/input/pad_resolve.h"

#include "runtime/devices/sio/pads.h"
#include "runtime/input/capture.h"
#include "runtime/input/players.h"
#include "runtime/mods/controllers.h"
#include "runtime/mods/local_mouse.h"
#include "runtime/netplay/netplay.h"

#include <SDL3/SDL.h>
#include <algorithm>

// --- A mod's own controller ---

static PsxNetPad pad_at_rest(int port) {
    PsxNetPad pad;
    pad.type = controller_initial_mode(port) == PLAYER_ANALOG ? PAD_ANALOG : PAD_DIGITAL;
    pad.valid = 1;
    return pad;
}

// Returns control of the port to the player's devices.
static PsxNetPad return_port_to_player(int port) {
    g_players[port].plugged_in = false;
    refresh_player_devices();
    return pad_at_rest(port);
}

// Returns the pad of a mod's controller. Buttons that the player holds are pressed as well, but the sticks
// come from the mod alone.
static PsxNetPad add_source(int port, const PSXModControllerState& state, u16 held, bool blank) {
    const bool connected = mod_controller_source_connected(u32(port));
    if (sio_get_pad_connected(port) != connected && !psx_netplay_active()) sio_set_pad_connected(port, connected);
    PsxNetPad pad = pad_at_rest(port);
    pad.valid = connected;
    if (!state.analog) pad.type = PAD_DIGITAL;
    if (blank) return pad;
    pad.buttons = u16(state.buttons & held);
    if (pad.type == PAD_ANALOG) {
        const u32 axes[] = {state.lx, state.ly, state.rx, state.ry};
        std::copy_n(axes, 4, pad.axis);
    }
    return pad;
}

// --- What a mod makes of it ---

static u32 trigger(SDL_Gamepad* gamepad, SDL_GamepadAxis axis) {
    constexpr int FULL = 32767;
    return u32((std::max<int>(SDL_GetGamepadAxis(gamepad, axis), 0) * 255 + FULL / 2) / FULL);
}

static u8 s_triggers[2];
static bool s_has_triggers;

void hold_triggers(const u8* pressed) {
    s_has_triggers = pressed;
    if (pressed) std::copy_n(pressed, 2, s_triggers);
}

static PSXModPadFrame frame_for(int port, const PsxNetPad& pad, u32 flags) {
    PSXModPadFrame frame;
    frame.player = u32(port);
    frame.buttons = pad.buttons;
    frame.lx = pad.axis[0], frame.ly = pad.axis[1], frame.rx = pad.axis[2], frame.ry = pad.axis[3];
    frame.type = pad.type;
    frame.flags = flags;
    frame.l2 = frame.r2 = 0;
    if (SDL_Gamepad* gamepad = g_players[port].gamepad) {
        frame.flags |= PAD_FRAME_GAMEPAD | PAD_FRAME_L2 | PAD_FRAME_R2;
        frame.l2 = trigger(gamepad, SDL_GAMEPAD_AXIS_LEFT_TRIGGER);
        frame.r2 = trigger(gamepad, SDL_GAMEPAD_AXIS_RIGHT_TRIGGER);
    }
    if (port == 0 && s_has_triggers) {
        frame.flags |= PAD_FRAME_L2 | PAD_FRAME_R2;
        frame.l2 = s_triggers[0];
        frame.r2 = s_triggers[1];
    }
    return frame;
}

static void transform(int port, PsxNetPad& pad, bool blank, bool from_source) {
    PsxNetPad seen = pad;
    // The mod gets the positions of the gamepad's sticks, even if the game sees a digital pad.
    const bool is_wanted = mod_pad_transform_initial_type(u32(port)) <= PAD_NEGCON;
    if (is_wanted && pad.type == PAD_DIGITAL && !blank && !from_source) seen = captured_pad_with_sticks(port);
    seen.type = pad.type;
    const PSXModPadFrame frame = frame_for(port, seen, from_source ? u32(PAD_FRAME_SOURCE) : 0);
    PSXModPadOutput out;
    if (!mod_pad_transform_run(u32(port), &frame, nullptr, &out)) return;
    pad.type = u8(out.type);
    std::fill_n(pad.axis, 4, u8(0x80));
    if (out.type == PAD_NEGCON) std::fill_n(pad.axis + 1, 3, u8(0)); // a NeGcon's analog buttons are 0 when released
    pad.buttons = blank ? u16(PAD_NO_BUTTONS) : u16(out.buttons);
    if (blank || out.type == PAD_DIGITAL) return;
    const u32 sticks[] = {out.lx, out.ly, out.rx, out.ry};
    const u32 negcon[] = {out.lx, out.negcon[2], out.negcon[0], out.negcon[1]}; // twist, L, I, II
    std::copy_n(out.type == PAD_NEGCON ? negcon : sticks, 4, pad.axis);
}

// --- All of it ---

bool pad_ext_resolve(int port, bool blank, PsxNetPad* pad) {
    const bool plugged_in = capture_pad_slot_view(port, pad, blank);
    PSXModControllerState state;
    bool released = false;
    const bool from_source = mod_controller_source_sample(u32(port), &state, &released);
    if (released) {
        *pad = return_port_to_player(port);
        return true;
    }
    if (from_source)
        *pad = add_source(port, state, plugged_in ? pad->buttons : u16(PAD_NO_BUTTONS), blank);
    else if (!plugged_in)
        return false;
    transform(port, *pad, blank, from_source);
    if (port == 0 && !blank && pad->type != PAD_NEGCON) psx_local_mouse_pad(pad->type, pad->buttons, pad->axis);
    return true;
}
