// The letters of the on-screen display: printable ASCII, 8 x 8 pixels each.
#pragma once

#include "common/types.h"

// Returns a letter's eight rows from top to bottom, with the leftmost pixel in bit 0. Anything but
// printable ASCII is shown as "?".
const u8* osd_font_glyph(char letter);
