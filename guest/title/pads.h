/* Reads the first pad, which can be digital or analog. */
#ifndef TITLE_PADS_H
#define TITLE_PADS_H

#include "common/types.h"

enum {
    BUTTON_SELECT = 1 << 0,
    BUTTON_START = 1 << 3,
    BUTTON_UP = 1 << 4,
    BUTTON_RIGHT = 1 << 5,
    BUTTON_DOWN = 1 << 6,
    BUTTON_LEFT = 1 << 7,
    BUTTON_TRIANGLE = 1 << 12,
    BUTTON_CIRCLE = 1 << 13,
    BUTTON_CROSS = 1 << 14,
    BUTTON_SQUARE = 1 << 15,
    /* All four do the same, because gamepads name and place them differently. */
    BUTTONS_RIGHT_HAND = BUTTON_TRIANGLE | BUTTON_CIRCLE | BUTTON_CROSS | BUTTON_SQUARE,
    BUTTONS_YES = BUTTON_START | BUTTONS_RIGHT_HAND
};

typedef struct Pad {
    u16 held, pressed; /* `pressed` has the buttons pressed since the previous pads_look() */
    i32 steer;         /* -4096 for left to 4096 for right */
    u32 idle;          /* number of pads_look() calls since the pad was last touched */
} Pad;

extern Pad g_pad;

void pads_start(void);
void pads_look(void);

#endif
