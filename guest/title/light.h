/* The valley's colors at different times of day. */
#ifndef TITLE_LIGHT_H
#define TITLE_LIGHT_H

#include "common/types.h"

enum { SHORE, MEADOW, WOOD, HILL, BARK, WALL, ROOF, STONE, MATERIALS }; /* in the order of assets/models.py */

/* The colors at one time of day. All members must be colors, because two times of day are mixed member by member. */
typedef struct Light {
    u32 sky[4]; /* from the zenith to the horizon */
    u32 cloud_shade, cloud_light, cloud_edge;
    u32 far_lit, far_shade, near_lit, near_shade; /* the lit and shaded sides of two rows of mountains */
    u32 haze;
    u32 ground[MATERIALS];
    u32 shade; /* multiplies the ground's colors on the side away from the light */
    u32 water_near, water_far;
    u32 glitter;
    u32 stars;
} Light;

extern Light g_light;

/* The four times of day. The colors between them are mixed. */
enum { HOUR = 256, EVENING = 0, NIGHT = HOUR, DAWN = 2 * HOUR, MORNING = 3 * HOUR };
void light_set_hour(i32 hour);
i32 light_hour(void);
/* The place in the processor's fast memory that holds the addresses of the packets that draw the sun and the moon. A host with
 * a wider picture stretches the sky. It would also stretch the sun and the moon, unless it knows their packets
 * (nw_backdrop_keeps in game.toml). */
enum { SKY_LIGHTS = 0x1F8003F8, SKY_LIGHT_PACKETS = 2 };
/* Mixes this frame's palettes for the pictures of sky and mountains. */
void light_draw_palettes(void);

#endif
