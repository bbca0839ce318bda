/* Eddy, the paper boat, and Ember, the flame it carries. */
#ifndef TITLE_BOAT_H
#define TITLE_BOAT_H

#include "common/types.h"

typedef enum Mood { AWAKE, ASLEEP, HAPPY, SCARED } Mood;

typedef struct Boat {
    /* y is that of the water under the boat, and less while the boat flies. */
    i32 x, y, z;
    i32 yaw, pitch, roll;
    i32 flame; /* Ember's size in 4096ths, or 0 if it has gone out */
    Mood mood;
} Boat;

void boat_draw(const Boat* boat, u32 ticks);

#endif
