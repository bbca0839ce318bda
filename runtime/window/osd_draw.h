// Draws the images of the on-screen display.
#pragma once

#include "runtime/window/osd.h"

// Draws up to three lines of 64 letters.
void osd_draw_text(const char* text, OsdImage& out);
// Returns how many letters fit into a line of an image with that width.
int osd_columns(int width);
void osd_draw_volume(int percent, OsdImage& out);
