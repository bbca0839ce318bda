// The keys and mouse buttons of five players, which are kept in keybinds.ini.
#pragma once

#include "common/types.h"
#include <string>

// Reads the folder's keybinds.ini, or creates it if it is missing. Bindings that aren't in the file stay as they are.
void psx_keybinds_init(const std::string& folder);
// Writes the bindings to keybinds.ini. Returns false if the file can't be read or written.
bool psx_keybinds_save();

// Returns the pad's buttons, active low. `keys` is SDL's keyboard state, and players count from 1.
u16 psx_keybinds_pad_word(const bool* keys, int player);
// Sets the stick axes that a key pushes, and leaves the others as they are.
void psx_keybinds_sticks(const bool* keys, int player, u8 sticks[4]);

// Returns true if a button or stick of the player's pad is bound to the control.
bool psx_keybinds_uses_control(int player, int control);

// --- Changing bindings. Rows are the pad's buttons and stick directions, named as in the file ---

// Returns the row with a name such as "cross" or "ls_up", or -1 if there is none.
int psx_keybinds_row(const std::string& name);
// Returns the control that is bound to the row: a scancode, or 513 to 517 for mouse buttons. Returns 0 if nothing is bound, or
// if there is no such player or row.
int psx_keybinds_control(int player, int row, bool alternate);
// Binds the control to the row. If the row's other binding is the same control, that binding is removed.
void psx_keybinds_bind(int player, int row, bool alternate, int control);
void psx_keybinds_reset_player(int player);
// Returns the control's name in the file, which is the key's name on an American keyboard. Returns "None" for 0.
std::string psx_keybinds_control_name(int control);
// Returns the control's name to be shown, which is the key's name on the player's own keyboard.
std::string psx_keybinds_control_label(int control);
// Returns the control with this name, or 0 if there is none. Also accepts names such as "lshift" and "RMB".
int psx_keybinds_control_named(const std::string& name);

// --- Bindings that replace a player's own during a session: one control per row, no alternates ---
enum { KEYBIND_ROWS = 24 };
// Sets the player's bindings for the session. `controls` has one control for each row. Returns false if there is no such player
// or control.
bool psx_keybinds_set_session_player(int player, const i32* controls);
void psx_keybinds_clear_session_players();

// --- Keys that mean something else for a while ---
// Ignores the control for one player until it has been released.
void psx_keybinds_suppress_control(int player, int control);
// Ignores the control for all players until it has been released, because the key was used as a hotkey.
void psx_keybinds_suppress_for_host(int control);
void psx_keybinds_release_control(int player, int control);
// Copies the keyboard state for the program's own hotkeys, without the keys that
// psx_keybinds_suppress_control took from the first player.
void psx_keybinds_host_keys(const bool* keys, bool out[512]);
