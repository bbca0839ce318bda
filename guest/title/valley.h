/* Draws the valley in three dimensions: sky, mountains, the river, its banks and what stands on them. */
#ifndef TITLE_VALLEY_H
#define TITLE_VALLEY_H

#include "guest/title/geometry.h"

/* Draws the valley from the camera's position. `ticks` moves the water. The camera stays set, so that the caller can draw
 * more. */
void valley_draw(const Camera* camera, u32 ticks);

#endif
