/* Eddy, the paper boat, and Ember, the flame it carries. */
#ifndef TITLE_BOAT_H
#define TITLE_BOAT_H

#include "common/types.h"

typedef enum Mood { AWAKE, ASLEEP, HAPPY, SCARED } Mood;

typedef struct Boat {
    i32 x, y, z; /* y: the water under it, less when it flies */
    i32 yaw, pitch, roll;
    i32 flame; /* Ember's size in 4096ths; 0 is out */
    Mood mood;
} Boat;

void boat_draw(const Boat* boat, u32 ticks);

#endif
