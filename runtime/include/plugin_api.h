/* Everything that a title's plugin needs. A plugin is host code that watches a game and changes what it does. Valid C.
 *
 * Plugins are compiled into the program: put their files into guest/title/plugins. Each plugin registers itself under an id
 * before main(). It runs if a mod package names that id ([[plugin]] in docs/mods.md) and the player has turned that on:
 *
 *     #include "runtime/include/plugin_api.h"
 *
 *     static void every_frame(void) {
 *         if (psx_mod_read_byte(0x80012340) < 3) psx_mod_write_byte(0x80012340, 3); // never fewer than three lives
 *     }
 *     PSX_PLUGIN(lives) { psx_mod_register_vblank_plugin("my-title.lives", every_frame); }
 *
 * `psxtovel --audit-mod-plugins mods` lists the plugins that no package in the folder `mods` names. Yours must not be among
 * them. The two that begin with `hlv.` always are, and so the audit fails: they are for a title whose packages aren't included.
 *
 * Everything is called on the emulation thread unless noted otherwise. A function that returns an int returns 0 if it
 * refuses, and has then changed nothing. In a network session whose other players don't have the plugin, it can read the
 * game, but every call that would change the game is refused. */
#ifndef RUNTIME_PLUGIN_API_H
#define RUNTIME_PLUGIN_API_H

#include "common/types.h"
#include "runtime/include/cpu_state.h"
#include "runtime/include/plugin_motion.h"
#include "runtime/include/plugin_pictures.h"
#include "runtime/include/plugin_resident.h"
#include "runtime/include/plugin_widescreen.h"

/* Many structs start with their size, which tells versions apart. In C++, the fields have the defaults given here. In C, the
 * plugin has to set them. */
