// The pages for playing over the net: signing in, lobbies, the room before a match, and chat. They all use the session layer
// that the host supplies (netplay_layer.h), and are never shown without one.
#pragma once

#include "launcher/model/model.h"
#include "launcher/theme.h"

void netplay_follow_room(LauncherModel* model); // every frame: switches to the view where the layer says the player is

// --- Views ---
void draw_netplay_mode_page(LauncherModel* model, const LauncherTheme& theme, int width);
void draw_sign_in(LauncherModel* model, const LauncherTheme& theme, int width);
void draw_netplay(LauncherModel* model, const LauncherTheme& theme, int width); // the lobbies
void draw_lobby(LauncherModel* model, const LauncherTheme& theme, int width);   // the room

// --- Around them ---
bool netplay_shows_name(const LauncherModel* model); // in the window's header
void draw_netplay_name_button(LauncherModel* model, float width, float height);
std::string room_mods_summary(const LauncherModel* model); // for the same place in a room: "Mods: Night +2 more"
bool draw_netplay_footer(LauncherModel* model,
                         const LauncherTheme& theme); // false: this view has the default footer
void draw_netplay_dialogs(LauncherModel* model, const LauncherTheme& theme);
