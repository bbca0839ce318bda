// The in-game menu, as start-up and the frame loop use it.
#pragma once

#include "config/user_settings.h"
#include "runtime/window/menu_host.h"

#include <string>

// --- Start-up ---
struct MenuOptions {
    std::string folder;                                       // the program's folder, with assets, config.ini and the bindings
    PSXTovelV4::SettingsFiles settings;                       // files for the settings; if empty, nothing is saved
    PsxHostVideoSettings video = {0, 0, 0, 1, 1, 0, 0, 1000}; // the settings that the program runs with
};
// Sets up the in-game menu. Call once there is a window. Uses the menu of the chosen provider, or else our own.
// PSX_OVERLAY=0 disables both.
void tovel_overlay_setup(const MenuOptions& options);
void menu_detach(); // call before the window is closed

// --- Once per guest frame ---
void host_pause_service(); // carries out what the menu has requested

std::string psx_debug_menu_host_json(); // returns members of a JSON object, for debuggers
