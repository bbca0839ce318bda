/* Draws light and spray as flat pictures in the world. */
#ifndef TITLE_SPARKS_H
#define TITLE_SPARKS_H

#include "common/types.h"

/* Draws a glow around a point. `size` is its width in the world. */
void glow_draw(i32 x, i32 y, i32 z, i32 size, u32 color);
/* Draws the reflection of a glow in the water, as a smear toward the viewer. */
void glow_draw_mirrored(i32 x, i32 height, i32 z, i32 size, u32 color);
/* Draws a picture that lies on the water, turned by an angle. */
void flat_draw(int picture, i32 x, i32 y, i32 z, i32 size, i32 angle, u32 color);

/* Sparks are small things that fly off, such as drops and petals. */
void sparks_clear(void);
void sparks_throw(int count, i32 x, i32 y, i32 z, i32 speed, u32 color);
void sparks_draw(int steps);

#endif
