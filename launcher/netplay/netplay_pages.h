// The pages for playing over the net: signing in, lobbies, the room before a match, and chat. All of them use the session layer
// that the host supplies (netplay_layer.h), and none is shown without it.
#pragma once

#include "launcher/model/model.h"
#include "launcher/theme.h"

// Call every frame. Switches to the view that matches where the player is in the session layer.
void netplay_follow_room(LauncherModel* model);

// --- Views ---
void draw_netplay_mode_page(LauncherModel* model, const LauncherTheme& theme, int width);
void draw_sign_in(LauncherModel* model, const LauncherTheme& theme, int width);
void draw_netplay(LauncherModel* model, const LauncherTheme& theme, int width); // draws the lobbies
void draw_lobby(LauncherModel* model, const LauncherTheme& theme, int width);   // draws the room

// --- Around them ---
bool netplay_shows_name(const LauncherModel* model); // returns whether the window's header shows the player's name
void draw_netplay_name_button(LauncherModel* model, float width, float height);
// Returns a short list of the room's mods for the window's header, such as "Mods: Night +2 more".
std::string room_mods_summary(const LauncherModel* model);
// Returns false if this view has the default footer.
bool draw_netplay_footer(LauncherModel* model, const LauncherTheme& theme);
void draw_netplay_dialogs(LauncherModel* model, const LauncherTheme& theme);
