// What a game does with a JogCon's motor, felt on the player's steering wheel. Off until the title or the player wants it.
#pragma once

#include "common/types.h"

struct SDL_Gamepad;

struct WheelSettings { // the title's defaults
    bool on = false;
    bool inverted = false; // pushes go the other way
};
void wheel_force_configure(const WheelSettings& settings);
void psx_jogcon_ffb_set_player_enabled(bool on); // overrides the title
extern bool g_jogcon_ffb, g_jogcon_ffb_invert;   // in effect: the player's choice, or else the title's

struct PsxJogconFfb {
    i16 force = 0;  // a push; above 0 to the right
    i16 spring = 0; // a pull back to the middle
    bool operator==(const PsxJogconFfb&) const = default;
};
PsxJogconFfb jogcon_force(u8 command, u8 strength); // for the bytes that the game sent

void wheel_force_frame(int port, SDL_Gamepad* gamepad,
                       bool traced); // once per guest frame; null: no gamepad there
void wheel_force_close(int port);    // before its gamepad closes