#ifdef __cplusplus
#define PSX_DEFAULT(value) = value
extern "C" {
#else
#define PSX_DEFAULT(value)
#endif

/* Defines a function that runs before main(). It must not do anything but register things. */
#define PSX_PLUGIN(name) __attribute__((constructor)) static void register_##name(void)

/* --- Callbacks: for activation, before the console is powered on ("while activated", below), and while the game runs. Ids
 * consist of a to z, 0 to 9, '.', '-' and '_'. An id has one callback of each kind: the first one registered --- */
typedef void (*ModActivationFn)(void);
/* Mixes sound into `samples`, in which the left and right channels alternate. */
typedef void (*ModPcmFn)(i16* samples, unsigned frames);
int psx_mod_register_activation_plugin(const char* id, ModActivationFn callback);
/* The callback resets what the last run left behind. It is called even if the plugin is turned off. */
int psx_mod_register_session_reset_plugin(const char* id, ModActivationFn callback);
int psx_mod_register_vblank_plugin(const char* id, ModActivationFn callback);
int psx_mod_register_pcm_plugin(const char* id, ModPcmFn callback);
/* The callback is called after a savestate was loaded, but not after the player has rewound the game. Both
 * restore what the plugin keeps in guest memory (psx_mod_alloc_guest_memory). */
int psx_mod_register_savestate_plugin(const char* id, ModActivationFn callback);
/* Registers a function that is called in every frame, before its picture is shown, until the program ends. It doesn't belong to
 * a mod, so players can't turn it off. */
void mod_register_frame_hook(void (*hook)(void));
/* Plugins in C++ can also work out a package's patches, and make resources from the player's files (mods/providers.h). */

/* --- Hooks in guest code --- */
typedef void (*ModFunctionEntryFn)(CPUState* cpu, u32 address);
/* Returns nonzero to skip the guest function. */
typedef int (*ModFunctionFilterFn)(CPUState* cpu, u32 address);
typedef void (*ModGuestFunctionFn)(CPUState* cpu, u32 address);
/* May change registers, but not the program counter. */
typedef void (*ModInstructionFn)(CPUState* cpu, u32 address);
/* Returns the address that the load or store should use. Its lowest two bits must be those of `address`, or else the result is
 * ignored. */
typedef u32 (*ModMemoryAddressFn)(const CPUState* cpu, u32 pc, u32 instruction, u32 address);
/* Returns 0 to let the guest function run. */
typedef int (*FuncOverride)(CPUState* cpu);
int psx_mod_register_function_entry_plugin(const char* id, u32 address, ModFunctionEntryFn callback);
int psx_mod_register_function_filter_plugin(const char* id, u32 address, ModFunctionFilterFn callback);
/* Call from a function-entry callback, with its `cpu`, to skip the guest function. */
int psx_mod_finish_function(CPUState* cpu);
/* Adds a host function that the guest can call, at a physical address without memory: 0x0F000000 to 0x0FFFFFFF. */
int psx_mod_register_guest_function_plugin(const char* id, u32 address, ModGuestFunctionFn callback);
/* The callback runs before the instruction, which must be `expected`. The second function is for loads and stores. */
int psx_mod_register_instruction_plugin(const char* id, u32 address, u32 expected, ModInstructionFn callback);
int psx_mod_register_memory_address_plugin(const char* id, u32 address, u32 expected, ModMemoryAddressFn callback);
/* Replaces a guest function with a host function. `name` is the plugin's id, or the id, ':' and a name. `expected` has up to
 * four words that must be at the address. `credit` is the number of cycles to charge for a call, or -1 if the function charges
 * its own. Call this before main() starts: what is added during an activation is only replaced from the next one on. */
int psx_mod_register_function_override(const char* name, u32 address, FuncOverride function, const u32* expected,
                                       u32 expected_count, int credit);
/* Call from such a host function to run the guest function that it replaces. Arguments and results are in the registers. Until
 * the guest function returns, players can't save or load states. In a match, the window and the players' input wait as well,
 * so don't do this with functions that run for many frames. */
void func_override_call_original(CPUState* cpu);

/* --- Options and files of the plugin's feature. Return 0 and an empty string if there is no value, or it doesn't fit --- */
/* Functions with `current` in their names only work in callbacks that were registered under the plugin's id. */
int psx_mod_current_option_value(const char* option, char* out, int size);
int psx_mod_option_value(const char* package, const char* feature, const char* option, char* out, u32 size);
/* Called with the new value of an option. Returns nonzero to accept the value. */
typedef int (*ModOptionChangedFn)(const char* option, const char* value);
int psx_mod_register_option_changed_plugin(const char* id, ModOptionChangedFn callback);
int psx_mod_current_resource_path(const char* resource, char* out, int size);
/* Gets the content of a resource. This only works for verified files. */
int psx_mod_current_resource_bytes(const char* resource, const u8** data, u64* size);

/* For menus. Changes an option until the next start. Returns 1 if the value was accepted. While playing over the net,
 * returns -1 if the option affects other players. */
int psx_mod_set_option_live(const char* package, const char* feature, const char* option, const char* value);
int psx_mod_option_live_capable(const char* package, const char* feature);
/* Returns 1 if the feature's options don't affect other players. */
int psx_mod_option_live_host_only(const char* package, const char* feature);
/* These functions change the player's selection, from the next start on. */
int psx_mod_feature_enable(const char* package, const char* feature, int on);
int psx_mod_feature_set_option(const char* package, const char* feature, const char* option, const char* value);
int psx_mod_save_selection(void);

/* --- Guest memory; reads have the side effects of the guest's own --- */
u32 psx_mod_read_word(u32 address);
u16 psx_mod_read_half(u32 address);
u8 psx_mod_read_byte(u32 address);
void psx_mod_write_word(u32 address, u32 value);
void psx_mod_write_half(u32 address, u16 value);
void psx_mod_write_byte(u32 address, u8 value);
void psx_mod_write_code_word(u32 address, u32 word);
int psx_mod_host_write_ram(u32 address, const u8* bytes, u32 length);
/* Writes to RAM like the CD-ROM's DMA, as if the data came from the sector `lba`. */
int psx_mod_dma_write_ram(u32 address, const u8* bytes, u32 length, i32 lba);
/* Allocate memory that the console doesn't have, and return its address, or 0 if there isn't enough room. `alignment` is a
 * power of two, up to 4096. The GPU's DMA can only reach what the second function allocates. Call these while activated,
 * because savestates can only be loaded while the same amount is allocated. */
u32 psx_mod_alloc_guest_memory(u32 size, u32 alignment);
u32 psx_mod_alloc_gpu_dma_memory(u32 size, u32 alignment);
int psx_mod_set_main_ram_8mb(int on); /* call while activated */

/* --- Calling guest functions: these return v0, and restore the processor's registers, but not the geometry engine's --- */
/* Calls a guest function. `return_address` is the value of ra during the call. No code runs at that address. */
u32 psx_mod_call_guest(CPUState* cpu, u32 function, u32 return_address, u32 a0, u32 a1, u32 a2, u32 a3);
/* Calls a guest function without charging guest time, unless the call needs more than `budget` cycles. In that case `aborted`
 * is set to 1, and all cycles of the call are charged. A budget of 0 means no limit. */
u32 psx_mod_call_guest_uncharged(CPUState* cpu, u32 function, u32 return_address, u32 a0, u32 a1, u32 a2, u32 a3, u64 budget,
                                 int* aborted);
u32 psx_mod_call_guest_uncharged_counted(CPUState* cpu, u32 function, u32 return_address, u32 a0, u32 a1, u32 a2, u32 a3,
                                         u64 budget, int* aborted, u64* counted);

/* --- The game's speed, and the console's --- */
int psx_mod_game_started(void);
/* Sets the speed of the disc drive: either `divisor`, the speed as a multiple of the console's, 1 to 1024, or `instant`, the
 * number of sectors per frame, 1 to 256. The other one has to be 0. */
int psx_mod_set_disc_speed(u32 divisor, u32 instant);
/* Runs the game `multiplier` times as fast while it loads, and for `release_frames` after that. 0 and 1 mean as fast as
 * possible. */
int psx_mod_set_load_acceleration(u32 multiplier, u32 release_frames);
/* Opens or closes the gate for a title's faster processor. The processor is only faster while the gate is open. */
void psx_mod_set_guest_cycle_scale_gate(int open);
/* Returns the processor's speed as a multiple of the console's. This is 1 while the gate is closed. */
u32 psx_mod_guest_cycle_scale(void);
void psx_mod_set_rewind_blocked(int blocked);
void psx_mod_set_savestate_blocked(int blocked);
/* Selects a value for immediates in the game's code. The title lists them in groups, 0 to 63. A selector of 0 means the
 * original value, and 1 to 15 are the title's alternatives. Call while activated. */
int psx_mod_set_immediate_selector(u32 group, u32 selector);
u32 psx_mod_immediate_selector(u32 group);
u32 psx_mod_immediate_select(u32 group); /* the same as psx_mod_immediate_selector */
int psx_mod_immediate_site_count(void);  /* returns the number of instructions in all groups */

/* --- Commands: by name, for the debug server; on any thread --- */
typedef int (*ModCommandFn)(const char* arguments, char* reply, int reply_size);
/* Registers a command. There can be at most 16 of them. */
int psx_mod_register_command(const char* name, ModCommandFn handler);
/* Runs a command. Returns -1 if there is no command of that name. */
int psx_mod_run_command(const char* name, const char* arguments, char* reply, int reply_size);

/* --- Counters: at most 128. The names aren't copied --- */
extern u64 g_mod_vblanks; /* number of vertical blanks so far */
void psx_mod_counter_add(const char* name, u32 delta);
int psx_mod_counters_snapshot(const char** names, u64* values, u64* vblanks, int capacity, u64* overflow);

/* --- Changing the disc --- */
/* Appends sectors from a verified resource to the disc. A sector has 2336 bytes: subheader, data and error correction. Call
 * while activated. */
int psx_mod_append_disc_extent(const char* resource, u64 byte_offset, u32 sectors, u32* first_sector);
/* Each row is either a part of a resource, or an audio track of the image. Together, the rows replace the disc's audio
 * tracks. Call while activated. */
typedef struct PsxModCddaTrackSpec {
    const char* resource; /* null for a track of the image */
    u64 byte_offset;      /* 0 for a track of the image */
    u32 sectors;          /* 0 for a track of the image */
    u32 image_track;      /* 0 with a resource */
} PsxModCddaTrackSpec;
int psx_mod_append_cdda_tracks(const PsxModCddaTrackSpec* rows, u32 count, u32* starts, u32* counts);
/* Finds a file on the disc. Either slash separates folders. To keep files in memory, see plugin_resident.h. */
int psx_mod_disc_file_extent(const char* path, u32* sector, u32* size);
/* Reads a file on the disc. To get only its size, pass null and a `capacity` of 0. */
int psx_mod_read_disc_file(const char* path, u8* out, u32 capacity, u32* size);
/* These functions are for games with several discs. The provider is called once per frame. It returns the disc that the game
 * wants, or 0. The disc is only changed if the provider also sets `flags` to 1. */
int psx_mod_mounted_disc(void); /* returns the disc's number, counted from 1, or 0 if there is only one disc */
typedef int (*PsxModDiscRequest)(u32* flags);
int psx_mod_set_disc_request_provider(PsxModDiscRequest provider); /* call while activated; null removes it */
void psx_menu_set_disc_ops(const void* ops);                       /* only stores the pointer, for a title's own menu */
const void* psx_menu_disc_ops(void);

/* --- Sound --- */
/* The settings of an additional voice, in the layout of a game voice's registers. */
typedef struct SpuPrivateRegs {
    u16 volume_left, volume_right;
    u16 pitch;
    u16 start; /* in 8-byte units, like `repeat` */
    u16 adsr_low, adsr_high;
    u16 envelope;
    u16 repeat;
} SpuPrivateRegs;
enum SpuPrivateMode { SPU_PRIVATE_NOISE = 1, SPU_PRIVATE_REVERB = 2 };
/* Loads ADPCM blocks into one of the banks 1 to 31, which is possible once per bank. Bank 0 is sound RAM. There are 24
 * additional voices that play from the banks. */
int psx_mod_spu_sample_bank(int bank, const u8* data, u32 length);
/* Makes a game voice play from a bank, beginning with its next key-on. */
int psx_mod_spu_bind_voice_bank(int voice, int bank);
int psx_mod_spu_private_voice_play(int voice, int bank, const SpuPrivateRegs* regs, int mode);
/* Stops additional voices. `voices` has a bit for each voice to stop. */
void psx_mod_spu_private_voice_stop(u32 voices);
int psx_mod_spu_private_voice_volume(int voice, u16 left, u16 right);
u32 psx_mod_spu_private_voice_active(void);
/* Copies guest memory to sound RAM through the sound chip's registers. If `restore` is set, the chip's control register is
 * restored afterwards. */
int psx_mod_spu_upload(u32 spu_address, u32 address, u32 length, int restore);

/* --- Controllers: set these while activated; the next start resets them. Players count from 0. Buttons are as in
 * runtime/include/pad_buttons.h. Axes range from 0 (left or up) to 255, and are at 0x80 in the middle. The types of pads are 0
 * for digital, 1 for analog, 2 for a JogCon and 3 for a NeGcon --- */
/* The state of a controller that a plugin simulates. The source fills it in once per frame, and returns 0 if nothing is
 * pressed. */
typedef struct PSXModControllerState {
    u32 struct_size PSX_DEFAULT(sizeof(PSXModControllerState));
    u32 buttons PSX_DEFAULT(0xFFFF);
    u32 lx PSX_DEFAULT(0x80), ly PSX_DEFAULT(0x80), rx PSX_DEFAULT(0x80), ry PSX_DEFAULT(0x80);
    u32 analog PSX_DEFAULT(1);
} PSXModControllerState;
typedef int (*PSXModControllerSource)(PSXModControllerState* state);
int psx_mod_set_controller_source(u32 player, PSXModControllerSource source); /* null removes it */
int psx_mod_set_controller_source_connected(u32 player, u32 connected);       /* 1 plugs the controller in, 0 unplugs it */

/* A pad transform changes input on its way from the player's device to the game. */
enum PadFrameFlag { PAD_FRAME_GAMEPAD = 1, PAD_FRAME_L2 = 2, PAD_FRAME_R2 = 4, PAD_FRAME_SOURCE = 8 };
typedef struct PSXModPadFrame {
    u32 struct_size PSX_DEFAULT(sizeof(PSXModPadFrame));
    u32 player, buttons;
    u32 lx, ly, rx, ry;
    u32 type;
    u32 flags;  /* PadFrameFlag */
    u32 l2, r2; /* how far the gamepad's triggers are pulled, up to 255 */
} PSXModPadFrame;
typedef struct PSXModPadOutput {
    u32 struct_size PSX_DEFAULT(sizeof(PSXModPadOutput));
    u32 buttons PSX_DEFAULT(0xFFFF);
    u32 type PSX_DEFAULT(0);
    /* For a NeGcon, lx is the twist. */
    u32 lx PSX_DEFAULT(0x80), ly PSX_DEFAULT(0x80), rx PSX_DEFAULT(0x80), ry PSX_DEFAULT(0x80);
    u32 negcon[3] PSX_DEFAULT({}); /* for a NeGcon, how far its buttons I, II and L are pressed */
} PSXModPadOutput;
typedef struct PSXModPadTransform PSXModPadTransform;
struct PSXModPadTransform {
    u32 struct_size PSX_DEFAULT(sizeof(PSXModPadTransform));
    u32 allowed_types; /* a bit for each type that `transform` may return */
    u32 initial_type;  /* the type that the game sees at the start */
    u32 reserved PSX_DEFAULT(0);
    /* Returns 0 to leave the input unchanged. In that case `out` is ignored. */
    int (*transform)(const PSXModPadFrame* in, PSXModPadOutput* out, const PSXModPadTransform* self, u32 player);
};
int psx_mod_set_pad_transform(u32 player, const PSXModPadTransform* transform); /* null removes it */

/* Overrides which kind of pad the game sees: 1 for analog, 2 for digital. */
int psx_mod_set_controller_mode_override(u32 player, u32 mode);
/* A policy also overrides the kind of pad, but with a callback that decides once per frame. This is what the callback gets. */
typedef struct PSXModControllerPolicyQuery {
    u32 struct_size PSX_DEFAULT(sizeof(PSXModControllerPolicyQuery));
    u32 player, port;               /* player counts from 1, port from 0 */
    u32 default_mode, current_mode; /* 1 analog, 2 digital */
    u32 stick_is_used;              /* set if the gamepad's left stick is in use */
    u32 directions_are_used;        /* set if the direction buttons are in use, on any device */
    u32 buttons, lx, ly, rx, ry;
} PSXModControllerPolicyQuery;
/* Returns the kind of pad that the game sees: 1 for analog, 2 for digital. */
typedef u32 (*PSXModControllerPolicy)(const PSXModControllerPolicyQuery* query);
/* If config_capable is set, even a digital pad accepts the commands that change its mode. */
int psx_mod_set_controller_presentation_policy(u32 player, PSXModControllerPolicy policy, u32 initial_mode, int config_capable);
/* Reads the sticks of the device, even if the game sees a digital pad. Returns 0 if there is no device, and while playing
 * over the net. */
int psx_mod_read_local_pad_sticks(u32 port, u8 out[4]);

/* Runs the gamepad's motors for eight frames: the small one if `on` is set, and the large one at `level`. */
int psx_mod_set_host_rumble(u32 player, int on, u32 level);
/* Makes one of the host's gamepad shortcuts work without holding Back: 0 for rewind, 1 for the menu with savestates, 2 for
 * fast-forward while held, 3 for switching fast-forward on and off. It has to be a single button, which the game then no longer
 * gets. */
int psx_mod_allow_direct_shortcut(u32 shortcut);

/* --- The player's mouse: a click into the picture gives it to the game, Escape gives it back --- */
enum PSXModMouseEventKind { MOUSE_RESET, MOUSE_TAKEN, MOUSE_MOTION, MOUSE_HOLD, MOUSE_HOLD_END };
typedef struct PSXModMouseEvent {
    u32 struct_size PSX_DEFAULT(sizeof(PSXModMouseEvent));
    u32 kind; /* MOUSE_RESET also ends a hold */
    u64 time; /* in nanoseconds, of the monotonic clock */
    double dx PSX_DEFAULT(0), dy PSX_DEFAULT(0);
} PSXModMouseEvent;
typedef struct PSXModMouseSample {
    u32 struct_size PSX_DEFAULT(sizeof(PSXModMouseSample));
    u32 active PSX_DEFAULT(0); /* 1 to move the first pad's right stick to x, y */
    u32 x PSX_DEFAULT(0x80), y PSX_DEFAULT(0x80);
} PSXModMouseSample;
enum PSXModMouseHold { MOUSE_NO_HOLD, MOUSE_HOLD_RIGHT_BUTTON, MOUSE_HOLD_ALT };
typedef struct PSXModMousePolicy {
    u32 struct_size PSX_DEFAULT(sizeof(PSXModMousePolicy));
    u32 hold PSX_DEFAULT(MOUSE_NO_HOLD);
    /* Returns whether the game can use a mouse now. `buttons` are those of the pad. */
    int (*allow)(u32 buttons);
    void (*event)(const PSXModMouseEvent* event);
    void (*sample)(u64 time, PSXModMouseSample* sample);
} PSXModMousePolicy;
/* Call these while activated. */
int psx_mod_set_local_mouse_policy(const PSXModMousePolicy* policy); /* returns 0 if there is one already */
/* If both of these are on, the mouse stays captured while the game pauses. */
int psx_mod_set_local_mouse_persistent_capture(u32 on);
int psx_mod_set_local_mouse_capture_across_transitions(u32 on);

/* --- The picture --- */
u32 psx_mod_display_width(void);
u32 psx_mod_display_height(void);
/* Copies 16-bit pixels from guest memory to video memory. */
int psx_mod_psyq_load_image(u32 x, u32 y, u32 w, u32 h, u32 address);
int psx_mod_set_internal_resolution(u32 lines); /* 120 to 8192, or 0 for no preference; call while activated */
/* Overrides the player's choice: 0 for none, 1 for bilinear, 2 for bilinear where polygons have precise positions. */
void psx_mod_set_texture_filter(u32 filter);
int psx_mod_set_bezel_artwork(const char* path); /* shows an image around the picture; call while activated */
/* Draws dark lines over the picture, as on an old television. `strength` is 0 to 1; any other value keeps the current one. Only
 * works during play, and with OpenGL. Returns `on`. */
int psx_video_set_scanlines(int on, float strength);
u32 psx_video_get_scanlines(float* strength); /* `strength` may be null */
int psx_mod_set_auto_skip_fmv(u32 on);
/* Turns the limit of the draw distance on or off. Returns 0 if the title doesn't list the instructions that this needs. */
int psx_mod_set_draw_distance_clamp(i32 on);
int psx_mod_draw_distance_clamp_enabled(void);
/* Uses a texture pack (textures/textures.h). Its folder is a resource of the plugin. */
int psx_mod_set_hd_texture_pack(const char* resource, int replacements, int dump);
int psx_mod_set_hd_texture_dump(int on);
int psx_mod_reload_hd_texture_pack(void);
/* Sets a callback that draws over each picture, under the game's menu. Null removes it.
 *
 * The callback is only called with OpenGL, possibly on another thread. If it is set while activated, the program uses OpenGL.
 * The context is current and draws into the window, whose size the callback gets. Get OpenGL's functions from
 * SDL_GL_GetProcAddress (SDL3/SDL.h), because the program isn't linked with them. Leave OpenGL's state as it was.
 *
 * When psx_host_set_hud_draw_cb returns, the previous callback is no longer running. The exception is a call from that callback
 * itself, which returns 1. All other calls return 0. */
typedef void (*PsxHudDrawFn)(int width, int height, void* data);
int psx_host_set_hud_draw_cb(PsxHudDrawFn draw, void* data);

/* Sets the guest's frame rate, 60 to 1000 frames per second. 0 means as fast as possible. */
int psx_mod_set_native_vblank_rate(u32 fps);
/* Adds pictures between the guest's, without changing the guest's speed. `fps` is the number of pictures per second, 60 to
 * 1000. 0 means as many as the display shows. */
int psx_mod_set_frame_interpolation(u32 fps);
/* Sets how pictures are made: 0 blends two frames, 1 does so only where little changes, 2 leaves it to render passes. */
int psx_mod_set_frame_interpolation_blend(u32 kind);
int psx_mod_set_frame_interpolation_source(u32 source); /* 0 for every vertical blank, 1 for new pictures */
/* Blends the frames of games that draw 30 per second. Only works with the software renderer. */
int psx_smooth_60fps_set(int on);

/* --- A wider picture: at least 4:3, numbers up to 99 --- */
/* Sets the aspect ratio of the picture. 21:9 means 64:27, which is the actual shape of such screens. */
int psx_mod_set_fixed_display_aspect(u32 num, u32 den);
/* Follows the shape of the window, up to this aspect ratio. 0:0 means that there is no limit. */
int psx_mod_set_adaptive_display_aspect(u32 most_num, u32 most_den);
/* Chooses how a wider picture is made. If `on` is 1, the game draws more columns. If it is 0, the game squeezes its 3D scenes,
 * and the picture is stretched. Only works during play. */
void psx_ws_set_native_wide(int on);
u32 psx_ws_get_native_wide(void);
/* If `proportional` is 1, HUD elements in pictures wider than 16:9 shrink in both directions, not just in width. */
int psx_mod_set_widescreen_hud_size(u32 proportional);
/* Returns the number of columns on each side that the game should treat as visible. */
int psx_mod_widescreen_x_margin(void);
/* Returns the number of columns that are shown on each side. */
int psx_mod_widescreen_view_x_margin(void);
/* Moves `anchor` of these columns from the right side to the left, for this frame and the next. */
void psx_mod_set_widescreen_view_anchor(int on, int anchor);
/* These functions say what a drawing command shows, for this frame and the next two. `node` is the address of the command's
 * node in the game's drawing list. `anchor` is -1 for left, 0 for the middle and 1 for right. */
void psx_mod_tag_hud_primitive(u32 node, int anchor);
void psx_mod_anchor_hud_primitive(u32 node, int anchor); /* no longer applies if the words of the command change */
void psx_mod_tag_world_primitive(u32 node, int world);
void psx_mod_tag_screen_mask_quad(u32 node);
void psx_mod_tag_radial_screen_mask_quad(u32 node, float scale);
void psx_mod_tag_feedback_rect(u32 node);
int psx_mod_set_adaptive_backdrop_preload(int on); /* has no effect */
/* The first two predicates only count if the game draws more columns (psx_ws_set_native_wide). The first one returns whether
 * the game's 3D world is on the screen, which is then shown wide. The second one is for scenes that look flat for a moment, but
 * should keep their width. It returns 1 where such a scene begins, and 2 while it continues. */
void psx_mod_set_world_scene_predicate(int (*predicate)(void));
void psx_mod_set_retained_scene_predicate(int (*predicate)(void));
void gpu_ws_set_native_scene_predicate(int (*predicate)(void)); /* returns whether the scene has to stay 4:3 */
void psx_mod_set_native_wide_projection_correction(int on);
void psx_mod_set_native_wide_near_clip(void); /* has no effect */
/* Lists the instructions that skip triangles by their facing, and the word at each of them (runtime/widescreen/cull.h). */
int psx_mod_set_native_wide_nclip_zero_sites(const u32* sites, const u32* words, int count);
int psx_mod_set_native_wide_nclip_sites(const u32* sites, const u32* words, int count);
int psx_mod_set_native_wide_nclip_previous_site(u32 site, u32 word);

/* --- A title's own profile for network play. Sessions then run only the mods that the profile names: a plugin that keeps the
 * machines in step, optionally one that draws, and the options of one feature, which everyone takes from the host --- */
/* The strings must stay valid. All but the first two may be null. */
typedef struct PSXModNetplayProfile {
    const char* id;
    const char* simulation_plugin;
    const char* renderer_plugin;
    const char *settings_package, *settings_feature;
    /* The renderer plugin also runs if the option has this value. */
    const char *renderer_option, *renderer_value;
    u32 aspects; /* the renderer plugin also runs if the aspect is 1 to `aspects` */
    int rollback_supported, savestates_supported;
    int texture_banks_required; /* set if all players need OpenGL */
} PSXModNetplayProfile;
/* Registers the title's profile. Returns 0 if there is one already. */
int psx_mod_register_netplay_profile(const PSXModNetplayProfile* profile);
/* Returns the title's profile, or null if there is none. */
const PSXModNetplayProfile* psx_mod_netplay_profile(void);
/* Returns whether the mods of this run are those of the profile. */
int psx_mod_netplay_is_active(void);
/* Chooses the aspect of this session. Returns 0 if the profile doesn't offer it. */
int psx_mod_netplay_set_aspect(int aspect);
/* Returns the aspect of this session. 0 is the default. */
int psx_mod_netplay_aspect(void);
/* This function and the next one return 1 if there is no profile. */
int psx_mod_netplay_rollback_supported(void);
int psx_mod_netplay_savestates_supported(void);
int psx_mod_netplay_requires_texture_banks(void);
/* Hook guest functions, but only in network sessions. */
int psx_game_register_netplay_function_entry(u32 address, ModFunctionEntryFn callback);
int psx_game_register_netplay_function_filter(u32 address, ModFunctionFilterFn callback);

#ifdef __cplusplus
}
#endif

#endif
