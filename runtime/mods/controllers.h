// Mods can supply a controller of their own, or change a player's input before the game sees it. Plugins set this up when they
// are activated. The next activation resets everything and releases all buttons that were held.
#pragma once

#include "runtime/include/plugin_api.h"

// --- The input layer calls these ---
// Adds a mod's rumble to the game's own. Call once per frame.
void mod_add_rumble(u32 player, u8* small, u8* large);
extern int g_mod_controller_mode_override[2]; // -1 if there is no override
extern u32 g_mod_direct_shortcuts;            // a bit for each shortcut that works without Back
struct ModControllerPolicy {
    PSXModControllerPolicy choose; // null if there is no policy
    u32 initial_mode;
    bool config_capable;
};
const ModControllerPolicy& mod_controller_policy(u32 player);
// Returns the mode that the policy chooses, or the current mode if there is no policy.
u32 mod_controller_choose_mode(const PSXModControllerPolicyQuery& query);
void mod_controller_source_begin_frame();
bool mod_controller_source_present(u32 player);
bool mod_controller_source_connected(u32 player);
// Reads the state of a mod's controller. Sets `released` if the controller is gone, and this state releases the buttons that it
// held. Returns false if the player has no such controller.
bool mod_controller_source_sample(u32 player, PSXModControllerState* state, bool* released);
u32 mod_pad_transform_initial_type(u32 player); // returns 0xFFFFFFFF if there is no transform
// Lets the plugin transform a frame of input. If the plugin doesn't change anything, the result is `previous`, or else the
// frame itself. Returns false if there is no transform. The first call after a transform was removed still returns true, and
// releases all buttons.
bool mod_pad_transform_run(u32 player, const PSXModPadFrame* frame, const PSXModPadOutput* previous, PSXModPadOutput* out);
void mod_controllers_reset();
