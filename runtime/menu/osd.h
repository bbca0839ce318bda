// What the host writes over the picture: a message that goes away by itself, a status line, two diagnostic lines and
// the volume bar. Everything here may be called on any thread.
#pragma once

#include "common/types.h"

struct SDL_Renderer;

void host_osd_push(const char* text, int ms); // replaces the message; 0: for two seconds
// Warnings wait for each other, and come back when a message was in between.
void host_osd_warn(const char* text, int ms);
void host_osd_take_back(const char* text); // of either kind: it is no longer so
bool host_osd_has_message();
void host_osd_set_status(const char* text); // stays until replaced; null or "" removes it
void host_osd_set_diagnostics(const char* line1, const char* line2);
void host_osd_show_lines(bool on); // status and diagnostics; off, they wait behind a menu that stands where they do

void host_osd_show_volume(int percent, int ms);
int host_volume_adjust(int delta); // changes the volume and shows it; returns the new one

// --- For whoever presents ---
// A presenter's own copy of an image, 0xAARRGGBB. It starts as zeros and stays with the presenter: only what changed is
// copied, and its version tells whether that was so.
struct OsdImage {
    u32 version;
    int width, height;
    u32 pixels[1032 * 56];
};
// Images are drawn so many times as large as they are, and so far from the edges.
struct OsdLayout {
    int scale, margin;
    int room; // an image may be so wide
};
OsdLayout host_osd_layout(int width, int height); // of the window
// Brings the copy up to date; lines longer than `room` are broken at spaces (0: as for the last picture). False: there is
// nothing to show now.
bool host_osd_image(OsdImage& text, int room);
bool host_osd_volume_image(OsdImage& bar);

// Whether a frame has to be shown although the guest's picture didn't change: something is there, or has just gone.
bool host_osd_needs_present();
void host_osd_present_done();

// Draws all of it in the renderer's logical coordinates. What it made for that goes before the renderer does.
void host_osd_draw_sdl(SDL_Renderer* renderer);
void host_osd_release_sdl();
