// The interface between the host and the in-game menu. A *provider* draws the menu and handles its input: it supplies a record
// of functions, and gets another one with the host's operations.
//
// This file also has the functions that pause the guest, and those that draw over the finished picture.
#pragma once

#include "common/types.h"
#include "runtime/present/overlay_images.h"

struct SDL_Renderer;
struct SDL_Window;
struct TovelLauncherCGameInfo; // defined by the launcher
struct TovelLauncherCSettings;

// --- Video settings ---
struct PsxHostVideoSettings {
    i32 fullscreen; // FullscreenMode
    i32 frame_generation;
    i32 renderer; // 0 for software, 1 for OpenGL, 2 for Vulkan
    // Number of lines, from 2 to 8640. Special values: 1 for the console's own resolution, -1 for the display's, -2 for one
    // that is adjusted at run time, 0 if it isn't set.
    i32 resolution;
    // Pixels for each pixel of the console, when the program started.
    i32 scale;
    i32 render_thread;
    i32 present_thread;
    i32 supersample; // in thousandths, from 1000 (off) to 4000
};

enum : u32 { VIDEO_LIVE_FULLSCREEN = 1, VIDEO_LIVE_FRAME_GENERATION = 0x40, VIDEO_LIVE_RESOLUTION = 0x80 };
enum : u32 {
    VIDEO_RESTART_RENDERER = 1,
    VIDEO_RESTART_SCALE = 2,
    VIDEO_RESTART_THREADS = 4,
    VIDEO_RESTART_ALL = 7,
    VIDEO_REFUSED_LIVE = 8,          // the change was refused, because netplay is active
    VIDEO_AFTER_MATCH = 0x80000000u, // the change takes effect after the netplay match
};
// Compare two sets of settings. The first function returns which changes can take effect at once, the others return which need
// a restart. All return 0 if a pointer is null. `live_capable` is set if the renderer can change its resolution while it runs.
u32 psx_host_video_live_changes(const PsxHostVideoSettings* running, const PsxHostVideoSettings* requested);
u32 psx_host_video_restart_bits(const PsxHostVideoSettings* running, const PsxHostVideoSettings* requested);
u32 psx_host_video_restart_bits_backend(const PsxHostVideoSettings* running, const PsxHostVideoSettings* requested,
                                        bool live_capable);

// --- Provider and host ---
enum { MENU_EXIT_QUIT, MENU_EXIT_FRONT_END, MENU_EXIT_RELAUNCH };

// The host's operations. They may be called on any thread, and take effect in the host's next frame. If an operation is null,
// it isn't available.
struct PsxMenuHost {
    u32 version; // always 1
    // Pauses the guest while the menu is open. Returns 0 if the host refuses to pause.
    int (*set_paused)(int paused);
    int (*netplay_active)();
    void (*video_get)(PsxHostVideoSettings* out);
    // Requests other video settings. Returns which of the changes need a restart.
    u32 (*video_apply)(const PsxHostVideoSettings* requested);
    // Sets an option of a mod's feature. If `option` is null, turns the feature itself on if the value is "true", and off
    // otherwise. Returns 1 if the change takes effect at once.
    int (*mod_set)(const char* package, const char* feature, const char* option, const char* value);
    void (*reload_bindings)();
    void (*request_exit)(int kind);
    int (*disc_count)(); // returns 0 unless the game has several discs
    int (*disc_mounted)();
    const char* (*disc_path)(int disc);
    // Requests another disc. Returns 0 if the disc will be inserted, -1 if there is no such disc, or 3 if netplay is active.
    int (*disc_insert)(int disc);
    void (*launcher_game_info)(TovelLauncherCGameInfo* out);
    void (*launcher_settings_get)(TovelLauncherCSettings* out);
    u32 (*launcher_settings_apply)(const TovelLauncherCSettings* in);
    const char* assets_dir;
    int default_selection; // always 0
    void* reserved[3];
};

// The menu's functions. Each of them may be null.
struct PsxMenuProvider {
    u32 version; // always 1
    const char* name;
    void* user; // passed to all functions as their first argument
    int (*attach)(void* user, SDL_Window* window, void* gl_context, const PsxMenuHost* host); // returns 0 to refuse
    int (*event)(void* user, const void* sdl_event); // returns 1 if the menu has consumed the event
    int (*is_open)(void* user);
    void (*set_open)(void* user, int open);
    void (*draw)(void* user, int width, int height); // see "Over the picture" below
    void (*detach)(void* user);
};

// Sets the provider. Call this before the host attaches the menu. Returns false if the provider has the wrong version.
bool psx_menu_set_provider(const PsxMenuProvider* provider);
const PsxMenuProvider* psx_menu_provider();

// --- Pausing the guest ---
// Adds a reason for pausing the guest, which runs again after all reasons were removed. The string has to stay valid. Returns
// false if there are eight reasons already, or if the probe refuses.
bool psx_host_pause_push(const char* reason);
void psx_host_pause_pop();
int psx_host_pause_depth();
const char* psx_host_pause_reason(); // returns the latest reason, or null if the guest isn't paused
void psx_host_pause_set_refuse_probe(bool (*probe)(const char* reason));

// --- Over the picture ---
// Presenters except Vulkan's call these functions before they show a picture, with the window's size in pixels. They call the
// mods' callback first (psx_host_set_hud_draw_cb in plugin_api.h), and then the menu's. Messages are drawn last.
//
// Normally, OpenGL's context is current and draws into the window. If the window has an SDL renderer instead,
// g_host_overlay_renderer is set, and only the menu's callback is called.
using HostDraw = void (*)(int width, int height, void* data);
void psx_host_hud_draw(int width, int height);
bool psx_host_hud_has_draw();
void psx_host_overlay_draw(int width, int height);
extern SDL_Renderer* g_host_overlay_renderer;

// Sets the callback, or removes it if `draw` is null. When this function returns, the previous callback is no longer running,
// unless it is the caller itself.
void psx_host_overlay_set_draw_cb(HostDraw draw, void* data);
bool psx_host_overlay_has_draw();

// The menus supply the next two functions (runtime/menu/disc_menu.cpp).
//
// Returns the picture of the disc menu or the savestate menu. Its pixels are 0xAARRGGBB, and it has to be stretched over the
// whole window. Returns false, null and zeros if neither menu is open.
bool psx_host_menu_overlay_image(const u32** pixels, int* width, int* height);
// Returns that picture together with the picture of the rewind browser. They are made for the shape of the window, so that
// nothing looks stretched. If `with_game_menu` is set, the in-game menu is included, too, for presenters that don't call
// psx_host_overlay_draw. Only the emulation thread may call this function.
OverlayImages psx_host_overlay_images(int window_w, int window_h, bool with_game_menu);

// --- Who gets the input ---
// Sets a function that is offered the host's events before the hotkeys. Changes of devices, the fullscreen key and input that a
// mod reads from the mouse are handled even earlier.
void psx_host_set_input_sink(int (*sink)(const void* sdl_event, void* context), void* context);
bool psx_host_input_sink_dispatch(const void* sdl_event); // returns true if the sink has consumed the event
// Call this when a menu opens or closes. While it is open, it gets all input, and the game's controllers are at rest.
void psx_host_set_ui_capture(bool on);
bool psx_host_ui_capture_active();
