/* Everything that a title's plugin needs. A plugin is host code that watches a game and changes what it does. Valid C.
 *
 * Plugins are compiled into the program: put their files into guest/title/plugins. Each registers itself under an id before
 * main(), and runs if a mod package names that id ([[plugin]] in docs/mods.md) and the player has turned that on:
 *
 *     #include "runtime/include/plugin_api.h"
 *
 *     static void every_frame(void) {
 *         if (psx_mod_read_byte(0x80012340) < 3) psx_mod_write_byte(0x80012340, 3); // never fewer than three lives
 *     }
 *     PSX_PLUGIN(lives) { psx_mod_register_vblank_plugin("my-title.lives", every_frame); }
 *
 * Everything is called on the emulation thread unless noted otherwise. A function that returns an int returns 0 if it
 * refuses, and has then changed nothing. In a network session whose other players don't have the plugin, it can read the
 * game, but every call that would change the game is refused. */
#ifndef RUNTIME_PLUGIN_API_H
#define RUNTIME_PLUGIN_API_H

#include "common/types.h"
#include "runtime/include/cpu_state.h"
#include "runtime/include/plugin_pictures.h"

/* Many structs start with their size, which tells versions apart. In C++ the fields have the defaults given here; in C the
 * plugin has to set them. */
#ifdef __cplusplus
#define PSX_DEFAULT(value) = value
extern "C" {
#else
#define PSX_DEFAULT(value)
#endif

/* Runs before main(). Do nothing but register things there. */
#define PSX_PLUGIN(name) __attribute__((constructor)) static void register_##name(void)

/* --- Callbacks: for activation, before the console is powered on ("while activated", below), and while the game runs. Ids
 * consist of a to z, 0 to 9, '.', '-' and '_'. An id has one callback of each kind: the first one registered --- */
typedef void (*ModActivationFn)(void);
typedef void (*ModPcmFn)(i16* samples, unsigned frames); /* left, right: mix into these */
int psx_mod_register_activation_plugin(const char* id, ModActivationFn callback);
/* Resets what the last run left behind. Called even if the plugin is turned off. */
int psx_mod_register_session_reset_plugin(const char* id, ModActivationFn callback);
int psx_mod_register_vblank_plugin(const char* id, ModActivationFn callback);
int psx_mod_register_pcm_plugin(const char* id, ModPcmFn callback);
int psx_mod_register_savestate_plugin(const char* id, ModActivationFn callback); /* called after a savestate was loaded */

/* --- Hooks in guest code --- */
typedef void (*ModFunctionEntryFn)(CPUState* cpu, u32 address);
typedef int (*ModFunctionFilterFn)(CPUState* cpu, u32 address); /* nonzero: the guest function is skipped */
typedef void (*ModGuestFunctionFn)(CPUState* cpu, u32 address);
typedef void (*ModInstructionFn)(CPUState* cpu, u32 address);
/* Returns the address for the load or store to use. */
typedef u32 (*ModMemoryAddressFn)(const CPUState* cpu, u32 pc, u32 instruction, u32 address);
typedef int (*FuncOverride)(CPUState* cpu); /* 0: the guest function runs */
int psx_mod_register_function_entry_plugin(const char* id, u32 address, ModFunctionEntryFn callback);
int psx_mod_register_function_filter_plugin(const char* id, u32 address, ModFunctionFilterFn callback);
/* Call from a function-entry callback, with its `cpu`, to skip the guest function. */
int psx_mod_finish_function(CPUState* cpu);
/* Adds a host function that the guest can call, at a physical address without memory: 0x0F000000 to 0x0FFFFFFF. */
int psx_mod_register_guest_function_plugin(const char* id, u32 address, ModGuestFunctionFn callback);
/* The callback runs before the instruction, which must be `expected`. The second function is for loads and stores. */
int psx_mod_register_instruction_plugin(const char* id, u32 address, u32 expected, ModInstructionFn callback);
int psx_mod_register_memory_address_plugin(const char* id, u32 address, u32 expected, ModMemoryAddressFn callback);
/* Replaces a guest function with a host function. `name`: the plugin's id, or the id, ':' and a name. `expected`: up to four
 * words that must be at the address. `credit`: cycles to charge for it; -1: it charges its own. */
int psx_mod_register_function_override(const char* name, u32 address, FuncOverride function, const u32* expected,
                                       u32 expected_count, int credit);

/* --- Options and files of the plugin's feature. Return 0 and an empty string if there is no value, or it doesn't fit --- */
int psx_mod_current_option_value(const char* option, char* out, int size);
int psx_mod_option_value(const char* package, const char* feature, const char* option, char* out, u32 size);
typedef int (*ModOptionChangedFn)(const char* option, const char* value); /* nonzero: accepted */
int psx_mod_register_option_changed_plugin(const char* id, ModOptionChangedFn callback);
int psx_mod_current_resource_path(const char* resource, char* out, int size);
int psx_mod_current_resource_bytes(const char* resource, const u8** data, u64* size); /* only for verified files */

/* For menus. A live option lasts until the next start. Returns 1 if accepted, -1 while playing over the net. */
int psx_mod_set_option_live(const char* package, const char* feature, const char* option, const char* value);
int psx_mod_option_live_capable(const char* package, const char* feature);
int psx_mod_option_live_host_only(const char* package, const char* feature); /* 1: other players aren't affected */
/* Change the player's selection, from the next start on. */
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
/* Writes like the CD-ROM's DMA, as if the data came from that sector. */
int psx_mod_dma_write_ram(u32 address, const u8* bytes, u32 length, i32 lba);
/* Allocate memory that the console doesn't have. The GPU's DMA can only reach what the second function allocates. */
u32 psx_mod_alloc_guest_memory(u32 size, u32 alignment);
u32 psx_mod_alloc_gpu_dma_memory(u32 size, u32 alignment);
int psx_mod_set_main_ram_8mb(int on); /* while activated */

/* --- Calling guest functions: these return v0, and restore all registers --- */
/* `return_address`: the function's ra; no code is run there. */
u32 psx_mod_call_guest(CPUState* cpu, u32 function, u32 return_address, u32 a0, u32 a1, u32 a2, u32 a3);
/* Takes no guest time, unless it needs more than `budget` cycles: then `aborted` is 1, and all of them are charged. */
u32 psx_mod_call_guest_uncharged(CPUState* cpu, u32 function, u32 return_address, u32 a0, u32 a1, u32 a2, u32 a3, u64 budget,
                                 int* aborted);
u32 psx_mod_call_guest_uncharged_counted(CPUState* cpu, u32 function, u32 return_address, u32 a0, u32 a1, u32 a2, u32 a3,
                                         u64 budget, int* aborted, u64* counted);

/* --- The game's speed, and the console's --- */
int psx_mod_game_started(void);
/* `divisor`: the speed as a multiple of the console's, 1 to 1024. If 0, `instant` sets the sectors per frame, 1 to 256. */
int psx_mod_set_disc_speed(u32 divisor, u32 instant);
/* While the game loads, and for `release_frames` after that, it runs `multiplier` times as fast; 0: as fast as possible. */
int psx_mod_set_load_acceleration(u32 multiplier, u32 release_frames);
void psx_mod_set_guest_cycle_scale_gate(int open); /* 1: a title's faster processor is in effect */
u32 psx_mod_guest_cycle_scale(void);               /* the speed as a multiple of the console's; 1 while the gate is closed */
void psx_mod_set_rewind_blocked(int blocked);
void psx_mod_set_savestate_blocked(int blocked);
/* Selects a value for immediates in the game's code, which the title lists in groups (0 to 63): 0 is the original, 1 to 15 are
 * the title's alternatives. */
int psx_mod_set_immediate_selector(u32 group, u32 selector); /* while activated */
u32 psx_mod_immediate_selector(u32 group);
u32 psx_mod_immediate_select(u32 group); /* the same as psx_mod_immediate_selector */

/* --- Commands: by name, for the debug server; on any thread --- */
typedef int (*ModCommandFn)(const char* arguments, char* reply, int reply_size);
int psx_mod_register_command(const char* name, ModCommandFn handler); /* at most 16 */
/* Returns -1 if there is no such command. */
int psx_mod_run_command(const char* name, const char* arguments, char* reply, int reply_size);

/* --- Counters: at most 128. The names aren't copied --- */
extern u64 g_mod_vblanks; /* vertical blanks so far */
void psx_mod_counter_add(const char* name, u32 delta);
int psx_mod_counters_snapshot(const char** names, u64* values, u64* vblanks, int capacity, u64* overflow);

/* --- Changing the disc --- */
/* While activated: appends sectors from a resource, 2336 bytes each (subheader, data, error correction). */
int psx_mod_append_disc_extent(const char* resource, u64 byte_offset, u32 sectors, u32* first_sector);
/* Each row is either a part of a resource, or an audio track of the image. Together they replace the disc's audio tracks. */
typedef struct PsxModCddaTrackSpec {
    const char* resource; /* null: the image's track */
    u64 byte_offset;      /* 0 for the image's track */
    u32 sectors;          /* 0 for the image's track */
    u32 image_track;      /* 0 with a resource */
} PsxModCddaTrackSpec;
int psx_mod_append_cdda_tracks(const PsxModCddaTrackSpec* rows, u32 count, u32* starts, u32* counts);
/* Files of the disc; either slash separates folders. Plugins in C++ can keep them in memory (runtime/mods/resident.h). */
int psx_mod_disc_file_extent(const char* path, u32* sector, u32* size);
/* For the size alone, pass null and a `capacity` of 0. */
int psx_mod_read_disc_file(const char* path, u8* out, u32 capacity, u32* size);
/* For games with several discs. The provider is called once per frame and returns the disc that the game wants, or 0; `flags`
 * say how to change it (runtime/menu/disc_tray.h). */
int psx_mod_mounted_disc(void); /* from 1; 0: there is only one */
typedef int (*PsxModDiscRequest)(u32* flags);
int psx_mod_set_disc_request_provider(PsxModDiscRequest provider); /* while activated; null removes it */
void psx_menu_set_disc_ops(const void* ops);                       /* for a title's own menu: only stored here */
const void* psx_menu_disc_ops(void);

/* --- Sound --- */
typedef struct SpuPrivateRegs { /* laid out like a game voice's registers */
    u16 volume_left, volume_right;
    u16 pitch;
    u16 start; /* 8-byte units, like `repeat` */
    u16 adsr_low, adsr_high;
    u16 envelope;
    u16 repeat;
} SpuPrivateRegs;
enum SpuPrivateMode { SPU_PRIVATE_NOISE = 1, SPU_PRIVATE_REVERB = 2 };
/* Loads ADPCM blocks into bank 1 to 31, once per bank; bank 0 is sound RAM. 24 additional voices play from the banks. */
int psx_mod_spu_sample_bank(int bank, const u8* data, u32 length);
int psx_mod_spu_bind_voice_bank(int voice, int bank); /* for the next key-on of that game voice */
int psx_mod_spu_private_voice_play(int voice, int bank, const SpuPrivateRegs* regs, int mode);
void psx_mod_spu_private_voice_stop(u32 voices); /* a bit for each */
int psx_mod_spu_private_voice_volume(int voice, u16 left, u16 right);
u32 psx_mod_spu_private_voice_active(void);
/* Copies guest memory to sound RAM through the sound chip's registers. `restore`: restores its control register afterwards. */
int psx_mod_spu_upload(u32 spu_address, u32 address, u32 length, int restore);

/* --- Controllers: set these while activated; the next start resets them. Players count from 0. Buttons are as in
 * runtime/include/pad_buttons.h, axes and PsxPadType as in runtime/devices/sio/pads.h --- */
/* A controller that a plugin simulates. Its source is called once per frame, and returns 0 if nothing is pressed. */
typedef struct PSXModControllerState {
    u32 struct_size PSX_DEFAULT(sizeof(PSXModControllerState));
    u32 buttons PSX_DEFAULT(0xFFFF);
    u32 lx PSX_DEFAULT(0x80), ly PSX_DEFAULT(0x80), rx PSX_DEFAULT(0x80), ry PSX_DEFAULT(0x80);
    u32 analog PSX_DEFAULT(1);
} PSXModControllerState;
typedef int (*PSXModControllerSource)(PSXModControllerState* state);
int psx_mod_set_controller_source(u32 player, PSXModControllerSource source); /* null removes it */
int psx_mod_set_controller_source_connected(u32 player, u32 connected);       /* unplugs it, or plugs it in */

/* Transforms input on its way from the player's device to the game. */
enum PadFrameFlag { PAD_FRAME_GAMEPAD = 1, PAD_FRAME_L2 = 2, PAD_FRAME_R2 = 4, PAD_FRAME_SOURCE = 8 };
typedef struct PSXModPadFrame {
    u32 struct_size PSX_DEFAULT(sizeof(PSXModPadFrame));
    u32 player, buttons;
    u32 lx, ly, rx, ry;
    u32 type;   /* PsxPadType */
    u32 flags;  /* PadFrameFlag */
    u32 l2, r2; /* how far the gamepad's triggers are pulled, up to 255 */
} PSXModPadFrame;
typedef struct PSXModPadOutput {
    u32 struct_size PSX_DEFAULT(sizeof(PSXModPadOutput));
    u32 buttons PSX_DEFAULT(0xFFFF);
    u32 type PSX_DEFAULT(0);
    /* For a NeGcon, lx is the twist. */
    u32 lx PSX_DEFAULT(0x80), ly PSX_DEFAULT(0x80), rx PSX_DEFAULT(0x80), ry PSX_DEFAULT(0x80);
    u32 negcon[3] PSX_DEFAULT({}); /* how far its buttons I, II and L are pressed */
} PSXModPadOutput;
typedef struct PSXModPadTransform PSXModPadTransform;
struct PSXModPadTransform {
    u32 struct_size PSX_DEFAULT(sizeof(PSXModPadTransform));
    u32 allowed_types; /* a bit for each PsxPadType that `transform` may return */
    u32 initial_type;  /* that the game sees at the start */
    u32 reserved PSX_DEFAULT(0);
    /* Returns 0 to leave the input unchanged; `out` is ignored then. */
    int (*transform)(const PSXModPadFrame* in, PSXModPadOutput* out, const PSXModPadTransform* self, u32 player);
};
int psx_mod_set_pad_transform(u32 player, const PSXModPadTransform* transform); /* null removes it */

/* Overrides which kind of pad the game sees: 1 analog, 2 digital. */
int psx_mod_set_controller_mode_override(u32 player, u32 mode);
/* The same, but a callback decides it once per frame. */
typedef struct PSXModControllerPolicyQuery {
    u32 struct_size PSX_DEFAULT(sizeof(PSXModControllerPolicyQuery));
    u32 player, port;               /* player counts from 1, port from 0 */
    u32 default_mode, current_mode; /* 1 analog, 2 digital */
    u32 stick_is_used;              /* the gamepad's left stick */
    u32 directions_are_used;        /* the direction buttons, on any device */
    u32 buttons, lx, ly, rx, ry;
} PSXModControllerPolicyQuery;
typedef u32 (*PSXModControllerPolicy)(const PSXModControllerPolicyQuery* query); /* returns the mode */
/* `config_capable`: even a digital pad accepts the commands that change its mode. */
int psx_mod_set_controller_presentation_policy(u32 player, PSXModControllerPolicy policy, u32 initial_mode, int config_capable);
int psx_mod_read_local_pad_sticks(u32 port, u8 out[4]); /* the device's sticks, even for a digital pad; 0: it has none */

/* Runs the gamepad's motors for eight frames: the small one if `on`, the large one at `level`. */
int psx_mod_set_host_rumble(u32 player, int on, u32 level);
/* Lets one of the host's gamepad shortcuts (HotkeyShortcut) that is a single button work without holding Back. The game then
 * no longer gets that button. */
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
    u32 active PSX_DEFAULT(0); /* 1: move the first pad's right stick to x, y */
    u32 x PSX_DEFAULT(0x80), y PSX_DEFAULT(0x80);
} PSXModMouseSample;
enum PSXModMouseHold { MOUSE_NO_HOLD, MOUSE_HOLD_RIGHT_BUTTON, MOUSE_HOLD_ALT };
typedef struct PSXModMousePolicy {
    u32 struct_size PSX_DEFAULT(sizeof(PSXModMousePolicy));
    u32 hold PSX_DEFAULT(MOUSE_NO_HOLD);
    int (*allow)(u32 buttons); /* the pad's buttons; returns whether the game can use a mouse now */
    void (*event)(const PSXModMouseEvent* event);
    void (*sample)(u64 time, PSXModMouseSample* sample);
} PSXModMousePolicy;
/* Call these while activated. */
int psx_mod_set_local_mouse_policy(const PSXModMousePolicy* policy); /* 0: there is one already */
/* If both are on, the mouse stays captured while the game pauses. */
int psx_mod_set_local_mouse_persistent_capture(u32 on);
int psx_mod_set_local_mouse_capture_across_transitions(u32 on);

