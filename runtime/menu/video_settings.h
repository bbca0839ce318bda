// The picture's settings as the player changes them while a game runs: what can act at once does, the rest when the
// program starts again. Either way it is kept in settings.toml.
#pragma once

#include "config/user_settings.h"
#include "runtime/menu/menu_host.h"

#include <string>

// Start-up: what the program runs with, and where the player's choices are kept, if at all. The window's fullscreen
// mode is asked of the window.
void video_settings_start(const PsxHostVideoSettings& running, const PSXTovelV4::SettingsFiles& files);

void psx_video_current(PsxHostVideoSettings* out);
// Returns the restart bits that are left.
u32 psx_video_apply_live(const PsxHostVideoSettings* requested);
// What a request would leave to a restart, without doing anything.
u32 video_restart_bits_for(const PsxHostVideoSettings& requested);

void tell_unsaved(const std::string& why);  // the player, that a change is for this run only
void keep_volume();                         // in settings.toml too, if it has changed
void keep_fullscreen();                     // the same
void keep_window_size();                    // the same
void keep_pause_in_menu();                  // the same for g_pause_in_menu
void keep_disc(int disc, const char* path); // of a title's several discs: the next start begins with it

// From fullscreen to the window and back.
bool video_toggle_fullscreen(bool* is_fullscreen); // false: it failed
