// The in-game menu and the pauses, as start-up and the frame loop see them.
#pragma once

#include "config/user_settings.h"
#include "runtime/menu/menu_host.h"

#include <SDL3/SDL_events.h>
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
// Pauses the guest while a menu is open, or something else requires it. False: the run is to end.
bool host_pause_loops();
void host_wait_for_card(); // pauses while a card's drive doesn't answer
// Passes the event to an open menu while something else blocks the guest. False: no menu is open.
bool host_pause_event(const SDL_Event& event);
extern void (*g_host_pause_round)(); // called repeatedly during a pause, for development tools; may be null

std::string psx_debug_menu_host_json(); // members of an object, for debuggers
