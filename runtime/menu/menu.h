// The in-game menu, as start-up and the frame loop see it.
#pragma once

#include "config/user_settings.h"
#include "runtime/window/menu_host.h"

#include <string>

// --- Start-up ---
struct MenuOptions {
    std::string folder;                                       // the program's, with assets, config.ini and the bindings
    PSXTovelV4::SettingsFiles settings;                       // empty: nothing is saved
    PsxHostVideoSettings video = {0, 0, 0, 1, 1, 0, 0, 1000}; // what the program runs with
};
// Call once there is a window. Attaches the chosen provider's menu, else our own; PSX_OVERLAY=0 disables both.
void tovel_overlay_setup(const MenuOptions& options);
void menu_detach(); // before the window closes

// --- Once per guest frame ---
void host_pause_service(); // does what the menu asked for

std::string psx_debug_menu_host_json(); // members of an object, for debuggers
