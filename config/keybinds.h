// What the keys and the mouse's buttons mean, for each of five players; kept in keybinds.ini.
#pragma once

#include "common/types.h"
#include <string>

// Reads the file from the folder over what is bound already, or writes it when it is missing.
void psx_keybinds_init(const std::string& folder);
bool psx_keybinds_save(); // false: the file can't be read or written

// `keys` is SDL's keyboard state; players count from 1.
u16 psx_keybinds_pad_word(const bool* keys, int player);              // active low
void psx_keybinds_sticks(const bool* keys, int player, u8 sticks[4]); // changes only what keys push

bool psx_keybinds_uses_control(int player, int control); // something of the pad is bound to it

// --- Changing them: rows are the pad's, by their names in the file ---
int psx_keybinds_row(const std::string& name); // "cross", "ls_up"; -1: there is none
// Controls are scancodes, and 513 to 517 for the mouse's buttons; 0: none. Players and rows that aren't there have none.
int psx_keybinds_control(int player, int row, bool alternate);
void psx_keybinds_bind(int player, int row, bool alternate, int control); // nothing is bound twice to one row
void psx_keybinds_reset_player(int player);
std::string psx_keybinds_control_name(int control);      // as in the file: a key's on an American keyboard. "None" for 0
std::string psx_keybinds_control_label(int control);     // for the player: what his own keyboard writes on that key
int psx_keybinds_control_named(const std::string& name); // also "lshift", "RMB"; 0: there is none

// --- For the length of a session: keys by the rows' order, in place of a player's own, with no alternates ---
enum { KEYBIND_ROWS = 24 };
bool psx_keybinds_set_session_player(int player, const i32* controls); // false: no such player, or control
void psx_keybinds_clear_session_players();

// --- Keys that mean something else for a while ---
// A control that is held when it is suppressed counts again only after it was let go.
void psx_keybinds_suppress_control(int player, int control);
void psx_keybinds_suppress_for_host(int control); // for all players: the key does something else already
void psx_keybinds_release_control(int player, int control);
// The keyboard state without what somebody else has from the first player, for the host's own keys.
void psx_keybinds_host_keys(const bool* keys, bool out[512]);
