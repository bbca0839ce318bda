// The interface between the host and the in-game menu. A *provider* draws the menu and handles its input: it gets the host's
// operations, and supplies a record of its own. Also here: what pauses the guest, and what is drawn over the finished picture.
#pragma once

#include "common/types.h"
#include "runtime/present/overlay_images.h"

struct SDL_Renderer;
struct SDL_Window;
struct TovelLauncherCGameInfo; // the launcher's
struct TovelLauncherCSettings;

// --- Video settings ---
struct PsxHostVideoSettings {
    i32 fullscreen; // FullscreenMode
    i32 frame_generation;
    i32 renderer;   // 0 software, 1 OpenGL, 2 Vulkan
    i32 resolution; // lines: 1 native, 2 to 8640, -1 the display's, -2 adjusted at run time; 0 not set
    i32 scale;      // when the program started: pixels per pixel of the console
    i32 render_thread;
    i32 present_thread;
    i32 supersample; // thousandths; 1000 is off, 4000 the most
};

enum : u32 { VIDEO_LIVE_FULLSCREEN = 1, VIDEO_LIVE_FRAME_GENERATION = 0x40, VIDEO_LIVE_RESOLUTION = 0x80 };
enum : u32 {
    VIDEO_RESTART_RENDERER = 1,
    VIDEO_RESTART_SCALE = 2,
    VIDEO_RESTART_THREADS = 4,
    VIDEO_RESTART_ALL = 7,
    VIDEO_REFUSED_LIVE = 8,          // not changed during netplay
    VIDEO_AFTER_MATCH = 0x80000000u, // will be changed after the netplay match
};
// Which changes can take effect at once, and which need a restart; 0 if either argument is null. `live_capable`: the renderer
// can change its resolution while it runs.
u32 psx_host_video_live_changes(const PsxHostVideoSettings* running, const PsxHostVideoSettings* requested);
u32 psx_host_video_restart_bits(const PsxHostVideoSettings* running, const PsxHostVideoSettings* requested);
u32 psx_host_video_restart_bits_backend(const PsxHostVideoSettings* running, const PsxHostVideoSettings* requested,
                                        bool live_capable);

// --- Provider and host ---
enum { MENU_EXIT_QUIT, MENU_EXIT_FRONT_END, MENU_EXIT_RELAUNCH };

// Operations may be called on any thread, and take effect in the host's next frame. Null: not available.
struct PsxMenuHost {
    u32 version;                   // 1
    int (*set_paused)(int paused); // pauses the guest while the menu is open; 0: refused
    int (*netplay_active)();
    void (*video_get)(PsxHostVideoSettings* out);
    u32 (*video_apply)(const PsxHostVideoSettings* requested); // returns what needs a restart
    // Turns a feature on or off ("true"), or sets one of its options. Returns 1 if that takes effect at once.
    int (*mod_set)(const char* package, const char* feature, const char* option, const char* value);
    void (*reload_bindings)();
    void (*request_exit)(int kind);
    int (*disc_count)(); // 0 unless there are several
    int (*disc_mounted)();
    const char* (*disc_path)(int disc);
    int (*disc_insert)(int disc); // 0: will be done; -1: no such disc; 3: refused during netplay
    void (*launcher_game_info)(TovelLauncherCGameInfo* out);
    void (*launcher_settings_get)(TovelLauncherCSettings* out);
    u32 (*launcher_settings_apply)(const TovelLauncherCSettings* in);
    const char* assets_dir;
    int default_selection; // always 0
    void* reserved[3];
};

// Any operation may be null.
struct PsxMenuProvider {
    u32 version; // 1
    const char* name;
    void* user; // first argument of all that follows
    int (*attach)(void* user, SDL_Window* window, void* gl_context, const PsxMenuHost* host); // 0: refused
    int (*event)(void* user, const void* sdl_event);                                          // 1: the menu has consumed it
    int (*is_open)(void* user);
    void (*set_open)(void* user, int open);
    void (*draw)(void* user, int width, int height); // see "Over the picture"
    void (*detach)(void* user);
};

// Call before the host attaches the menu. False: wrong version.
bool psx_menu_set_provider(const PsxMenuProvider* provider);
const PsxMenuProvider* psx_menu_provider();

// --- Pausing the guest ---
// At most eight reasons at a time; the strings have to stay valid. False: no room, or the probe refuses.
bool psx_host_pause_push(const char* reason);
void psx_host_pause_pop();
int psx_host_pause_depth();
const char* psx_host_pause_reason(); // the latest; null while the guest isn't paused
void psx_host_pause_set_refuse_probe(bool (*probe)(const char* reason));

// --- Over the picture ---
// Presenters call these with the window's size in pixels before they show the picture: first the mods' callback
// (psx_host_set_hud_draw_cb in plugin_api.h), then the menu's. Messages are drawn last. OpenGL's context is current, and draws
// into the window. If the window has an SDL renderer instead, g_host_overlay_renderer is set, and only the menu's callback is
// called.
using HostDraw = void (*)(int width, int height, void* data);
void psx_host_hud_draw(int width, int height);
void psx_host_overlay_draw(int width, int height);
extern SDL_Renderer* g_host_overlay_renderer;

// Null removes the callback. When this returns, the previous one is no longer running, unless it is the caller.
void psx_host_overlay_set_draw_cb(HostDraw draw, void* data);
bool psx_host_overlay_has_draw();

// The disc menu's picture, or the savestate menu's: 0xAARRGGBB, to be stretched over the whole window. False, null and
// zeros when neither is open.
bool psx_host_menu_overlay_image(const u32** pixels, int* width, int* height);
// The same, with the rewind browser's picture. Save states and rewind get the window's shape, so that nothing looks stretched.
// Emulation thread only. `with_game_menu`: also the in-game menu's picture, for presenters that don't call
// psx_host_overlay_draw.
OverlayImages psx_host_overlay_images(int window_w, int window_h, bool with_game_menu);

// --- Who gets the input ---
// The sink is offered every event of the host first.
void psx_host_set_input_sink(int (*sink)(const void* sdl_event, void* context), void* context);
bool psx_host_input_sink_dispatch(const void* sdl_event); // true: the sink has consumed it
void psx_host_set_ui_capture(bool on);                    // an open menu has keyboard, mouse and pads; the game's are at rest
bool psx_host_ui_capture_active();
