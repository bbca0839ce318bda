/* Draws text in the game's own alphabet, in two sizes. */
#ifndef TITLE_TEXT_H
#define TITLE_TEXT_H

#include "common/types.h"

enum { SMALL = 1, LARGE = 2 };

/* Loads the small letters, which are part of the program. Call it before drawing text or reading files, because the request for
 * a missing disc needs them. */
void text_start(void);

/* Returns the width of a text in pixels. */
int text_width(const char* text, int size);
/* Draws a text. x is its left edge, and y is the top of its capitals. */
void text_draw(const char* text, int x, int y, int size, u32 color);
void text_draw_centered(const char* text, int middle, int y, int size, u32 color);
void text_draw_right(const char* text, int right, int y, int size, u32 color);
/* Returns a number in decimal, with at least this many digits. */
const char* text_of_number(u32 number, int digits);

#endif
