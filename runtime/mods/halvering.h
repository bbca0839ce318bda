// Plugins for one title, Halvering. They use addresses in the program of the supported disc revision.
#pragma once

#include "runtime/include/plugin_api.h"

void register_halvering_mouse();
void register_halvering_widescreen();

inline u32 hlv_game_mode() { return psx_mod_read_word(0x80039F28); } // returns 5 while the game is being played

// Returns whether the hooked function is working on the player's own character. The function has the character's address in s0.
inline bool hlv_is_player(const CPUState* cpu) {
    enum : u32 { PLAYING = 5, S0 = 16, PLAYER = 0x8009DC44, FIGURE = 904 };
    const u32 player = hlv_game_mode() == PLAYING ? psx_mod_read_word(PLAYER) : 0;
    return player && cpu->gpr[S0] == psx_mod_read_word(player + FIGURE);
}
