/* The launcher: the window before the game. The host describes the game in one record and passes the player's
 * settings in another; the launcher returns the settings and what the player chose.
 *
 *     TovelLauncherCGameInfo info = {0};        what isn't filled in isn't offered
 *     TovelLauncherCSettings settings = {0};
 *     tovel_launcher_set_preserve_sdl(1);
 *     int chosen = tovel_launcher_run_window("Game", &settings, &info, 0, disc, path, sizeof path);
 *
 * Flags are 0 or not 0. Texts are UTF-8 and owned by the host; null and "" both mean none. A list is a pointer and a count,
 * and is empty if either is 0. Everything that the records point to must stay valid until the call returns. Valid C. */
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
    i32 fingerprint_ok;   /* also if none is expected */
    char fingerprint[65]; /* of the table of contents */
    char message[400];
    i32 is_raw_dump;       /* the host may be able to convert it */
    i32 regional_handoff;  /* another region's program plays this disc */
    char artwork[64];      /* the folder with the game's covers; "": named after its serial */
    char window_title[96]; /* "": unchanged */
} TovelLauncherCDiscVerify;

typedef struct TovelLauncherCBiosVerify {
    i32 accepted; /* can be used now */
    i32 crc_mismatch;
    char message[160];
    i32 needs_build; /* it has to be built into the program first */
    i32 overridden;  /* the host uses its own, whatever the player chooses */
} TovelLauncherCBiosVerify;

typedef struct TovelLauncherCMemcard {
    i32 formatted;
    i32 used_blocks;
    u8 block_used[15];
    char problem[64]; /* why nothing can be saved there; "": saving works */
} TovelLauncherCMemcard;

typedef struct TovelLauncherCTpakInfo {
    u32 reserved;
    char title[96], owner[32], owner_id[16];
    i32 kind; /* 1 to 4: the cartridge's color */
} TovelLauncherCTpakInfo;

/* --- What the record of the game points to ------------------------------------------------------------------------ */

typedef struct TovelLauncherCDiscSlot {
    i32 number;               /* 0: its place in the list, from 1 */
    const char* label;        /* null: "Disc 2" */
    const char* default_path; /* until the player picks one */
} TovelLauncherCDiscSlot;

typedef struct TovelLauncherCKnownDump { /* of a cartridge */
    const char *name, *sha256, *sha1, *crc32;
    const char* note; /* for players who have this dump */
    i32 accepted;
} TovelLauncherCKnownDump;

typedef struct TovelLauncherCChoices {
    const char* const* labels;
    const i32* values; /* null: the labels' indexes */
    i32 count;
} TovelLauncherCChoices;

typedef struct TovelLauncherCPatterns { /* for file dialogs */
    const char* const* patterns;
    i32 count;
    const char* label;
} TovelLauncherCPatterns;

/* Reports the progress of a long operation of the host, which runs on the launcher's job thread: a fraction of 0 to 1
 * (negative: unknown), and what is being done. */
typedef void (*LauncherProgressFn)(void* progress_user, float fraction, const char* text);
/* Writes the path of the result to `out`. 0: failed, `message` says why. */
typedef int (*LauncherMakeFn)(const char* in, char* out, size_t out_size, char* message, size_t message_size,
                              LauncherProgressFn progress, void* progress_user);

enum { LAUNCHER_PLAYERS = 8, LAUNCHER_SHORTCUTS = 8, LAUNCHER_DISCS = 8, LAUNCHER_PAK_PORTS = 4 };

/* --- The game ----------------------------------------------------------------------------------------------------- */

