/* Text in our own alphabet, in two sizes. */
#ifndef TITLE_TEXT_H
#define TITLE_TEXT_H

#include "common/types.h"

enum { SMALL = 1, LARGE = 2 };

/* Call this before drawing text or reading files: the request for a missing disc needs the small letters, which are part of the
 * program. */
void text_start(void);

/* In pixels. */
int text_width(const char* text, int size);
/* x is the left edge, y the top of the capitals. */
void text_draw(const char* text, int x, int y, int size, u32 color);
void text_draw_centered(const char* text, int middle, int y, int size, u32 color);
void text_draw_right(const char* text, int right, int y, int size, u32 color);
/* Decimal, with at least so many digits. */
const char* text_of_number(u32 number, int digits);

#endif
