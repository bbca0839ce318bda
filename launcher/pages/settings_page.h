// The settings page, with its panels in one column or two.
#pragma once

#include "launcher/model/model.h"
#include "launcher/theme.h"

void draw_settings(LauncherModel* model, const LauncherTheme& theme, int width);

void panel_video_draw(LauncherModel* model, const LauncherTheme* theme);
void panel_audio_draw(LauncherModel* model, const LauncherTheme* theme);
bool avail_input(const LauncherModel* model);
void panel_input_draw(LauncherModel* model, const LauncherTheme* theme);
bool avail_system(const LauncherModel* model);
void panel_system_draw(LauncherModel* model, const LauncherTheme* theme);
constexpr u32 OPEN_MENU = 16;                  // the hotkey of the game menu
u32 shown_hotkeys(const LauncherModel* model); // returns one bit per hotkey
std::string hotkey_keys(const LauncherModel* model, u32 hotkey);
// Draws the hotkey's button, which shows its key and changes it.
void draw_hotkey(LauncherModel* model, const LauncherTheme& theme, u32 hotkey, const char* prompt, float width);
void panel_hotkeys_draw(LauncherModel* model, const LauncherTheme* theme);
bool avail_identity(const LauncherModel* model);
void panel_identity_draw(LauncherModel* model, const LauncherTheme* theme);