typedef struct TovelLauncherCGameInfo {
    const char* title;
    const char* region_label;
    u32 expected_crc32; /* of a cartridge */
    i32 expected_crc32_set;
    const u8 (*known_sha256)[32];
    u64 known_sha256_count;
    const char* const* known_sha1; /* lower-case digits */
    u64 known_sha1_count;
    i32 save_media_offered; /* cartridges with a battery */
    i32 players;            /* 0: 2 */
    i32 msu1_supported;
    const char* msu1_patch_path; /* an IPS file */
    const char* msu1_patch_prompt;
    const char* battery_save_path;

    const char* system_name; /* "PLAYSTATION" */
    const char* system_id;   /* "psx" */
    const char* config_ini_path;
    const char* binds_path; /* keybinds.ini; null: in the working folder, like config.ini */
    i32 pad_modes_offered;
    i32 multitap_offered;
    i32 pad_kind; /* 0 to 2 */
    i32 mouse_offered;

    /* Rows of the video page. */
    i32 view_mode_offered;
    i32 display_extras_offered; /* window size */
    i32 fmv_filter_offered;
    i32 linear_filtering_withheld, sample_rate_withheld; /* hide these rows, which are shown by default */
    i32 renderer_offered;
    i32 internal_resolution_offered;
    i32 supersampling_offered, antialiasing_offered, texture_filter_offered, screen_kind_offered, frame_interp_offered;
    i32 audio_extras_offered;
    i32 bios_named;    /* a file of this name is required: bios_name */
    i32 bios_applies;  /* the player chooses a BIOS */
    i32 bios_optional; /* or plays without one */

    const char* media_noun; /* "Disc" */
    const char* const* expected_serials;
    i32 expected_serial_count;
    int (*disc_verify)(const char* path, TovelLauncherCDiscVerify* out); /* 1: `out` is filled in */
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
    int (*bios_verify_for)(void* user, const char* path, const char* game, TovelLauncherCBiosVerify* out); /* preferred */
    void* bios_verify_user;
    const char* bios_name;
    int (*prepare_disc)(const char* in, char* out, size_t out_size, char* message, size_t message_size);
    LauncherMakeFn prepare_disc_with_progress; /* preferred */
    const char *setup_action_label, *setup_action_note;
    const char* rom_cache_name; /* null: "rom.cfg" */
    void (*persist_setup)(void* user, const char* game, const char* bios);
    void* persist_setup_user;
    const struct TovelLauncherCModProvider* mod_provider;
    i32 motion_offered, scaling_filter_offered, affine_filter_offered;

    /* The code generator. */
    i32 codegen_ready;
    i32 generates_before_build; /* preparing the disc writes source code: a rebuild follows */
    i32 rebuild_relaunches;     /* the launcher ends, and the new program starts */
    const char *prepare_status, *prepare_done;
    LauncherMakeFn rebuild, pgo_optimize, fmv_timing;
    const char *rebuild_status, *rebuild_done;
    const char *pgo_status, *pgo_done;
    const char *fmv_timing_status, *fmv_timing_done;
    i32 toolchain_step;
    int (*toolchain_is_ready)(void);
    /* mode: 0 installs `archive`, 1 downloads, 2 downloads a newer one */
    int (*ensure_toolchain_with_progress)(int mode, const char* archive, char* message, size_t message_size,
                                          LauncherProgressFn progress, void* progress_user);

    i32 rewind_offered, vsync_offered;
    i32 codegen_present;
    int (*toolchain_update_available)(char* installed, char* latest, size_t each_size); /* 1: there is a newer one */
    const char* (*toolchain_repair_note)(void);

    i32 assist_offered; /* cheats and their page */
    const char* assist_note;
    const char* credits;
    i32 stylus_offered, solar_offered;

    /* Keys and gamepad chords of the host itself. */
    i32 host_shortcuts_offered;
    const char* const* host_shortcut_labels;
    i32 host_shortcut_count;
    const i32* key_defaults;       /* scancodes */
    const i32* pad_chord_defaults; /* 1000 and a mask of buttons */
    i32 fast_forward_speed, fast_forward_max;

    const TovelLauncherCDiscSlot* disc_roster;
    i32 disc_roster_count;
    const char* window_icon_path;
    void (*persist_setup_discs)(const char* const* paths, int count);
    void* reserved;
    i32 frame_blend_offered, run_ahead_offered;
    i32 resume_mode; /* opened from the running game */
    i32 hotkeys_offered, scanlines_offered;
    TovelLauncherCPatterns rom_patterns, bios_patterns;
    const struct TovelLauncherCSettings* defaults; /* for "restore defaults" */
    TovelLauncherCChoices internal_resolutions;
    const char* internal_resolution_note;
    i32 render_pipeline_offered; /* render and present threads */
    void (*view_changed)(int entering, int view);
    int (*bios_prepare)(const char* path, char* message, size_t message_size, LauncherProgressFn progress, void* progress_user);
    const char *bios_prepare_title, *bios_prepare_note, *bios_prepare_button, *bios_prepare_progress, *bios_prepare_done;
    i32 direct_shortcut; /* 1 + the shortcut for which the title names a single button; 0: none */
    TovelLauncherCChoices texture_filters;
    const TovelLauncherCKnownDump* known_dumps;
    i32 known_dump_count;
    const char* required_dump_note;
    i32 fast_forward_scale; /* units of fast_forward_speed per 1x; 1 to 1000, else 1 */
    i32 disc_selection_locked;
    const char* regional_artwork;
    i32 quick_controls;
    i32 settings_kept_on_close; /* settings are saved when the launcher closes, not at once */
    i32 on_television;          /* the window fills the screen */

    /* Other consoles. */
    const char *password_text_path, *password_label, *password_record_label, *password_save_path;
    i32 password_save_size, password_record_offset;
    i32 integer_scale_offered, hdpack_offered, light_gun_offered, light_gun_in_settings, tpak_offered;
    i32 pak_ports;
    int (*tpak_inspect)(const char* rom, const char* save, TovelLauncherCTpakInfo* out);
    i32 rom_patch_offered;
    const char *rom_patch_label, *rom_patch_cache_dir, *rom_patch_expected_sha1;
    i32 shaders_offered, skip_fmv_offered;
    /* Describes a cartridge that matches nothing above: "This is a prototype." 0: unknown. */
    int (*describe_dump)(const char* path, char* out, size_t size);
    int (*has_to_close)(void); /* called every frame: 1 closes the window as its own button does */
    /* Called every frame, for checks that disc_verify couldn't wait for. 1: `out` now has the complete result for its last
     * disc. `out` is null in the last call, when the window closes. */
    int (*disc_examined)(TovelLauncherCDiscVerify* out);
    const char* match_end;  /* why the player's match ended: the launcher starts on its online pages, and shows this */
    const char* mods_error; /* why the game couldn't start: the launcher starts on its mods page, and shows this */
    /* Another disc was selected. If it belongs to another game, replaces the previous game's settings with that game's own. */
    void (*game_selected)(const char* path, struct TovelLauncherCSettings* settings);
    u32 renderers_with_threads; /* a bit for each of renderer_labels: those that support render_pipeline_offered */
} TovelLauncherCGameInfo;

