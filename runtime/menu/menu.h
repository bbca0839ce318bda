// The in-game menu and the pauses, as start-up and the frame loop see them.
#pragma once

#include "config/user_settings.h"
#include "runtime/menu/menu_host.h"

#include <SDL3/SDL_events.h>
#include <string>

// --- Start-up ---
struct MenuOptions {
    std::string folder;                 // beside the program: assets, config.ini and the bindings lie there
    PSXTovelV4::SettingsFiles settings; // none: nothing is kept
    PsxHostVideoSettings video = {0, 0, 0, 1, 1, 0, 0, 1000}; // what the program runs with
};
// Once there is a window. Shows the chosen provider's menu, else our own; PSX_OVERLAY=0 leaves both out.
void tovel_overlay_setup(const MenuOptions& options);
void menu_detach(); // before the window closes

// --- Once per guest frame ---
void host_pause_service(); // does what the menu asked for
// Holds the guest for as long as a menu or something else wants that. False: the player wants the run to end.
bool host_pause_loops();
void host_wait_for_card(); // whose drive doesn't answer
// For an open menu while something else holds the guest. False: there is none.
bool host_pause_event(const SDL_Event& event);
extern void (*g_host_pause_round)(); // again and again meanwhile, for development tools; null: there is none

std::string psx_debug_menu_host_json(); // members of an object, for debuggers
