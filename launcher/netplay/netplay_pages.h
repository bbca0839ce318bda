// Playing over the net: the way there, lobbies, the room before a match, and chat. All of it works against the session layer
// that the host supplies (netplay_layer.h); without one nothing here is ever shown.
#pragma once

#include "launcher/model/model.h"
#include "launcher/theme.h"

void netplay_follow_room(LauncherModel* model); // every frame: the view goes where the layer says the player is

// --- Views ---
void draw_netplay_mode_page(LauncherModel* model, const LauncherTheme& theme, int width);
void draw_sign_in(LauncherModel* model, const LauncherTheme& theme, int width);
void draw_netplay(LauncherModel* model, const LauncherTheme& theme, int width); // the lobbies
void draw_lobby(LauncherModel* model, const LauncherTheme& theme, int width);   // the room

// --- Around them ---
bool netplay_shows_name(const LauncherModel* model); // in the window's head
void draw_netplay_name_button(LauncherModel* model, float width, float height);
bool draw_netplay_footer(LauncherModel* model,
                         const LauncherTheme& theme); // false: this view has the usual one
void draw_netplay_dialogs(LauncherModel* model, const LauncherTheme& theme);
