// The on-screen display: a message that disappears after a while, a status line, two diagnostic lines and the volume bar. All
// functions in this file except for the last two may be called on any thread.
#pragma once

#include "common/types.h"

struct SDL_Renderer;

// Shows a message for `ms` milliseconds, or for two seconds if `ms` is 0. It replaces the previous message.
void host_osd_push(const char* text, int ms);
// Adds a warning. Warnings are shown one after another. If a message replaces a warning, the warning is shown again later.
void host_osd_warn(const char* text, int ms);
// Removes a message or warning that is no longer true.
void host_osd_retract(const char* text);
bool host_osd_has_message();
// Sets the status line, which stays until it is replaced. Null or "" removes it.
void host_osd_set_status(const char* text);
void host_osd_set_diagnostics(const char* line1, const char* line2);
// Shows or hides the status line and the diagnostics. They are hidden while a menu covers their place.
void host_osd_show_lines(bool on);

void host_osd_show_volume(int percent, int ms);

// --- For presenters ---
// A presenter's own copy of an image. The pixels are 0xAARRGGBB. The copy has to start as zeros and must be kept between
// frames, because host_osd_image() only copies an image if its version has changed.
struct OsdImage {
    u32 version;
    int width, height;
    u32 pixels[1032 * 56];
};
// The factor by which images are enlarged, and their distance from the window's edges.
struct OsdLayout {
    int scale, margin;
    int room; // width of the widest image that fits
};
OsdLayout host_osd_layout(int width, int height); // takes the size of the window
// Updates the presenter's copy of the text. Lines longer than `room` are broken at spaces; 0 keeps the previous limit. Returns
// false if there is nothing to show.
bool host_osd_image(OsdImage& text, int room);
bool host_osd_volume_image(OsdImage& bar);

// Returns whether a frame has to be shown even if the guest's picture hasn't changed, because something is drawn over it or has
// just disappeared.
bool host_osd_needs_present();
void host_osd_present_done();

// Draws everything in the renderer's logical coordinates. Call host_osd_release_sdl() before destroying the renderer.
void host_osd_draw_sdl(SDL_Renderer* renderer);
void host_osd_release_sdl();
