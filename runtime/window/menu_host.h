// What connects the host with the in-game menu, except for the records in plugin_menu.h. Also the functions that pause the guest,
// and those that draw over the finished picture.
#pragma once

#include "common/types.h"
#include "runtime/include/plugin_menu.h"
#include "runtime/present/overlay_images.h"

// --- Video settings ---
enum : u32 { VIDEO_LIVE_FULLSCREEN = 1, VIDEO_LIVE_FRAME_GENERATION = 0x40, VIDEO_LIVE_RESOLUTION = 0x80 };
enum : u32 { VIDEO_REFUSED_LIVE = 8 }; // in addition to VIDEO_RESTART_: the change was refused, because netplay is active
// Compare two sets of settings. The first function returns which changes can take effect at once, the others return which need
// a restart. All return 0 if a pointer is null. `live_capable` is set if the renderer can change its resolution while it runs.
u32 psx_host_video_live_changes(const PsxHostVideoSettings* running, const PsxHostVideoSettings* requested);
u32 psx_host_video_restart_bits(const PsxHostVideoSettings* running, const PsxHostVideoSettings* requested);
u32 psx_host_video_restart_bits_backend(const PsxHostVideoSettings* running, const PsxHostVideoSettings* requested,
                                        bool live_capable);

// --- The provider ---
const PsxMenuProvider* psx_menu_provider(); // returns null unless a plugin has its own menu

// --- Pausing the guest (plugin_menu.h) ---
// Sets a function that can refuse a pause, or removes it if `probe` is null.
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
