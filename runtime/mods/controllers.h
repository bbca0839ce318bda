// What mods do to the console's two controllers: supply one of their own, or change the input before the game sees it. Plugins
// set this up when they are activated; the next activation resets it and releases what was held.
#pragma once

#include "runtime/include/plugin_api.h"

// --- The input layer calls these ---
void mod_add_rumble(u32 player, u8* small, u8* large); // adds to the game's own rumble; once a frame
extern int g_mod_controller_mode_override[2];          // -1: none
extern u32 g_mod_direct_shortcuts;                     // shortcuts, as bits, that work without Back
struct ModControllerPolicy {
    PSXModControllerPolicy choose; // null: there is no policy
    u32 initial_mode;
    bool config_capable;
};
const ModControllerPolicy& mod_controller_policy(u32 player);
u32 mod_controller_choose_mode(const PSXModControllerPolicyQuery& query); // the current one if there is no policy
void mod_controller_source_begin_frame();
bool mod_controller_source_present(u32 player);
bool mod_controller_source_connected(u32 player);
// `released`: the source is gone, and this state releases the buttons that it held.
bool mod_controller_source_sample(u32 player, PSXModControllerState* state, bool* released);
u32 mod_pad_transform_initial_type(u32 player); // 0xFFFFFFFF: there is no transform
// Computes what the game sees: `previous`, or else the frame, if the plugin returns nothing. False: there is no transform.
bool mod_pad_transform_run(u32 player, const PSXModPadFrame* frame, const PSXModPadOutput* previous, PSXModPadOutput* out);
void mod_controllers_reset();
