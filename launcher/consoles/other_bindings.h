// Bindings that only some consoles have. The functions do nothing for the others. Players count from 1.
#pragma once

#include "launcher/model/model.h"

struct LauncherGamepadInfo;

// --- Any console: the names and layouts that it keeps for each gamepad ---
struct ConsoleGamepads {
    bool (*save)(LauncherModel* model, int player); // returns false if the names and layouts couldn't be saved
    void (*rename)(LauncherModel* model, int player, const char* name);
    void (*remove)(LauncherModel* model, int player);
};
// Returns null if the console keeps no names and layouts for gamepads.
const ConsoleGamepads* console_gamepads(const LauncherModel* model);

// --- NES: light gun, and the keys of a camera ---
void launcher_binds_set_zapper(LauncherModel* model, bool mouse, bool crosshair);
// Updates the labels of the camera's keys, and the light gun's settings.
void launcher_binds_refresh_camera(LauncherModel* model);
void launcher_binds_set_camera(LauncherModel* model, u32 action, u32 key);
void launcher_binds_reset_camera(LauncherModel* model);

// --- Consoles with generic bindings: called by their programs, not by the launcher ---
// Returns the held buttons as a Super Nintendo sends them, in 12 bits: B Y Select Start Up Down Left Right A X L R. `held` is
// what SDL_GetKeyboardState returns. GENERIC_BINDINGS.load must have read the keys.
u32 tovelui_keybinds_read_player(const bool* held, int player);

// --- SNES: gamepad layouts are in config.ini ---
void launcher_binds_hydrate_snes_pad_names(LauncherModel* model, const LauncherGamepadInfo* pads, int count);
bool launcher_binds_snes_profile_exists(const LauncherModel* model, int player);
void launcher_binds_apply_snes_pad_profile(LauncherModel* model, int player);
bool launcher_binds_save_snes_gamepad(LauncherModel* model, int player);
void launcher_binds_rename_snes_gamepad(LauncherModel* model, int player, const char* name);
void launcher_binds_delete_snes_gamepad(LauncherModel* model, int player);

// --- N64: in input.ini ---
bool launcher_binds_save_n64_gamepad(LauncherModel* model, int player);
void launcher_binds_rename_n64_gamepad(LauncherModel* model, int player, const char* name);
void launcher_binds_delete_n64_gamepad(LauncherModel* model, int player);
