// Players' input devices, and the memory cards. Players, rows and slots count from 0. For the files with bindings, see
// bindings.h.
#pragma once

#include "launcher/model/model.h"

// --- Players ---
int launcher_model_visible_player_count(const LauncherModel* model);
u32 launcher_model_active_button_count(const LauncherModel* model, int player);
void launcher_model_cycle_player_src(LauncherModel* model, int player);
std::string launcher_model_player_src_label(const LauncherModel* model, int player);
// A negative source means none. `pad_id` is SDL's, or 0 while the gamepad isn't connected; strings may be null.
void launcher_model_set_source(LauncherModel* model, int player, int source, int pad_id, const char* name, const char* guid);
void launcher_model_set_pad_mode(LauncherModel* model, int player, int type); // only for the first two players
void launcher_model_set_deadzone(LauncherModel* model, int player, int percent);
void launcher_model_deadzone_delta(LauncherModel* model, int player, int delta);
void launcher_model_cycle_deadzone_pct(LauncherModel* model); // one setting for the first two players
std::string launcher_model_deadzone_pct_label(const LauncherModel* model);

void launcher_model_set_mouse_source(LauncherModel* model, bool on); // for the first player
void launcher_model_set_mouse_sensitivity(LauncherModel* model, float value);
void launcher_model_toggle_mouse_invert_x(LauncherModel* model);
void launcher_model_toggle_mouse_invert_y(LauncherModel* model);
void launcher_model_set_mouse_bind(LauncherModel* model, int button, int row); // -1: none
void launcher_model_set_gyro_sensitivity(LauncherModel* model, float value);

bool launcher_model_multitap_available(const LauncherModel* model);
bool launcher_model_multitap_enabled(const LauncherModel* model);
void launcher_model_toggle_multitap(LauncherModel* model);
bool launcher_model_multitap_analog_available(const LauncherModel* model);
bool launcher_model_multitap_analog_enabled(const LauncherModel* model);
void launcher_model_toggle_multitap_analog(LauncherModel* model);
int launcher_model_netplay_room_max_players(const LauncherModel* model, bool hosting);

// --- Captures: the pages start them, and the front end passes on the next key or button ---
// Return 1, or the number of rows if `row` is invalid.
u32 launcher_model_begin_capture(LauncherModel* model, u32 row);
u32 launcher_model_begin_capture_slot(LauncherModel* model, u32 row, u32 slot);
u32 launcher_model_begin_pad_capture(LauncherModel* model, u32 row);
void launcher_model_begin_map_all(LauncherModel* model); // for config_player
void launcher_model_map_all_advance(LauncherModel* model);
void launcher_model_begin_assist_capture(LauncherModel* model, u32 shortcut, bool pad);
// Store what was captured for a host shortcut. Captures for a player's pad go to bindings.h.
void launcher_model_set_captured_key(LauncherModel* model, int scancode);
void launcher_model_set_captured_pad(LauncherModel* model, int code);
void launcher_model_cancel_capture(LauncherModel* model);
void launcher_model_begin_hk_capture(LauncherModel* model, u32 hotkey);
void launcher_model_cancel_hk_capture(LauncherModel* model);

// A gamepad input as one number: 0 none; 1 to 99 button + 1; 100 to 999 (axis + 50) * 2, plus 1 for the positive direction;
// from 1000 on a mask of buttons that are held together.
int launcher_model_assist_pad_button_capture_binding(const LauncherModel* model, int shortcut, u32 button);
void launcher_model_reset_assist_bindings(LauncherModel* model);

// --- Memory cards: slots 0 and 1 ---
void launcher_model_set_memcard_path(LauncherModel* model, int slot, const char* path);
void launcher_model_new_memcard(LauncherModel* model, int slot, const char* path); // writes an empty one
void launcher_model_toggle_memcard(LauncherModel* model, int slot);
u32 launcher_model_memcard_blocks_used(const LauncherModel* model, int slot); // bit n: block n + 1
