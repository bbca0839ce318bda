// Video settings that the player changes while a game runs. If possible, a change takes effect at once; otherwise it does after
// a restart. It is saved in settings.toml in both cases.
#pragma once

#include "config/user_settings.h"
#include "runtime/window/menu_host.h"

#include <string>

// Call at start-up with the settings in effect, and the files that the player's choices are saved in, if any. The fullscreen
// mode is read from the window.
void video_settings_start(const PsxHostVideoSettings& running, const PSXTovelV4::SettingsFiles& files);

void psx_video_current(PsxHostVideoSettings* out);
// Applies what can change while the game runs. Returns VIDEO_RESTART_... bits for the changes that need a restart, and
// VIDEO_REFUSED_LIVE if netplay has prevented a change.
u32 psx_video_apply_live(const PsxHostVideoSettings* requested);
// Returns the VIDEO_RESTART_... bits for these settings, without changing anything.
u32 video_restart_bits_for(const PsxHostVideoSettings& requested);

void warn_unsaved(const std::string& why); // tells the player that a change only applies to this run
void keep_volume();                        // saves the volume in settings.toml if it has changed
void keep_fullscreen();                    // saves the fullscreen mode if it has changed
void keep_window_size();                   // saves the window's size if it has changed
void keep_pause_in_menu();                 // saves g_pause_in_menu if it has changed
// Saves the number of the mounted disc, for titles with several discs. The next run starts with that disc.
void keep_disc(int disc, const char* path);

// Switches between fullscreen and window. Returns false on failure.
bool video_toggle_fullscreen(bool* is_fullscreen);
