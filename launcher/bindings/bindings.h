// Reads and changes the bindings that the launcher's pages show.
//
// Bindings are kept in files: keys in keybinds.ini, gamepads in input.ini next to it, and the program's own hotkeys in
// config.ini. Every change is written at once, and updates the model's labels. Players count from 1 here, as in the files, and
// rows are those of the pad. For other consoles, see consoles/binding_store.h.
#pragma once

#include "launcher/model/model.h"

struct LauncherGamepadInfo;

// A key is a scancode, 513 to 517 for a mouse button, or 0 for none.
enum PadBindingKind { PAD_BINDING_NONE, PAD_BINDING_BUTTON, PAD_BINDING_AXIS };

void launcher_binds_load(LauncherModel* model, const char* config_ini, const char* keybinds_ini);
void launcher_binds_refresh(LauncherModel* model); // updates the labels of all players
void launcher_binds_set_button(LauncherModel* model, int player, u32 row, u32 key);
void launcher_binds_set_button_slot(LauncherModel* model, int player, u32 row, u32 slot, u32 key);
void launcher_binds_set_pad_button(LauncherModel* model, int player, u32 row, int kind, int index, int sign);
void launcher_binds_reset_player(LauncherModel* model, int player);
// Saves the keys of all players, and updates the player's labels. Returns false if the keys couldn't be saved.
bool launcher_binds_save_psx_keyboard(LauncherModel* model, int player);
void launcher_binds_set_hotkey(LauncherModel* model, u32 hotkey, u32 keycode, u32 modifiers); // a keycode of 0 removes the key
void launcher_binds_reset_hotkey(LauncherModel* model, u32 hotkey);

// --- Gamepads and their saved layouts ---
int launcher_binds_psx_known_count();
bool launcher_binds_psx_known_at(int index, char* guid, int guid_size, char* name, int name_size);
bool launcher_binds_psx_name_is_custom(const char* guid); // returns whether the player chose the name

// Assigns gamepads to players, and notes which players' gamepads are connected. Call it every frame.
void launcher_binds_sync_psx_pad_sources(LauncherModel* model, const LauncherGamepadInfo* pads, int count);
void launcher_binds_hydrate_psx_pad_names(LauncherModel* model);
void launcher_binds_apply_psx_pad_profile(LauncherModel* model, int player_from_0);
// Saves the name and dead zone of the player's gamepad. Returns false if they couldn't be saved.
bool launcher_binds_save_psx_gamepad(LauncherModel* model, int player);
void launcher_binds_rename_psx_gamepad(LauncherModel* model, int player, const char* name);
void launcher_binds_delete_psx_gamepad(LauncherModel* model, int player);
void launcher_binds_prepare_psx_launch(LauncherModel* model, const LauncherGamepadInfo* pads, int count);

// --- INI files ---
// Sets one key and leaves every other line unchanged. Returns false if the file couldn't be read or written.
bool launcher_ini_kv_write(const char* path, const char* section, const char* key, const char* value);
