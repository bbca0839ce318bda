// The images of the on-screen display.
#pragma once

#include "runtime/window/osd.h"

void osd_draw_text(const char* text, OsdImage& out); // up to three lines of 64 letters
int osd_columns(int width);                          // letters in a line of an image that wide
void osd_draw_volume(int percent, OsdImage& out);
