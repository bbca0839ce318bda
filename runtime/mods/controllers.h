// What mods do to the console's two controllers: bring one of their own, or change what the game is about to see. Set while
// a plugin is activated, and gone with the next start; what was held is let go then.
#pragma once

#include "common/types.h"

// The first field of each record is its size, so that nobody writes into another version's. Buttons and axes are as in
// runtime/devices/sio/pads.h.

// --- A controller that no device stands for: asked once a frame. 0: nothing is pressed ---
struct PSXModControllerState {
    u32 struct_size = sizeof(PSXModControllerState);
    u32 buttons = 0xFFFF;
    u32 lx = 0x80, ly = 0x80, rx = 0x80, ry = 0x80;
    u32 analog = 1;
};
using PSXModControllerSource = int (*)(PSXModControllerState* state);

int psx_mod_set_controller_source(u32 player, PSXModControllerSource source); // null removes
int psx_mod_set_controller_source_connected(u32 player, u32 connected);       // unplugs it, or plugs it in

// --- Between the device and the game ---
struct PSXModPadFrame {
    u32 struct_size = sizeof(PSXModPadFrame);
    u32 player, buttons;
    u32 lx, ly, rx, ry;
    u32 type;   // PsxPadType
    u32 flags;  // PadFrameFlag
    u32 l2, r2; // how far the gamepad's triggers are pulled, to 255
};
enum PadFrameFlag : u32 { PAD_FRAME_GAMEPAD = 1, PAD_FRAME_L2 = 2, PAD_FRAME_R2 = 4, PAD_FRAME_SOURCE = 8 };

struct PSXModPadOutput {
    u32 struct_size = sizeof(PSXModPadOutput);
    u32 buttons = 0xFFFF;
    u32 type = 0;
    u32 lx = 0x80, ly = 0x80, rx = 0x80, ry = 0x80; // of a NeGcon, lx is the twist
    u32 negcon[3] = {};                             // its buttons I, II and L, as far as they are pressed
};

struct PSXModPadTransform {
    u32 struct_size = sizeof(PSXModPadTransform);
    u32 allowed_types; // a bit for each PsxPadType that may come out
    u32 initial_type;  // that the game finds at the start
    u32 reserved = 0;
    // 0: `out` stays what it was
    int (*transform)(const PSXModPadFrame* in, PSXModPadOutput* out, const PSXModPadTransform* self,
                     u32 player);
};
int psx_mod_set_pad_transform(u32 player, const PSXModPadTransform* transform); // null removes

// What kind of pad the player's device is to the game, whatever was chosen: 1 analog, 2 digital.
int psx_mod_set_controller_mode_override(u32 player, u32 mode);

// --- The same, decided anew in every frame ---
struct PSXModControllerPolicyQuery {
    u32 struct_size = sizeof(PSXModControllerPolicyQuery);
    u32 player, port;               // the one counts from 1, the other from 0
    u32 default_mode, current_mode; // 1 analog, 2 digital
    u32 stick_is_used;              // the gamepad's left one
    u32 directions_are_used;        // the buttons, on whatever device
    u32 buttons, lx, ly, rx, ry;
};
using PSXModControllerPolicy = u32 (*)(const PSXModControllerPolicyQuery* query); // gives the mode
// `config_capable`: a digital pad understands the commands that would change its mode, too.
int psx_mod_set_controller_presentation_policy(u32 player, PSXModControllerPolicy policy, u32 initial_mode,
                                               int config_capable);

// --- The player's gamepad ---
int psx_mod_set_host_rumble(u32 player, int on, u32 level); // its small motor and its large one, for eight frames
// One of the host's shortcuts (HotkeyShortcut): where it is a single button, that one is enough, and the game loses it.
int psx_mod_allow_direct_shortcut(u32 shortcut);

// --- The input layer calls these ---
void mod_add_rumble(u32 player, u8* small, u8* large); // to what the game wants; once a frame
extern int g_mod_controller_mode_override[2]; // -1: none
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
bool mod_pad_transform_run(u32 player, const PSXModPadFrame* frame, const PSXModPadOutput* previous,
                           PSXModPadOutput* out);
void mod_controllers_reset();
