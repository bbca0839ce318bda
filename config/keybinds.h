// Keys and mouse buttons for each of five players; kept in keybinds.ini.
#pragma once

#include "common/types.h"
#include <string>

// Reads the folder's keybinds.ini, or creates it if it is missing. Bindings that aren't in the file stay as they are.
void psx_keybinds_init(const std::string& folder);
bool psx_keybinds_save(); // false: the file can't be read or written

// `keys` is SDL's keyboard state; players count from 1.
u16 psx_keybinds_pad_word(const bool* keys, int player);              // active low
void psx_keybinds_sticks(const bool* keys, int player, u8 sticks[4]); // changes only axes that a key pushes

bool psx_keybinds_uses_control(int player, int control); // a button or stick of the pad is bound to it

// --- Changing bindings. Rows are the pad's buttons and stick directions, named as in the file ---
int psx_keybinds_row(const std::string& name); // "cross", "ls_up"; -1: there is none
// Controls are scancodes, or 513 to 517 for mouse buttons. 0: none, also if there is no such player or row.
int psx_keybinds_control(int player, int row, bool alternate);
void psx_keybinds_bind(int player, int row, bool alternate, int control); // removes the control from the row's other binding
void psx_keybinds_reset_player(int player);
std::string psx_keybinds_control_name(int control);      // as in the file: the key's name on an American keyboard; "None" for 0
std::string psx_keybinds_control_label(int control);     // to be shown: the key's name on the player's own keyboard
int psx_keybinds_control_named(const std::string& name); // also "lshift", "RMB"; 0: there is none

// --- Bindings that replace a player's own during a session: one control per row, no alternates ---
enum { KEYBIND_ROWS = 24 };
bool psx_keybinds_set_session_player(int player, const i32* controls); // false: no such player, or control
void psx_keybinds_clear_session_players();

// --- Keys that mean something else for a while ---
// Ignores the control until it has been released.
void psx_keybinds_suppress_control(int player, int control);
void psx_keybinds_suppress_for_host(int control); // for all players: the key was used as a hotkey
void psx_keybinds_release_control(int player, int control);
// The keyboard state for the program's own hotkeys, without keys that psx_keybinds_suppress_control took from the first player.
void psx_keybinds_host_keys(const bool* keys, bool out[512]);
