/* The launcher is the window that opens before the game. The host describes the game in one record and passes the player's
 * settings in another. The launcher returns the changed settings, and what the player chose to do.
 *
 *     TovelLauncherCGameInfo info = {0};        features that aren't filled in aren't offered
 *     TovelLauncherCSettings settings = {0};
 *     tovel_launcher_set_preserve_sdl(1);
 *     int chosen = tovel_launcher_run_window("Game", &settings, &info, 0, disc, path, sizeof path);
 *
 * Flags are 0 or not 0. Strings are UTF-8 and owned by the host. Null and "" both mean that there is none. A list is a pointer
 * and a count, and is empty if either is 0. Everything that the records point to must stay valid until the call returns. This
 * header is valid C. */
#ifndef LAUNCHER_LAUNCHER_H
#define LAUNCHER_LAUNCHER_H

#include "common/types.h"

#ifdef __cplusplus
extern "C" {
#endif

struct TovelLauncherCModProvider;      /* mod_provider.h */
struct TovelLauncherCNetplayCallbacks; /* netplay_layer.h */

/* --- Results of the host's callbacks ------------------------------------------------------------------------------ */

enum { DISC_VERDICT_NONE, DISC_VERDICT_VERIFIED, DISC_VERDICT_WARNINGS, DISC_VERDICT_REJECTED, DISC_VERDICT_INCOMPLETE };

typedef struct TovelLauncherCDiscVerify {
    char serial[16], region[8];
    i32 identified;
    i32 verdict;
    i32 track_count;
    i32 fingerprint_ok;   /* set if the fingerprint is correct, or if none is expected */
    char fingerprint[65]; /* digest of the disc's table of contents */
    char message[400];
    i32 is_raw_dump;       /* set if the host may be able to convert the disc */
    i32 regional_handoff;  /* set if another region's program plays this disc */
    char artwork[64];      /* folder with the game's covers; if empty, it is named after the serial */
    char window_title[96]; /* new title for the window; if empty, it is unchanged */
    i32 disc_number;       /* which of the title's discs this is; 0 if the host doesn't know */
} TovelLauncherCDiscVerify;

typedef struct TovelLauncherCBiosVerify {
    i32 accepted; /* set if the BIOS can be used now */
    i32 crc_mismatch;
    char message[160];
    i32 needs_build; /* set if the BIOS has to be built into the program first */
    i32 overridden;  /* set if the host uses its own BIOS, whatever the player chooses */
} TovelLauncherCBiosVerify;

typedef struct TovelLauncherCMemcard {
    i32 formatted;
    i32 used_blocks;
    u8 block_used[15];
    char problem[64]; /* why nothing can be saved on this card; empty if saving works */
} TovelLauncherCMemcard;

typedef struct TovelLauncherCTpakInfo {
    u32 reserved;
    char title[96], owner[32], owner_id[16];
    i32 kind; /* color of the cartridge, from 1 to 4 */
} TovelLauncherCTpakInfo;

/* --- What the record of the game points to ------------------------------------------------------------------------ */

typedef struct TovelLauncherCDiscSlot {
    i32 number;        /* number of the disc; if 0, its position in the list, counted from 1 */
    const char* label; /* null for the default, such as "Disc 2" */
    /* Used until the player picks a file. The list ends before the first slot without this path. */
    const char* default_path;
} TovelLauncherCDiscSlot;

/* A known dump of a cartridge. */
typedef struct TovelLauncherCKnownDump {
    const char *name, *sha256, *sha1, *crc32;
    const char* note; /* shown to players who have this dump */
    i32 accepted;
} TovelLauncherCKnownDump;

/* A list of choices. Only internal_resolutions and texture_filters have `values`, and both need them. In the other lists, the
 * value of a choice is its index. */
typedef struct TovelLauncherCChoices {
    const char* const* labels;
    const i32* values;
    i32 count;
} TovelLauncherCChoices;

/* File name patterns for file dialogs. */
typedef struct TovelLauncherCPatterns {
    const char* const* patterns;
    i32 count;
    const char* label;
} TovelLauncherCPatterns;

/* Reports the progress of a long operation of the host, which runs on the launcher's job thread. `fraction` is from 0 to 1, or
 * negative if it is unknown. `text` says what is being done. */
typedef void (*LauncherProgressFn)(void* progress_user, float fraction, const char* text);
/* Processes the file `in`, and writes the path of the result to `out`. Returns 0 on failure, with the reason in `message`. */
typedef int (*LauncherMakeFn)(const char* in, char* out, size_t out_size, char* message, size_t message_size,
                              LauncherProgressFn progress, void* progress_user);

enum { LAUNCHER_PLAYERS = 8, LAUNCHER_SHORTCUTS = 8, LAUNCHER_DISCS = 8, LAUNCHER_PAK_PORTS = 4 };

/* --- The game ----------------------------------------------------------------------------------------------------- */

typedef struct TovelLauncherCGameInfo {
    const char* title;
    const char* region_label;
    u32 expected_crc32; /* checksum of the cartridge */
    i32 expected_crc32_set;
    const u8 (*known_sha256)[32];
    u64 known_sha256_count;
    const char* const* known_sha1; /* SHA-1 digests in hexadecimal */
    u64 known_sha1_count;
    i32 save_media_offered; /* set for cartridges with a battery */
    i32 players;            /* number of players; 0 for the default of 2 */
    i32 msu1_supported;
    const char* msu1_patch_path; /* path of an IPS file */
    const char* msu1_patch_prompt;
    const char* battery_save_path;

    const char* system_name; /* name of the console, such as "PLAYSTATION" */
    const char* system_id;   /* id of the console, such as "psx" */
    const char* config_ini_path;
    const char* binds_path; /* path of keybinds.ini; null if it is in the working folder, like config.ini */
    i32 pad_modes_offered;
    i32 multitap_offered;
    i32 pad_kind; /* 2 if the game only supports digital pads, else 0 or 1 */
    i32 mouse_offered;

    /* Rows of the settings page. */
    i32 view_mode_offered;
    i32 display_extras_offered; /* offers sizes for the window, instead of scales */
    i32 fmv_filter_offered;
    i32 linear_filtering_withheld, sample_rate_withheld; /* hide these two rows, which are shown by default */
    i32 renderer_offered;
    i32 internal_resolution_offered;
    i32 supersampling_offered, antialiasing_offered, texture_filter_offered, screen_kind_offered, frame_interp_offered;
    i32 audio_extras_offered;
    i32 bios_named;    /* set if the hint beside PLAY names the missing BIOS (`bios_name`) */
    i32 bios_applies;  /* set if the player can choose a BIOS */
    i32 bios_optional; /* set if the game also runs without a chosen BIOS */

    const char* media_noun; /* word for what the player selects, such as "Disc" */
    const char* const* expected_serials;
    i32 expected_serial_count;
    int (*disc_verify)(const char* path, TovelLauncherCDiscVerify* out); /* returns 1 if it has filled in `out` */
    int (*memcard_inspect)(const char* path, TovelLauncherCMemcard* out);
    TovelLauncherCChoices screen_kinds, languages;
    const char* const* renderer_labels;
    i32 renderer_count;
    const char* renderer_note;
    TovelLauncherCChoices display_layouts, aspects;
    const char *aspect_label, *aspect_note;
    i32 aspect_experimental;

    i32 netplay_offered;
    const struct TovelLauncherCNetplayCallbacks* netplay;

    /* First-run setup and long work. */
    i32 setup_required;
    int (*bios_verify)(const char* path, TovelLauncherCBiosVerify* out);
    /* If this is set, it is used instead of bios_verify. */
    int (*bios_verify_for)(void* user, const char* path, const char* game, TovelLauncherCBiosVerify* out);
    void* bios_verify_user;
    const char* bios_name; /* name of the BIOS that the player has to supply; null if there is a built-in one */
    int (*prepare_disc)(const char* in, char* out, size_t out_size, char* message, size_t message_size);
    LauncherMakeFn prepare_disc_with_progress; /* used instead of prepare_disc if set */
    const char *setup_action_label, *setup_action_note;
    const char* rom_cache_name; /* name of the file that remembers the game's path; null for "rom.cfg" */
    void (*persist_setup)(void* user, const char* game, const char* bios);
    void* persist_setup_user;
    const struct TovelLauncherCModProvider* mod_provider;
    i32 motion_offered, scaling_filter_offered, affine_filter_offered;

    /* The code generator. */
    i32 codegen_ready;
    i32 generates_before_build; /* set if preparing the disc writes source code, so that a rebuild follows */
    i32 rebuild_relaunches;     /* set if the launcher ends after a rebuild, and the new program starts */
    const char *prepare_status, *prepare_done;
    LauncherMakeFn rebuild, pgo_optimize, fmv_timing;
    const char *rebuild_status, *rebuild_done;
    const char *pgo_status, *pgo_done;
    const char *fmv_timing_status, *fmv_timing_done;
    i32 toolchain_step;
    int (*toolchain_is_ready)(void);
    /* Installs the build tools. Mode 0 installs `archive`, mode 1 downloads the tools, and mode 2 downloads a newer version. */
    int (*ensure_toolchain_with_progress)(int mode, const char* archive, char* message, size_t message_size,
                                          LauncherProgressFn progress, void* progress_user);

    i32 rewind_offered, vsync_offered;
    i32 codegen_present; /* set if the host can translate code; without this, bios_prepare isn't offered */
    /* Returns 1 if there is a newer version of the build tools. */
    int (*toolchain_update_available)(char* installed, char* latest, size_t each_size);
    const char* (*toolchain_repair_note)(void);

    i32 assist_offered; /* offers cheats, which have a page of their own */
    const char* assist_note;
    const char* credits;
    i32 stylus_offered, solar_offered;

    /* Shortcuts of the host itself, with their keys and gamepad chords. */
    i32 host_shortcuts_offered;
    const char* const* host_shortcut_labels;
    i32 host_shortcut_count;
    const i32* key_defaults;                  /* default keys, as scancodes; null if the program's hotkeys are used instead */
    const i32* pad_chord_defaults;            /* default button combinations, each as 1000 plus a mask of buttons */
    i32 fast_forward_speed, fast_forward_max; /* the lowest speed, which is the default, and the highest one */

    const TovelLauncherCDiscSlot* disc_roster;
    i32 disc_roster_count;
    const char* window_icon_path;
    void (*persist_setup_discs)(const char* const* paths, int count);
    void* reserved;
    i32 frame_blend_offered, run_ahead_offered;
    i32 resume_mode; /* set if the launcher was opened from the running game; closing the window then resumes the game */
    i32 hotkeys_offered, scanlines_offered;
    TovelLauncherCPatterns rom_patterns, bios_patterns;
    const struct TovelLauncherCSettings* defaults; /* values for "Restore Defaults" */
    TovelLauncherCChoices internal_resolutions;
    const char* internal_resolution_note;
    i32 render_pipeline_offered;                  /* offers separate threads for rendering and presenting */
    void (*view_changed)(int entering, int view); /* called when the player enters (1) or leaves (0) the online pages */
    int (*bios_prepare)(const char* path, char* message, size_t message_size, LauncherProgressFn progress, void* progress_user);
    const char *bios_prepare_title, *bios_prepare_note, *bios_prepare_button, *bios_prepare_progress, *bios_prepare_done;
    i32 direct_shortcut; /* 1 + the number of the shortcut that the title puts on a single gamepad button, or 0 */
    TovelLauncherCChoices texture_filters;
    const TovelLauncherCKnownDump* known_dumps;
    i32 known_dump_count;
    const char* required_dump_note;
    /* Number of fast_forward_speed units per 1x, from 1 to 1000. Other values count as 1. */
    i32 fast_forward_scale;
    i32 disc_selection_locked;
    const char* regional_artwork;
    i32 quick_controls;
    i32 settings_kept_on_close; /* set if settings are saved when the launcher closes, not at once */
    i32 on_television;          /* set if the window fills the screen */

    /* Only for other consoles. */
    const char *password_text_path, *password_label, *password_record_label, *password_save_path;
    i32 password_save_size, password_record_offset;
    i32 integer_scale_offered, hdpack_offered, light_gun_offered, light_gun_in_settings, tpak_offered;
    i32 pak_ports;
    int (*tpak_inspect)(const char* rom, const char* save, TovelLauncherCTpakInfo* out);
    i32 rom_patch_offered;
    const char *rom_patch_label, *rom_patch_cache_dir, *rom_patch_expected_sha1;
    i32 shaders_offered, skip_fmv_offered;
    /* Describes a cartridge that matches no known one, for example "This is a prototype." Returns 0 if the cartridge is
     * unknown. */
    int (*describe_dump)(const char* path, char* out, size_t size);
    /* Called every frame. Returns 1 to close the window, as the window's own button does. */
    int (*has_to_close)(void);
    /* Called every frame, for checks that disc_verify couldn't wait for. `out` is what disc_verify returned last. Returns 1
     * once it has been completed. `out` is null in the last call, when the window closes. */
    int (*disc_examined)(TovelLauncherCDiscVerify* out);
    /* Why the player's match ended. If this is set, the launcher starts on its online pages and shows the reason. */
    const char* match_end;
    /* Why the game couldn't start. If this is set, the launcher starts on its mods page and shows the reason. */
    const char* mods_error;
    /* Called when a disc was selected and accepted, also for the first disc. If the disc belongs to another game, replaces the
     * settings with those of that game. */
    void (*game_selected)(const char* path, struct TovelLauncherCSettings* settings);
    /* One bit for each of renderer_labels, set for renderers that support the threads of render_pipeline_offered. */
    u32 renderers_with_threads;
} TovelLauncherCGameInfo;

/* --- The player's settings ---------------------------------------------------------------------------------------- */

enum { SOURCE_NONE, SOURCE_KEYBOARD, SOURCE_GAMEPAD };
enum { LAUNCHER_FULLSCREEN_OFF, LAUNCHER_FULLSCREEN_BORDERLESS, LAUNCHER_FULLSCREEN_EXCLUSIVE };
enum { LAUNCHER_VSYNC_ON = 1, LAUNCHER_VSYNC_OFF, LAUNCHER_VSYNC_ADAPTIVE };

/* A match that was arranged before the game started. */
typedef struct TovelLauncherCNetplayLaunch {
    u32 session;
    i32 slot;
    u8 rest[240]; /* data for the host and its network layer */
} TovelLauncherCNetplayLaunch;

typedef struct TovelLauncherCSettings {
    i32 output_method, window_scale, fullscreen;
    i32 ignore_aspect_ratio, linear_filtering, widescreen;

    i32 enable_audio, audio_freq, volume; /* audio_freq is in Hz, volume is from 0 to 100 */

    i32 source[LAUNCHER_PLAYERS];
    i32 deadzone[LAUNCHER_PLAYERS]; /* percent */
    i32 skip_launcher;
    i32 msu1_enabled;
    char msu1_dir[512];
    /* 1 for analog, 2 for digital, 0 for digital until the game turns on the sticks. */
    i32 pad_type[LAUNCHER_PLAYERS];
    i32 pad_id[LAUNCHER_PLAYERS]; /* SDL's id of the gamepad while it is connected */
    /* Set if the player hasn't chosen a gamepad, so that any gamepad will do. `source` applies until there is one. */
    i32 any_pad[LAUNCHER_PLAYERS];

    i32 shortcut_keys[LAUNCHER_SHORTCUTS]; /* keys, as scancodes */
    i32 shortcut_pads[LAUNCHER_SHORTCUTS]; /* gamepad inputs as numbers (model/input.h) */
    i32 assist_enabled;
    i32 fast_forward_speed; /* in units of fast_forward_scale */
    i32 fast_forward_mode;  /* 0 while the key is held, 1 to toggle */

    /* A window_width of 0 stands for a size that suits the display. */
    i32 aspect, window_width, renderer_id, supersampling, antialiasing, texture_filter, screen_kind;
    i32 frame_interp, interp_fps, spu_hq, skip_fmv, turbo_loads, language;
    char bios_path[512];
    i32 disc_selected; /* number of the disc, or 0 if the title has only one */

    char memcard_path[2][512];
    i32 memcard_enabled[2]; /* 1 if the card is enabled, -1 if it isn't */
    char audio_device[128];

    i32 mouse_source; /* set if the first player uses keyboard and mouse */
    float mouse_sensitivity;
    i32 mouse_invert_x, mouse_invert_y;
    i32 mouse_binds[3]; /* rows of the pad for the mouse buttons, or -1 */
    i32 integer_scale, hdpack_enabled;
    char hdpack_dir[512];
    i32 ws_cells, adaptive_view;

    char player_name[64];
    TovelLauncherCNetplayLaunch netplay_launch;
    char guid[LAUNCHER_PLAYERS][40];
    char pad_name[LAUNCHER_PLAYERS][64];
    float gyro_sensitivity;
    i32 sharp_scaling; /* used instead of linear_filtering */
    i32 affine_filter;

    char solar_zip[16], solar_country[8];
    /* The source is 0 for live values, and 1 for a fixed one. The manual step is from 0 to 8. The full sun is in W/m2. */
    i32 solar_source, solar_manual_step, solar_full_sun;
    i32 display_layout;
    i32 multitap, multitap_analog;
    i32 rewind_depth, rewind_interval; /* number of savestates, and number of frames between them */
    char shader_path[512];
    i32 fmv_filter, vsync;

    i32 rom_patch_apply;
    char rom_patch_path[512], rom_patch_source[512];
    char rom_patch_sha1[41], rom_patch_crc32[9];

    i32 rewind_enabled;
    char renderer[64];
    i32 frame_blend, run_ahead, scanlines, scanline_strength;
    i32 netplay_mode, internal_resolution;
    i32 zapper_mouse, zapper_crosshair; /* 1 on, -1 off */
    i32 render_thread, present_thread, smooth_motion;
    i32 controller_view, virtual_stylus;

    i32 tpak_state[LAUNCHER_PAK_PORTS]; /* 0 for the cartridge's default, 1 fitted, -1 removed */
    char tpak_rom[LAUNCHER_PAK_PORTS][512], tpak_save[LAUNCHER_PAK_PORTS][512];
    u8 unused[1064];
} TovelLauncherCSettings;

/* --- Calls -------------------------------------------------------------------------------------------------------- */

enum {
    LAUNCHER_PLAY,             /* the player pressed PLAY or resumed the game, and `out_path` holds the game's file */
    LAUNCHER_CLOSED,           /* the player closed the window, or quit */
    LAUNCHER_CANNOT_START,     /* the window couldn't be opened */
    LAUNCHER_RELAUNCH,         /* the caller has to start the program that tovel_launcher_relaunch_exe returns */
    LAUNCHER_REGIONAL_HANDOFF, /* another region's program plays this disc; no settings were saved */
};

/* Shows the launcher, and returns one of the results above. Call it once per process, on the main thread. `rom_path` is the
 * path of the game's file as the host knows it, or null. */
int tovel_launcher_run_window(const char* title, TovelLauncherCSettings* settings, const TovelLauncherCGameInfo* info,
                              const void* reserved, const char* rom_path, char* out_path, size_t out_size);
void tovel_launcher_set_preserve_sdl(int preserve);      /* leaves SDL initialized for the game */
int tovel_launcher_relaunch_exe(char* out, size_t size); /* returns 0 if there is no program to start */

/* Writes a "[boot-timing]" line to standard error if PSX_LAUNCHER_BOOT_TIMING is set. */
void launcher_boot_timing_mark(const char* label);

const char* launcher_i18n_language(void);
const char* launcher_i18n_text(const char* text); /* returns the text in the player's language, and never null */

#ifdef __cplusplus
}
#endif

#endif
