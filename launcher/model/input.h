// The players' input devices, and the memory cards. Players, rows and slots count from 0. bindings.h handles the files with
// bindings.
#pragma once

#include "launcher/model/model.h"

// --- Players ---
int launcher_model_visible_player_count(const LauncherModel* model);
u32 launcher_model_active_button_count(const LauncherModel* model, int player);
void launcher_model_cycle_player_src(LauncherModel* model, int player);
std::string launcher_model_player_src_label(const LauncherModel* model, int player);
// Sets where a player's input comes from. A negative `source` means none. `pad_id` is SDL's id, or 0 while the gamepad isn't
// connected. The strings may be null.
void launcher_model_set_source(LauncherModel* model, int player, int source, int pad_id, const char* name, const char* guid);
void launcher_model_set_pad_mode(LauncherModel* model, int player, int type); // has no effect for players after the second
void launcher_model_set_deadzone(LauncherModel* model, int player, int percent);
void launcher_model_deadzone_delta(LauncherModel* model, int player, int delta);
void launcher_model_cycle_deadzone_pct(LauncherModel* model); // changes the first two players' dead zone together
std::string launcher_model_deadzone_pct_label(const LauncherModel* model);

void launcher_model_set_mouse_source(LauncherModel* model, bool on); // sets whether the first player uses the mouse
void launcher_model_set_mouse_sensitivity(LauncherModel* model, float value);
void launcher_model_toggle_mouse_invert_x(LauncherModel* model);
void launcher_model_toggle_mouse_invert_y(LauncherModel* model);
void launcher_model_set_mouse_bind(LauncherModel* model, int button, int row); // a row of -1 removes the binding
void launcher_model_set_gyro_sensitivity(LauncherModel* model, float value);

bool launcher_model_multitap_available(const LauncherModel* model);
bool launcher_model_multitap_enabled(const LauncherModel* model);
void launcher_model_toggle_multitap(LauncherModel* model);
bool launcher_model_multitap_analog_available(const LauncherModel* model);
bool launcher_model_multitap_analog_enabled(const LauncherModel* model);
void launcher_model_toggle_multitap_analog(LauncherModel* model);
int launcher_model_netplay_room_max_players(const LauncherModel* model, bool hosting);

// --- Captures: the pages start them, and the front end passes on the next key or button ---
// These functions return 1, or the number of rows if `row` is invalid.
u32 launcher_model_begin_capture(LauncherModel* model, u32 row);
u32 launcher_model_begin_capture_slot(LauncherModel* model, u32 row, u32 slot);
u32 launcher_model_begin_pad_capture(LauncherModel* model, u32 row);
void launcher_model_begin_map_all(LauncherModel* model); // binds all rows of config_player in turn
void launcher_model_map_all_advance(LauncherModel* model);
void launcher_model_begin_assist_capture(LauncherModel* model, u32 shortcut, bool pad);
// These functions store what was captured for a host shortcut. Captures for a player's pad go to bindings.h instead.
void launcher_model_set_captured_key(LauncherModel* model, int scancode);
void launcher_model_set_captured_pad(LauncherModel* model, int code);
void launcher_model_cancel_capture(LauncherModel* model);
void launcher_model_begin_hk_capture(LauncherModel* model, u32 hotkey);
void launcher_model_cancel_hk_capture(LauncherModel* model);

// A gamepad input is stored as one number. 0 is none. 1 to 99 is a button + 1. 100 to 999 is (axis + 50) * 2, plus 1 for the
// positive direction. From 1000 on, it is 1000 plus a mask of buttons that are held together.
int launcher_model_assist_pad_button_capture_binding(const LauncherModel* model, int shortcut, u32 button);
void launcher_model_reset_assist_bindings(LauncherModel* model);

// --- Memory cards: slots 0 and 1 ---
void launcher_model_set_memcard_path(LauncherModel* model, int slot, const char* path);
void launcher_model_new_memcard(LauncherModel* model, int slot, const char* path); // writes an empty card
void launcher_model_toggle_memcard(LauncherModel* model, int slot);
u32 launcher_model_memcard_blocks_used(const LauncherModel* model, int slot); // bit n is set if block n + 1 is used
