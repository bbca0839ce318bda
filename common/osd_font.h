// The on-screen display's letters: printable ASCII, 8 x 8 pixels each.
#pragma once

#include "common/types.h"

// Eight rows from the top, the leftmost pixel in bit 0. Anything but printable ASCII is shown as "?".
const u8* osd_font_glyph(char letter);