/* --- The picture --- */
u32 psx_mod_display_width(void);
u32 psx_mod_display_height(void);
/* Copies 16-bit pixels from guest memory to video memory. */
int psx_mod_psyq_load_image(u32 x, u32 y, u32 w, u32 h, u32 address);
int psx_mod_set_internal_resolution(u32 lines);  /* 120 to 8192; 0: no preference */
void psx_mod_set_texture_filter(u32 filter);     /* 0 to 2; overrides the player's choice */
int psx_mod_set_bezel_artwork(const char* path); /* an image around the picture */
/* Dark lines, as on an old television, from 0 to 1; any other strength keeps the current one. During play; OpenGL only. */
int psx_video_set_scanlines(int on, float strength);
u32 psx_video_get_scanlines(float* strength); /* `strength` may be null */
int psx_mod_set_auto_skip_fmv(u32 on);
int psx_mod_set_draw_distance_clamp(i32 on); /* 0 when the title names no instructions for it */
int psx_mod_draw_distance_clamp_enabled(void);
/* Texture packs (textures/textures.h): the folder is a resource of the plugin's. */
int psx_mod_set_hd_texture_pack(const char* resource, int replacements, int dump);
int psx_mod_set_hd_texture_dump(int on);
int psx_mod_reload_hd_texture_pack(void);
/* The callback draws over each picture, under the game's menu. It is only called with OpenGL: the context is current and draws
 * into the window, whose size it gets. It may be called on another thread. Null removes it. When this returns, the previous
 * callback is no longer running; except if it is the caller, which gets 1. */
