/* The valley in three dimensions: sky, mountains, the river, its banks and what stands on them. */
#ifndef TITLE_VALLEY_H
#define TITLE_VALLEY_H

#include "guest/title/geometry.h"

/* `ticks` moves the water. Leaves the camera set for whatever else is drawn. */
void valley_draw(const Camera* camera, u32 ticks);

#endif
