// Lets the host set the state of the controllers, and read it back.
#include "runtime/devices/sio/sio_local.h"

#include <algorithm>
#include <cstring>

static bool s_multitap_analog;

void sio_set_multitap_analog(bool on) { s_multitap_analog = on; }
bool sio_get_multitap_analog() { return s_multitap_analog; }

static const SioPadPort s_no_pad; // returned for ports that don't exist

static SioPadPort* pad_at(int port) { return port == 0 || port == 1 ? &g_sio.pads[port] : nullptr; }
static const SioPadPort& read_pad(int port) {
    const SioPadPort* pad = pad_at(port);
    return pad ? *pad : s_no_pad;
}
static u8 known_type(u32 type) { return type > PAD_NEGCON ? u8(PAD_DIGITAL) : u8(type); }

static void stop_motors(SioPadPort& pad) { pad.small_motor = pad.large_motor = 0; }

// --- What is plugged in ---

void sio_set_pad_connected(int port, bool connected) {
    SioPadPort* pad = pad_at(port);
    if (!pad) return;
    pad->connected = connected;
    if (connected) return;
    stop_motors(*pad);
    pad->jogcon_steering = 0;
    pad->jogcon_command = pad->jogcon_strength = 0;
}
bool sio_get_pad_connected(int port) { return read_pad(port).connected; }

void sio_set_pad_config_capable(int port, bool capable) {
    SioPadPort* pad = pad_at(port);
    if (!pad) return;
    pad->config_capable = capable;
    if (capable) return;
    pad->in_config = false;
    stop_motors(*pad);
}

static void change_type(SioPadPort& pad, u8 type, u8 lx, u8 ly, u8 rx, u8 ry) {
    pad_commit_type(pad, type);
    pad.type_request = -1;
    pad.sticks[0] = lx, pad.sticks[1] = ly, pad.sticks[2] = rx, pad.sticks[3] = ry;
}

void sio_set_pad_type(int port, u32 type, u8 lx, u8 ly, u8 rx, u8 ry) {
    SioPadPort* pad = pad_at(port);
    if (!pad) return;
    if (type == PAD_JOGCON) pad->config_capable = true;
    change_type(*pad, known_type(type), lx, ly, rx, ry);
}

void sio_request_pad_type(int port, u32 type) {
    SioPadPort* pad = pad_at(port);
    if (!pad) return;
    if (type == PAD_JOGCON) pad->config_capable = true;
    pad->type_request = known_type(type) == pad->type ? i8(-1) : i8(known_type(type));
}

u32 sio_get_pad_analog(int port) { return read_pad(port).type; }
bool sio_get_pad_mode_locked(int port) { return read_pad(port).mode_locked; }

// --- What is pressed ---

void sio_set_pad_state_slot(int port, u16 buttons) {
    if (SioPadPort* pad = pad_at(port)) pad->buttons = buttons;
}
int sio_get_pad_buttons_slot(int port) { return pad_at(port) ? read_pad(port).buttons : -1; }

void sio_set_pad_sticks(int port, u8 lx, u8 ly, u8 rx, u8 ry) {
    if (SioPadPort* pad = pad_at(port)) pad->sticks[0] = lx, pad->sticks[1] = ly, pad->sticks[2] = rx, pad->sticks[3] = ry;
}
void sio_get_pad_sticks(int port, u8 out[4]) { memcpy(out, read_pad(port).sticks, 4); }

void sio_set_pad_negcon(int port, u8 i, u8 ii, u8 l) {
    if (SioPadPort* pad = pad_at(port)) pad->negcon[0] = i, pad->negcon[1] = ii, pad->negcon[2] = l;
}
void sio_get_pad_negcon(int port, u8 out[3]) { memcpy(out, read_pad(port).negcon, 3); }

void psx_pad_apply_to_sio(int port, const PsxNetPad* pad) {
    if (!pad || !pad_at(port)) return;
    const u8* axis = pad->axis;
    sio_set_pad_state_slot(port, pad->buttons);
    if (pad->type == PAD_NEGCON) {
        sio_set_pad_sticks(port, axis[0], 0x80, 0x80, 0x80);
        sio_set_pad_negcon(port, axis[2], axis[3], axis[1]);
    } else {
        sio_set_pad_sticks(port, axis[0], axis[1], axis[2], axis[3]);
        sio_set_pad_negcon(port, 0, 0, 0);
    }
    sio_request_pad_type(port, pad->type);
}

// --- What the game does with the motors ---

u8 sio_get_pad_rumble(int port, u8* small, u8* large) {
    const SioPadPort& pad = read_pad(port);
    *small = pad.connected ? pad.small_motor : 0;
    *large = pad.connected ? pad.large_motor : 0;
    return *large;
}

u8 sio_get_pad_jogcon_motor(int port, u8* command, u8* strength) {
    const SioPadPort& pad = read_pad(port);
    const bool turns = pad.connected && pad.type == PAD_JOGCON;
    *command = turns ? pad.jogcon_command : 0;
    *strength = turns ? pad.jogcon_strength : 0;
    return *strength;
}

// --- Sessions of several machines ---

void sio_netplay_canonicalize_session_pads() {
    pad_end_packet();
    g_sio.selected_slot = 0;
    if (g_sio.device == DEVICE_PAD) g_sio.device = DEVICE_NONE;
    for (SioPadPort& pad : g_sio.pads) {
        pad = {};
        pad.connected = true;
    }
}