typedef void (*PsxHudDrawFn)(int width, int height, void* data);
int psx_host_set_hud_draw_cb(PsxHudDrawFn draw, void* data);

/* Frames per second: 60 to 1000, or 0. */
int psx_mod_set_native_vblank_rate(u32 fps); /* of the guest; 0: as fast as possible */
/* Adds pictures between the guest's, without changing the guest's speed; 0: as many as the display shows. */
int psx_mod_set_frame_interpolation(u32 fps);
int psx_mod_set_frame_interpolation_blend(u32 kind);    /* BlendKind */
int psx_mod_set_frame_interpolation_source(u32 source); /* 0 every vertical blank, 1 new pictures */
int psx_smooth_60fps_set(int on); /* blends the frames of games that draw 30 per second; only with the software renderer */

/* --- A wider picture: at least 4:3, numbers up to 99 --- */
int psx_mod_set_fixed_display_aspect(u32 num, u32 den);              /* 21:9 means 64:27, the actual shape of such screens */
int psx_mod_set_adaptive_display_aspect(u32 most_num, u32 most_den); /* follows the window up to this; 0:0: without a limit */
/* During play. 1: the game draws more columns; 0: it squeezes its 3D scenes, and the picture is stretched. */
void psx_ws_set_native_wide(int on);
u32 psx_ws_get_native_wide(void);
/* 1: in pictures wider than 16:9, HUD elements shrink in both directions, not just in width. */
int psx_mod_set_widescreen_hud_size(u32 proportional);
int psx_mod_widescreen_x_margin(void);      /* columns on each side that the game should treat as visible */
int psx_mod_widescreen_view_x_margin(void); /* columns that are shown on each side */
/* Moves `anchor` of these columns from the right side to the left, for this frame and the next. */
void psx_mod_set_widescreen_view_anchor(int on, int anchor);
/* Say what a drawing command shows, for this frame and the next two. `node`: the address of its node in the game's drawing
 * list. `anchor`: -1 left, 0 middle, 1 right. */