/* --- The player's settings ---------------------------------------------------------------------------------------- */

enum { SOURCE_NONE, SOURCE_KEYBOARD, SOURCE_GAMEPAD };
enum { LAUNCHER_FULLSCREEN_OFF, LAUNCHER_FULLSCREEN_BORDERLESS, LAUNCHER_FULLSCREEN_EXCLUSIVE };
enum { LAUNCHER_VSYNC_ON = 1, LAUNCHER_VSYNC_OFF, LAUNCHER_VSYNC_ADAPTIVE };

/* A match that was arranged before the game started. */
typedef struct TovelLauncherCNetplayLaunch {
    u32 session;
    i32 slot;
    u8 rest[240]; /* only for the host and its network layer */
} TovelLauncherCNetplayLaunch;

typedef struct TovelLauncherCSettings {
    i32 output_method, window_scale, fullscreen;
    i32 ignore_aspect_ratio, linear_filtering, widescreen;

    i32 enable_audio, audio_freq, volume; /* Hz; 0 to 100 */

    i32 source[LAUNCHER_PLAYERS];
    i32 deadzone[LAUNCHER_PLAYERS]; /* percent */
    i32 skip_launcher;
    i32 msu1_enabled;
    char msu1_dir[512];
    i32 pad_type[LAUNCHER_PLAYERS]; /* 1 analog, 2 digital; 0: digital until the game turns on the sticks */
    i32 pad_id[LAUNCHER_PLAYERS];   /* SDL's, while it is connected */
    i32 any_pad[LAUNCHER_PLAYERS];  /* not chosen by the player: any gamepad will do; until there is one, `source` applies */

    i32 shortcut_keys[LAUNCHER_SHORTCUTS]; /* scancodes */
    i32 shortcut_pads[LAUNCHER_SHORTCUTS]; /* gamepad inputs as numbers (model/input.h) */
    i32 assist_enabled;
    i32 fast_forward_speed; /* in units of fast_forward_scale */
    i32 fast_forward_mode;  /* 0 while held, 1 toggle */

    i32 aspect, window_width /* 0: what suits the display */, renderer_id, supersampling, antialiasing, texture_filter,
        screen_kind;
    i32 frame_interp, interp_fps, spu_hq, skip_fmv, turbo_loads, language;
    char bios_path[512];
    i32 disc_selected; /* number of the disc; 0: the title has one */

    char memcard_path[2][512];
    i32 memcard_enabled[2]; /* 1 on, -1 off */
    char audio_device[128];

    i32 mouse_source; /* the first player has keyboard and mouse */
    float mouse_sensitivity;
    i32 mouse_invert_x, mouse_invert_y;
    i32 mouse_binds[3]; /* pad rows of the buttons, or -1 */
    i32 integer_scale, hdpack_enabled;
    char hdpack_dir[512];
    i32 ws_cells, adaptive_view;

    char player_name[64];
    TovelLauncherCNetplayLaunch netplay_launch;
    char guid[LAUNCHER_PLAYERS][40];
    char pad_name[LAUNCHER_PLAYERS][64];
    float gyro_sensitivity;
    i32 sharp_scaling; /* instead of linear_filtering */
    i32 affine_filter;

    char solar_zip[16], solar_country[8];
    i32 solar_source, solar_manual_step, solar_full_sun; /* 0 live, 1 fixed; 0 to 8; W/m2 */
    i32 display_layout;
    i32 multitap, multitap_analog;
    i32 rewind_depth, rewind_interval; /* states; frames */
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

    i32 tpak_state[LAUNCHER_PAK_PORTS]; /* 0 default of the cartridge, 1 fitted, -1 removed */
    char tpak_rom[LAUNCHER_PAK_PORTS][512], tpak_save[LAUNCHER_PAK_PORTS][512];
    u8 unused[1096];
} TovelLauncherCSettings;

