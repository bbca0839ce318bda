/* The part of plugin_api.h for titles that have a game menu of their own. Valid C.
 *
 * The menu is a *provider*: it supplies a record of functions, and gets another one with the host's operations. Menus in C++ can
 * let launcher/runtime_ui.h draw their rows. */
#ifndef RUNTIME_PLUGIN_MENU_H
#define RUNTIME_PLUGIN_MENU_H

#include "common/types.h"

#ifdef __cplusplus
extern "C" {
#endif

struct SDL_Renderer;
struct SDL_Window;
struct TovelLauncherCGameInfo; /* launcher/launcher.h */
struct TovelLauncherCSettings;

typedef struct PsxHostVideoSettings {
    i32 fullscreen; /* 0 for a window, 1 for fullscreen, 2 for exclusive fullscreen */
    i32 frame_generation;
    i32 renderer; /* 0 for software, 1 for OpenGL, 2 for Vulkan */
    /* Number of lines, from 2 to 8640. Special values: 1 for the console's own resolution, -1 for the display's, -2 for one
     * that is adjusted at run time, 0 if it isn't set. */
    i32 resolution;
    i32 scale; /* pixels for each pixel of the console, when the program started */
    i32 render_thread;
    i32 present_thread;
    i32 supersample; /* in thousandths, from 1000 (off) to 4000 */
} PsxHostVideoSettings;

/* Returned by video_apply. Some changes need a restart, for which the menu can call request_exit. */
enum {
    VIDEO_RESTART_RENDERER = 1,
    VIDEO_RESTART_SCALE = 2,
    VIDEO_RESTART_THREADS = 4,
    VIDEO_RESTART_ALL = 7,
    VIDEO_AFTER_MATCH = 0x80000000u /* the change takes effect after the netplay match */
};

enum { MENU_EXIT_QUIT, MENU_EXIT_FRONT_END, MENU_EXIT_RELAUNCH };

/* The host's operations. They may be called on any thread, and take effect in the host's next frame. If an operation is null,
 * it isn't available. */
typedef struct PsxMenuHost {
    u32 version; /* always 1 */
    /* Pauses the guest while the menu is open. Returns 0 if the host refuses to pause. */
    int (*set_paused)(int paused);
    int (*netplay_active)(void);
    void (*video_get)(PsxHostVideoSettings* out);
    /* Requests other video settings. Returns which of the changes need a restart. */
    u32 (*video_apply)(const PsxHostVideoSettings* requested);
    /* Sets an option of a mod's feature. If `option` is null, turns the feature itself on if the value is "true", and off
     * otherwise. Returns 1 if the feature can apply the change at once. */
    int (*mod_set)(const char* package, const char* feature, const char* option, const char* value);
    void (*reload_bindings)(void);
    void (*request_exit)(int kind); /* MENU_EXIT_ */
    int (*disc_count)(void);        /* returns 0 unless the game has several discs */
    int (*disc_mounted)(void);
    const char* (*disc_path)(int disc);
    /* Requests another disc. Returns 0 if the disc will be inserted, -1 if there is no such disc, or 3 if netplay is active. */
    int (*disc_insert)(int disc);
    void (*launcher_game_info)(struct TovelLauncherCGameInfo* out);
    void (*launcher_settings_get)(struct TovelLauncherCSettings* out);
    u32 (*launcher_settings_apply)(const struct TovelLauncherCSettings* in);
    const char* assets_dir;
    int default_selection; /* always 0 */
    void* reserved[3];
} PsxMenuHost;

/* The menu's functions. All except `attach` may be null. */
typedef struct PsxMenuProvider {
    u32 version; /* always 1 */
    const char* name;
    void* user; /* passed to all functions as their first argument */
    int (*attach)(void* user, struct SDL_Window* window, void* gl_context, const PsxMenuHost* host); /* returns 0 to refuse */
    int (*event)(void* user, const void* sdl_event); /* returns 1 if the menu has consumed the event */
    int (*is_open)(void* user);
    void (*set_open)(void* user, int open);
    /* Draws over each picture, in a window of this size. Normally, OpenGL's context is current. If the window has an SDL renderer
     * instead, g_host_overlay_renderer is set. May be called on another thread. Vulkan's pictures don't show the menu. */
    void (*draw)(void* user, int width, int height);
    void (*detach)(void* user);
} PsxMenuProvider;

extern struct SDL_Renderer* g_host_overlay_renderer;

/* Replaces the game menu, or restores it if `provider` is null. Call while activated. */
int psx_menu_set_provider(const PsxMenuProvider* provider);

/* Passes a command to the usual game menu: 0 opens or closes it. 1 goes back, 2 to 5 move up, down, left and right, and 6
 * accepts. */
void tovel_ui_psx_menu_input(u32 command);

/* --- Pausing the guest. During a pause, the host calls the menu's functions, but no other callbacks --- */
/* Adds a reason for pausing the guest, which runs again after all reasons were removed. The string has to stay valid. Returns 0
 * if there are eight reasons already, or if netplay is active. */
int psx_host_pause_push(const char* reason);
void psx_host_pause_pop(void);
int psx_host_pause_depth(void);
const char* psx_host_pause_reason(void); /* returns the latest reason, or null if the guest isn't paused */

#ifdef __cplusplus
}
#endif

#endif