void psx_mod_tag_hud_primitive(u32 node, int anchor);
void psx_mod_anchor_hud_primitive(u32 node, int anchor); /* lasts as long as the command's words don't change */
void psx_mod_tag_world_primitive(u32 node, int world);
void psx_mod_tag_screen_mask_quad(u32 node);
void psx_mod_tag_radial_screen_mask_quad(u32 node, float scale);
void psx_mod_tag_feedback_rect(u32 node);
int psx_mod_set_adaptive_backdrop_preload(int on);
/* The first returns whether the game's 3D world is on the screen, which is then shown wide. The second is for scenes that look
 * flat for a moment, but should keep their width: 1 where one begins, 2 while it continues. */
void psx_mod_set_world_scene_predicate(int (*predicate)(void));
void psx_mod_set_retained_scene_predicate(int (*predicate)(void));
void psx_mod_set_native_wide_projection_correction(int on);
void psx_mod_set_native_wide_near_clip(void); /* has no effect */
/* Instructions that skip triangles by their facing, and the word at each (runtime/widescreen/cull.h). */
int psx_mod_set_native_wide_nclip_zero_sites(const u32* sites, const u32* words, int count);
int psx_mod_set_native_wide_nclip_sites(const u32* sites, const u32* words, int count);
int psx_mod_set_native_wide_nclip_previous_site(u32 site, u32 word);