/* --- Calls -------------------------------------------------------------------------------------------------------- */

enum {
    LAUNCHER_PLAY,             /* `out_path` holds the game's file */
    LAUNCHER_CLOSED,           /* the player closed the window, or quit */
    LAUNCHER_CANNOT_START,     /* there is no window */
    LAUNCHER_RELAUNCH,         /* start the new program: tovel_launcher_relaunch_exe */
    LAUNCHER_REGIONAL_HANDOFF, /* another region's program plays this disc; no settings were saved */
};

/* Once per process, on the main thread. `rom_path` is the game's file as the host knows it, or null. */
int tovel_launcher_run_window(const char* title, TovelLauncherCSettings* settings, const TovelLauncherCGameInfo* info,
                              const void* reserved, const char* rom_path, char* out_path, size_t out_size);
void tovel_launcher_set_preserve_sdl(int preserve);      /* leaves SDL initialized for the game */
int tovel_launcher_relaunch_exe(char* out, size_t size); /* 0: there is none */

/* "[boot-timing]" lines on standard error, when PSX_LAUNCHER_BOOT_TIMING is set. */
void launcher_boot_timing_mark(const char* label);

const char* launcher_i18n_language(void);
const char* launcher_i18n_text(const char* text); /* in the player's language; never null */

#ifdef __cplusplus
}
#endif

#endif
