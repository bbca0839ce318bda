// What the host writes over the picture: a message that goes away by itself, a status line, two diagnostic lines and
// the volume bar. Everything here may be called on any thread.
#pragma once

#include "common/types.h"

struct SDL_Renderer;

void host_osd_push(const char* text, int ms); // replaces the message; 0: for two seconds
// Warnings are shown one after another, and again if a message has replaced them.
void host_osd_warn(const char* text, int ms);
void host_osd_retract(const char* text); // removes a message or warning that is no longer true
bool host_osd_has_message();
void host_osd_set_status(const char* text); // stays until replaced; null or "" removes it
void host_osd_set_diagnostics(const char* line1, const char* line2);
void host_osd_show_lines(bool on); // status and diagnostics; off while a menu covers their place

void host_osd_show_volume(int percent, int ms);

// --- For presenters ---
// A presenter's own copy of an image, 0xAARRGGBB. It starts as zeros and has to be kept: the image is only copied when it has
// changed, which its version shows.
struct OsdImage {
    u32 version;
    int width, height;
    u32 pixels[1032 * 56];
};
// How much images are enlarged, and their distance from the edges.
struct OsdLayout {
    int scale, margin;
    int room; // the greatest width of an image
};
OsdLayout host_osd_layout(int width, int height); // of the window
// Updates the copy. Lines longer than `room` are broken at spaces (0: as the last time). False: there is nothing to show.
bool host_osd_image(OsdImage& text, int room);
bool host_osd_volume_image(OsdImage& bar);

// Whether a frame has to be shown even if the guest's picture hasn't changed: something is on it, or has just disappeared.
bool host_osd_needs_present();
void host_osd_present_done();

// Draws everything in the renderer's logical coordinates. host_osd_release_sdl() has to be called before the renderer goes.
void host_osd_draw_sdl(SDL_Renderer* renderer);
void host_osd_release_sdl();