/* --- A title's own profile for network play. Sessions then run only the mods that the profile names: a plugin that keeps the
 * machines in step, optionally one that draws, and the options of one feature, which everyone takes from the host --- */
typedef struct PSXModNetplayProfile { /* the strings must stay valid; all but the first two may be null */
    const char* id;
    const char* simulation_plugin;
    const char* renderer_plugin;
    const char *settings_package, *settings_feature;
    /* With this value of the option, the renderer plugin runs, too. */
    const char *renderer_option, *renderer_value;
    u32 aspects; /* the renderer plugin also runs with an aspect of 1 to `aspects` */
    int rollback_supported, savestates_supported;
    int texture_banks_required; /* everyone then needs OpenGL */
} PSXModNetplayProfile;
int psx_mod_register_netplay_profile(const PSXModNetplayProfile* profile); /* 0: there is one already */
const PSXModNetplayProfile* psx_mod_netplay_profile(void);                 /* null: none */
int psx_mod_netplay_is_active(void);                                       /* this run's mods are the profile's */
int psx_mod_netplay_set_aspect(int aspect);                                /* 0: not in the profile */
int psx_mod_netplay_aspect(void);                                          /* of this session; 0: the default */
int psx_mod_netplay_rollback_supported(void);                              /* 1 without a profile, as for the next function */
int psx_mod_netplay_savestates_supported(void);
int psx_mod_netplay_requires_texture_banks(void);
/* Hooks at guest functions, for network sessions only. */
int psx_game_register_netplay_function_entry(u32 address, ModFunctionEntryFn callback);
int psx_game_register_netplay_function_filter(u32 address, ModFunctionFilterFn callback);

#ifdef __cplusplus
}
#endif

#endif
