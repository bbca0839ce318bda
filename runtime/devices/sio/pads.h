// The host's side of the two controllers: what they are, what is pressed, and what the game does with their motors. New
// buttons and sticks reach the game with its next packet.
//
// Ports are 0 and 1. Other ports are ignored, and are read as a pad on which nothing is pressed.
#pragma once

#include "common/types.h"
#include "runtime/include/pad_buttons.h"

enum PsxPadType : u8 { PAD_DIGITAL, PAD_ANALOG, PAD_JOGCON, PAD_NEGCON };

// One frame of a controller, as the input layer provides it. Sticks range from 0 (left or up) to 255, and are at 0x80 in the
// middle.
struct PsxNetPad {
    u16 buttons = PAD_NO_BUTTONS;
    u8 axis[4] = {0x80, 0x80, 0x80, 0x80}; // left x and y, right x and y; of a NeGcon: twist, L, I, II
    u8 type = PAD_DIGITAL;
    u8 valid = 0;
};
void psx_pad_apply_to_sio(int port, const PsxNetPad* pad);

// --- What is plugged in ---
void sio_set_pad_connected(int port, bool connected);
bool sio_get_pad_connected(int port);
// Sets whether the pad accepts configuration commands. Otherwise, it only answers reads, like the first model.
void sio_set_pad_config_capable(int port, bool capable);
// Both functions change the type of a pad. sio_set_pad_type is for start-up: it takes effect at once, even in the middle of a
// packet. During play, use sio_request_pad_type, which waits for the end of the packet, and for as long as the game has locked
// the mode.
void sio_set_pad_type(int port, u32 type, u8 lx, u8 ly, u8 rx, u8 ry);
void sio_request_pad_type(int port, u32 type);
u32 sio_get_pad_analog(int port); // returns the pad's current type
bool sio_get_pad_mode_locked(int port);

// --- What is pressed ---
void sio_set_pad_state_slot(int port, u16 buttons);
void sio_set_pad_sticks(int port, u8 lx, u8 ly, u8 rx, u8 ry);
void sio_set_pad_negcon(int port, u8 i, u8 ii, u8 l);
int sio_get_pad_buttons_slot(int port); // -1 for other ports
void sio_get_pad_sticks(int port, u8 out[4]);
void sio_get_pad_negcon(int port, u8 out[3]); // I, II, L

// --- What the game does with the motors ---
u8 sio_get_pad_rumble(int port, u8* small, u8* large); // returns the large motor's strength
u8 sio_get_pad_jogcon_motor(int port, u8* command, u8* strength);

// --- Odds and ends ---
// Makes pads answer configuration commands even outside configuration mode.
void sio_set_legacy_cfg(bool on);
void sio_netplay_canonicalize_session_pads(); // plugs in two digital pads at rest, the same on every machine

// Multitaps aren't supported. Only the setting whether their pads would be analog is stored.
inline bool sio_get_multitap() { return false; }
inline bool sio_pad_on_multitap(int) { return false; }
void sio_set_multitap_analog(bool on);
bool sio_get_multitap_analog();
