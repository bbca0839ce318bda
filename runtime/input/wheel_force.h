// Plays the effects of a JogCon's motor on the player's steering wheel. Off unless the title or the player turns it on.
#pragma once

#include "common/types.h"

struct SDL_Gamepad;

struct WheelSettings { // the title's defaults
    bool on = false;
    bool inverted = false; // the wheel is pushed in the opposite direction
};
void wheel_force_configure(const WheelSettings& settings);
void psx_jogcon_ffb_set_player_enabled(bool on); // overrides the title's setting
extern bool g_jogcon_ffb, g_jogcon_ffb_invert;   // settings in effect; the player can only choose the first one

struct PsxJogconFfb {
    i16 force = 0;  // a constant push; positive values push to the right
    i16 spring = 0; // a pull back to the middle
    bool operator==(const PsxJogconFfb&) const = default;
};
// Converts the bytes that the game has sent to the JogCon.
PsxJogconFfb jogcon_force(u8 command, u8 strength);

// Call once per guest frame. `gamepad` is null if the port has none.
void wheel_force_frame(int port, SDL_Gamepad* gamepad, bool traced);
void wheel_force_close(int port); // call before the gamepad is closed
