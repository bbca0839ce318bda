// Video settings that the player changes while a game runs. They take effect at once if possible, else after a restart, and are
// saved in settings.toml either way.
#pragma once

#include "config/user_settings.h"
#include "runtime/window/menu_host.h"

#include <string>

// Call at start-up with the settings in effect, and the files that the player's choices are saved in, if any. The fullscreen
// mode is read from the window.
void video_settings_start(const PsxHostVideoSettings& running, const PSXTovelV4::SettingsFiles& files);

void psx_video_current(PsxHostVideoSettings* out);
// Returns what still needs a restart, as VIDEO_RESTART_... bits.
u32 psx_video_apply_live(const PsxHostVideoSettings* requested);
// The same without changing anything.
u32 video_restart_bits_for(const PsxHostVideoSettings& requested);

void warn_unsaved(const std::string& why);  // warns that a change is for this run only
void keep_volume();                         // saves it in settings.toml if it has changed
void keep_fullscreen();                     // the same
void keep_window_size();                    // the same
void keep_pause_in_menu();                  // the same for g_pause_in_menu
void keep_disc(int disc, const char* path); // for titles with several discs: the next run starts with this one

// Returns false if it failed.
bool video_toggle_fullscreen(bool* is_fullscreen);
