#include "guest/title/boat.h"

#include "guest/title/draw.h"
#include "guest/title/geometry.h"
#include "guest/title/light.h"
#include "guest/title/sparks.h"
#include "pictures.h"

typedef struct Fold {
    Vertex corners[3];
    Vertex normal;
    u16 sheet[3]; /* u and v on the sheet of music */
} Fold;

#include "boat_folds.h"

enum { WICK_HEIGHT = 80, WICK_BACK = 130 }; /* Ember stands behind the boat's tent */
enum { EMBER_WIDTH = 200, EMBER_HEIGHT = 275 };

/* Two lights fall on the paper: the sky's from the upper left, and Ember's from above, behind the tent. */
static void set_lights(const Matrix* turned, i32 glow) {
    static const Matrix directions = {{{-2200, -3000, -1700}, {0, -2300, -3390}, {0, 0, 0}}};
    Matrix lights;
    matrix_multiply(&lights, &directions, turned);
    GTE_SET_CONTROL(8, lights.words[0]);
    GTE_SET_CONTROL(9, lights.words[1]);
    GTE_SET_CONTROL(10, lights.words[2]);
    GTE_SET_CONTROL(11, lights.words[3]);
    GTE_SET_CONTROL(12, lights.words[4]);
    u32 sky = color_between(g_light.ground[WALL], g_light.shade, 60);
    i32 red = (i32)(sky & 0xFF) * 26, green = (i32)(sky >> 8 & 0xFF) * 26, blue = (i32)(sky >> 16) * 26;
    Matrix colors = {{{red / 2, glow, 0}, {green / 2, glow * 10 >> 4, 0}, {blue / 2, glow * 5 >> 4, 0}}};
    GTE_SET_CONTROL(16, colors.words[0]);
    GTE_SET_CONTROL(17, colors.words[1]);
    GTE_SET_CONTROL(18, colors.words[2]);
    GTE_SET_CONTROL(19, colors.words[3]);
    GTE_SET_CONTROL(20, colors.words[4]);
    GTE_SET_CONTROL(13, red / 2);
    GTE_SET_CONTROL(14, green / 2);
    GTE_SET_CONTROL(15, blue / 2);
}

static void draw_folds(void) {
    const Picture* sheet = &g_pictures[PICTURE_SHEET];
    u32 corner = (u32)sheet->v << 8 | sheet->u;
    for (u32 i = 0; i < sizeof boat_folds / sizeof *boat_folds; i++) {
        const Fold* fold = &boat_folds[i];
        gte_set_vertices(&fold->corners[0], &fold->corners[1], &fold->corners[2]);
        GTE_PROJECT_THREE();
        u32 a = GTE_GET(12), b = GTE_GET(13), c = GTE_GET(14);
        i32 depth = (GTE_GET(17) + GTE_GET(18) + GTE_GET(19)) * 85 >> 8;
        GTE_FACING();
        if (GTE_GET(24) <= 0) continue;
        gte_set_vertex(&fold->normal);
        GTE_SET(6, PLAIN);
        GTE_LIGHT();
        u32* p = put(layer_of_depth(depth), 7);
        p[0] = CODE_TRIANGLE | CODE_TEXTURED | ((u32)GTE_GET(22) & 0xFFFFFF);
        p[1] = a;
        p[2] = (u32)sheet->clut << 16 | (corner + fold->sheet[0]);
        p[3] = b;
        p[4] = (u32)sheet->page << 16 | (corner + fold->sheet[1]);
        p[5] = c;
        p[6] = corner + fold->sheet[2];
    }
}

/* Returns how far the wick is from the boat's middle along an axis. */
static i32 wick_offset(const Matrix* turned, int axis) {
    return -(turned->m[axis][1] * WICK_HEIGHT + turned->m[axis][2] * WICK_BACK) / ONE;
}

/* Draws Ember, who always faces the viewer. */
static void draw_ember(const Boat* boat, const Matrix* turned, u32 ticks) {
    i32 x = boat->x + wick_offset(turned, 0);
    i32 y = boat->y + wick_offset(turned, 1);
    i32 z = boat->z + wick_offset(turned, 2);
    i32 flicker = sine((i32)ticks * 97) + sine((i32)ticks * 331) / 2;
    i32 size = boat->flame + (flicker * boat->flame >> 17);
    ScreenPoint wick = camera_project(x, y, z);
    if (!wick.depth || boat->flame <= 0) return;
    int layer = layer_of_depth(wick.depth);
    int width = camera_scale(EMBER_WIDTH * size >> 12, wick.depth);
    int height = camera_scale(EMBER_HEIGHT * size >> 12, wick.depth);
    if (width > 7) {
        const Picture* face = &g_pictures[PICTURE_FACE_AWAKE + boat->mood];
        u32 blink = boat->mood == AWAKE && ticks % 190 > 183;
        if (blink) face = &g_pictures[PICTURE_FACE_ASLEEP];
        draw_stretched(layer - 1, face, wick.x - width / 4, wick.y - height * 45 / 100, width / 2, height * 27 / 100, PLAIN,
                       BLEND_HALF);
    }
    draw_stretched(layer, &g_pictures[PICTURE_EMBER_0 + (ticks / 5 & 3)], wick.x - width / 2, wick.y - height, width, height,
                   PLAIN, BLEND_HALF);
    i32 light = 150 + (flicker * 14 >> 12);
    glow_draw(x, y - (120 * size >> 12), z + 30, 900 * size >> 12, color_scale(0x2060C0, light));
    glow_draw(x, y - (120 * size >> 12), z + 40, 2600 * size >> 12, color_scale(0x0C2450, light));
    glow_draw_mirrored(boat->x, boat->y + 260, boat->z - 100, 620 * size >> 12, color_scale(0x1040A0, light));
}

void boat_draw(const Boat* boat, u32 ticks) {
    Matrix turned, seen;
    matrix_rotate(&turned, boat->pitch, boat->yaw, boat->roll);
    i32 glow = boat->flame + (sine((i32)ticks * 97) * (boat->flame >> 4) >> 12);
    set_lights(&turned, glow * 3 / 4);
    camera_place(boat->x, boat->y, boat->z);
    matrix_multiply(&seen, &g_view, &turned);
    gte_set_rotation(&seen);
    draw_folds();
    draw_ember(boat, &turned, ticks);
}
