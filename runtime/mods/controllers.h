// What mods do to the console's two controllers: bring one of their own, or change what the game is about to see. Set while
// a plugin is activated, and gone with the next start; what was held is let go then.
#pragma once

#include "runtime/include/plugin_api.h"

// --- The input layer calls these ---
void mod_add_rumble(u32 player, u8* small, u8* large); // to what the game wants; once a frame
extern int g_mod_controller_mode_override[2];          // -1: none
struct ModControllerPolicy {
    PSXModControllerPolicy choose; // null: there is no policy
    u32 initial_mode;
    bool config_capable;
};
const ModControllerPolicy& mod_controller_policy(u32 player);
u32 mod_controller_choose_mode(const PSXModControllerPolicyQuery& query); // the current one when nobody cares
void mod_controller_source_begin_frame();
bool mod_controller_source_present(u32 player);
bool mod_controller_source_connected(u32 player);
// `released`: a source is gone, and this is its last word.
bool mod_controller_source_sample(u32 player, PSXModControllerState* state, bool* released);
u32 mod_pad_transform_initial_type(u32 player); // 0xFFFFFFFF: nobody cares
// What the game is to see; `previous` goes on when the plugin has nothing to say. False: there is no transform.
bool mod_pad_transform_run(u32 player, const PSXModPadFrame* frame, const PSXModPadOutput* previous, PSXModPadOutput* out);
void mod_controllers_reset();
