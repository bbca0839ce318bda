// The border between the host and whoever shows the in-game menu. A *provider* draws the menu and takes its input; it is
// handed the host's operations and answers through a record of its own. Beside that: who holds the guest, and what is
// drawn over the finished picture.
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
    i32 resolution; // lines wanted: 1 native, 2 to 8640, -1 the display's, -2 chosen as it runs, 0 nothing
    i32 scale;      // with which the program started: pixels for one of the console's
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
    VIDEO_REFUSED_LIVE = 8,          // a game over the net runs
    VIDEO_AFTER_MATCH = 0x80000000u, // the same, asked before
};
// What a change means: the part that can act at once, and the part that needs the program to start again. With null
// for either, nothing. `live_capable`: the renderer can change its resolution as it runs.
u32 psx_host_video_live_changes(const PsxHostVideoSettings* running, const PsxHostVideoSettings* requested);
u32 psx_host_video_restart_bits(const PsxHostVideoSettings* running, const PsxHostVideoSettings* requested);
u32 psx_host_video_restart_bits_backend(const PsxHostVideoSettings* running, const PsxHostVideoSettings* requested,
                                        bool live_capable);

// --- Provider and host ---
enum { MENU_EXIT_QUIT, MENU_EXIT_FRONT_END, MENU_EXIT_RELAUNCH };

// Nothing acts before the host's next frame; operations may be called on any thread. Those that are null aren't there.
struct PsxMenuHost {
    u32 version;                   // 1
    int (*set_paused)(int paused); // holds the guest while the menu is open; 0: refused
    int (*netplay_active)();
    void (*video_get)(PsxHostVideoSettings* out);
    u32 (*video_apply)(const PsxHostVideoSettings* requested); // returns what needs a restart
    // Turns a feature on or off ("true"), or sets one of its options. 1: acts at once.
    int (*mod_set)(const char* package, const char* feature, const char* option, const char* value);
    void (*reload_bindings)();
    void (*request_exit)(int kind);
    int (*disc_count)(); // 0 unless there are several
    int (*disc_mounted)();
    const char* (*disc_path)(int disc);
    int (*disc_insert)(int disc); // 0: will be done; -1: no such disc; 3: not while playing over the net
    void (*launcher_game_info)(TovelLauncherCGameInfo* out);
    void (*launcher_settings_get)(TovelLauncherCSettings* out);
    u32 (*launcher_settings_apply)(const TovelLauncherCSettings* in);
    const char* assets_dir;
    int default_selection; // nobody chose the provider
    void* reserved[3];
};

// Any operation may be null.
struct PsxMenuProvider {
    u32 version; // 1
    const char* name;
    void* user; // first argument of all that follows
    int (*attach)(void* user, SDL_Window* window, void* gl_context, const PsxMenuHost* host); // 0: it won't
    int (*event)(void* user, const void* sdl_event);                                          // 1: it was for the menu
    int (*is_open)(void* user);
    void (*set_open)(void* user, int open);
    void (*draw)(void* user, int width, int height); // see "Over the picture"
    void (*detach)(void* user);
};

// Before the host attaches the menu. False: of another version.
bool psx_menu_set_provider(const PsxMenuProvider* provider);
const PsxMenuProvider* psx_menu_provider();

// --- Who holds the guest ---
// At most eight reasons, which stay valid. False: there is no room, or the probe refuses.
bool psx_host_pause_push(const char* reason);
void psx_host_pause_pop();
int psx_host_pause_depth();
const char* psx_host_pause_reason(); // the latest; null when nobody does
void psx_host_pause_set_refuse_probe(bool (*probe)(const char* reason));

// --- Over the picture ---
// Presenters call these with the window's size in pixels before they show the picture: first the mods' drawing, then the
// menu's. Messages come after them. OpenGL's context is current, and the window its target, unless the window's
// SDL renderer draws: then g_host_overlay_renderer is set, and only the menu is asked.
using HostDraw = void (*)(int width, int height, void* data);
void psx_host_hud_draw(int width, int height);
void psx_host_overlay_draw(int width, int height);
extern SDL_Renderer* g_host_overlay_renderer;

// Null removes. When these return, no earlier callback runs any more, unless it is the caller.
bool psx_host_set_hud_draw_cb(HostDraw draw, void* data); // true: called from the drawing itself
void psx_host_overlay_set_draw_cb(HostDraw draw, void* data);
bool psx_host_overlay_has_draw();

// The disc menu's picture, or the savestate menu's: 0xAARRGGBB, to be stretched over the whole window. False, null and
// zeros when neither is open.
bool psx_host_menu_overlay_image(const u32** pixels, int* width, int* height);
// That one and the rewind browser's. For the emulation thread. Presenters that don't call psx_host_overlay_draw tell the
// window's size, and get the game menu's picture here.
OverlayImages psx_host_overlay_images(int window_w = 0, int window_h = 0);

// --- Who gets the input ---
// The sink is offered every event of the host first.
void psx_host_set_input_sink(int (*sink)(const void* sdl_event, void* context), void* context);
bool psx_host_input_sink_dispatch(const void* sdl_event); // true: that was for the sink alone
void psx_host_set_ui_capture(bool on);                    // an open menu has keyboard, mouse and pads; the game's are at rest
bool psx_host_ui_capture_active();
