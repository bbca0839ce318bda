#include "guest/title/sparks.h"

#include "guest/title/draw.h"
#include "guest/title/geometry.h"
#include "pictures.h"

static void draw_standing(int picture, i32 x, i32 y, i32 z, i32 width, i32 height, u32 color, int layer) {
    ScreenPoint point = camera_project(x, y, z);
    if (!point.depth) return;
    /* The GPU skips larger pictures, so a glow that comes close would suddenly go out. */
    enum { LARGEST = 500 };
    i32 w = clamp(camera_scale(width, point.depth), 1, LARGEST), h = clamp(camera_scale(height, point.depth), 1, LARGEST);
    draw_stretched(layer < 0 ? layer_of_depth(point.depth) : layer, &g_pictures[picture], point.x - w / 2, point.y - h / 2, w,
                   h, color, BLEND_ADD);
}

void glow_draw(i32 x, i32 y, i32 z, i32 size, u32 color) {
    enum { WIDE = 1200 };
    draw_standing(size < WIDE ? PICTURE_GLOW : PICTURE_HALO, x, y, z, size, size, color, -1);
}

void glow_draw_mirrored(i32 x, i32 height, i32 z, i32 size, u32 color) {
    draw_standing(PICTURE_GLOW, x, height, z, size / 2, size * 2, color, LAYER_RIPPLES);
}

void flat_draw(int number, i32 x, i32 y, i32 z, i32 size, i32 angle, u32 color) {
    const Picture* picture = &g_pictures[number];
    i32 s = sine(angle) * size >> 13, c = cosine(angle) * size >> 13;
    u32 points[4];
    for (int corner = 0; corner < 4; corner++) {
        i32 dx = corner & 1 ? 1 : -1, dz = corner & 2 ? -1 : 1;
        ScreenPoint point = camera_project(x + dx * c - dz * s, y, z + dx * s + dz * c);
        if (!point.depth) return;
        points[corner] = at(point.x, point.y);
    }
    u32 corner = (u32)picture->v << 8 | picture->u;
    u32 across = picture->width - 1, down = (u32)(picture->height - 1) << 8;
    u32* p = put(LAYER_RIPPLES, 9);
    p[0] = CODE_QUAD | CODE_TEXTURED | CODE_SEE_THROUGH | color;
    p[1] = points[0];
    p[2] = (u32)picture->clut << 16 | corner;
    p[3] = points[1];
    p[4] = (picture->page | (u32)BLEND_ADD << 5) << 16 | (corner + across);
    p[5] = points[2];
    p[6] = corner + down;
    p[7] = points[3];
    p[8] = corner + across + down;
}

/* ---- What flies off ---- */

typedef struct Spark {
    i32 x, y, z;
    i16 vx, vy, vz;
    i16 life; /* steps until it disappears */
    u32 color;
} Spark;

enum { SPARKS = 64, GRAVITY = 2, LIFE = 48 };
static Spark s_sparks[SPARKS];
static u32 s_next, s_seed;

void sparks_clear(void) {
    for (int i = 0; i < SPARKS; i++) s_sparks[i].life = 0;
    s_next = 0;
    s_seed = 1;
}

void sparks_throw(int count, i32 x, i32 y, i32 z, i32 speed, u32 color) {
    while (count--) {
        i32 angle = random_number(&s_seed, TURN), force = speed / 2 + random_number(&s_seed, speed);
        s_sparks[s_next++ % SPARKS] = (Spark){.x = x,
                                              .y = y,
                                              .z = z,
                                              .vx = (i16)(cosine(angle) * force >> 13),
                                              .vy = (i16)(-force - random_number(&s_seed, speed)),
                                              .vz = (i16)(sine(angle) * force >> 13),
                                              .life = (i16)(LIFE / 2 + random_number(&s_seed, LIFE / 2)),
                                              .color = color};
    }
}

void sparks_draw(int steps) {
    for (Spark* spark = s_sparks; spark < s_sparks + SPARKS; spark++) {
        if (spark->life <= 0) continue;
        spark->x += spark->vx * steps;
        spark->y += spark->vy * steps;
        spark->z += spark->vz * steps;
        spark->vy += GRAVITY * steps;
        spark->life -= steps;
        if (spark->life > 0)
            draw_standing(PICTURE_SPARK, spark->x, spark->y, spark->z, 46, 46, color_scale(spark->color, spark->life * 6 + 40),
                          -1);
    }
}
