#include "guest/title/valley.h"

#include "guest/title/draw.h"
#include "guest/title/valley_local.h"
#include "pictures.h"

enum { ROWS_AHEAD = 27, NEAREST = 200 };
enum { HAZE_FROM = 2600, HAZE_FULL = 13000 };

/* ---- Rows ---- */

static void prepare_colors(void) {
    for (int i = 0; i < GROUNDS; i++) {
        u32 lit = g_light.ground[i >> 2];
        u32 shaded = rgb((lit & 0xFF) * (g_light.shade & 0xFF) >> 8, (lit >> 8 & 0xFF) * (g_light.shade >> 8 & 0xFF) >> 8,
                         (lit >> 16) * (g_light.shade >> 16) >> 8);
        SCRATCH->ground[i] = color_between(shaded, lit, (i & 3) * 85);
    }
    SCRATCH->surface[0] = color_scale(g_light.water_near, 200);
    SCRATCH->surface[1] = g_light.water_near;
    SCRATCH->surface[2] = color_scale(g_light.water_near, 330);
}

/* Projects three points that are in one plane across the river. */
static inline void project_three(const u32* from, u32* to) {
    __asm__ volatile("lwc2 $0, 0(%0)\n\tlwc2 $2, 4(%0)\n\tlwc2 $4, 8(%0)\n\t"
                     "nop\n\tnop\n\tcop2 0x0280030\n\t"
                     "swc2 $12, 0(%1)\n\tswc2 $13, 4(%1)\n\tswc2 $14, 8(%1)"
                     :
                     : "r"(from), "r"(to)
                     : "memory");
}

static inline void fade_three(const u32* from, u32* to) {
    __asm__ volatile("lwc2 $20, 0(%0)\n\tlwc2 $21, 4(%0)\n\tlwc2 $22, 8(%0)\n\t"
                     "nop\n\tnop\n\tcop2 0x0F8002A\n\t"
                     "swc2 $20, 0(%1)\n\tswc2 $21, 4(%1)\n\tswc2 $22, 8(%1)"
                     :
                     : "r"(from), "r"(to)
                     : "memory");
}

static i32 haze_at(i32 depth) {
    i32 part = (depth - HAZE_FROM) * 64 / ((HAZE_FULL - HAZE_FROM) / 64);
    return clamp(part, 0, ONE);
}

static void project_row(Slice* slice, int number, u32 ticks) {
    const Row* row = course_row(number);
    Scratch* scratch = SCRATCH;
    camera_place(row->middle, row->level, number * ROW);
    GTE_SET(1, 0);
    GTE_SET(3, 0);
    GTE_SET(5, 0);
    u32* points = scratch->points;
    const u32* bank = row->banks[0];
    for (int i = 0; i < BANK_POINTS; i++) points[i] = bank[i];
    for (int i = 0; i < WATER_POINTS; i++) {
        i32 wave = sine(number * 700 + i * 1500 + (i32)ticks * 40) * 14 >> 12;
        points[BANK_POINTS + i] = at((i - 2) * row->width / 2, wave);
    }
    for (int i = 0; i < ROW_POINTS; i += 3) project_three(points + i, slice->points + i);
    /* The GPU skips anything wider than 1023 pixels, so the points of the water are kept near the screen. */
    for (u32* point = slice->points + BANK_POINTS; point < slice->points + ROW_POINTS; point++) {
        i32 x = (i16)*point, kept = clamp(x, -640, 960);
        if (kept != x) *point = (*point & 0xFFFF0000) | (u16)kept;
    }
    slice->depth = GTE_GET(19);
    GTE_SET(8, haze_at(slice->depth));
    gte_set_far_color(g_light.haze);
    for (int i = 0; i < COLORS; i += 3) fade_three(scratch->ground + i, slice->ground + i);
    gte_set_far_color(g_light.water_far);
    fade_three(scratch->surface, slice->water);
}

/* ---- Between two rows ---- */

/* Returns whether a point is left of the screen. The assembly keeps the compiler from merging such comparisons, so that the
 * host can move the edge for wider screens (assets/wide_sites.py). */
static inline int is_left(i32 x) {
    __asm__("" : "+r"(x));
    return x < 0;
}

static inline int out_of_sight(u32 a, u32 b, u32 c) {
    i32 ax = (i16)a, bx = (i16)b, cx = (i16)c;
    if (is_left(ax) && is_left(bx) && is_left(cx)) return 1;
    if (ax >= SCREEN_WIDTH && bx >= SCREEN_WIDTH && cx >= SCREEN_WIDTH) return 1;
    return (i32)a >> 16 >= SCREEN_HEIGHT && (i32)b >> 16 >= SCREEN_HEIGHT && (i32)c >> 16 >= SCREEN_HEIGHT;
}

static void draw_fold(int layer, u32 a, u32 b, u32 c, u32 color_a, u32 color_b, u32 color_c) {
    const Picture* paper = &g_pictures[PICTURE_PAPER];
    if (out_of_sight(a, b, c)) return;
    u32 corner = (u32)paper->v << 8 | paper->u;
    u32* p = put(layer, 9);
    p[0] = CODE_TRIANGLE | CODE_SHADED | CODE_TEXTURED | color_a;
    p[1] = a;
    p[2] = (u32)paper->clut << 16 | corner;
    p[3] = color_b;
    p[4] = b;
    p[5] = (u32)paper->page << 16 | (corner + 63);
    p[6] = color_c;
    p[7] = c;
    p[8] = corner + (63 << 8);
}

static void draw_banks(const Slice* near, const Slice* far, const Row* row) {
    int layer = layer_of_depth(far->depth);
    for (int side = 0; side < 2; side++) {
        const u32 *close = near->points + side * 5, *away = far->points + side * 5;
        for (int i = 3; i >= 0; i--) {
            int first = row->ground[side][i][0], second = row->ground[side][i][1];
            draw_fold(layer, close[i], close[i + 1], away[i], near->ground[first], near->ground[first], far->ground[first]);
            draw_fold(layer, close[i + 1], away[i + 1], away[i], near->ground[second], far->ground[second],
                      far->ground[second]);
        }
    }
}

static void draw_water(const Slice* near, const Slice* far, i32 number, u32 ticks) {
    static const u8 across[WATER_POINTS] = {0, 32, 63, 32, 0};
    const Picture* water = &g_pictures[PICTURE_WATER];
    const u32 *close = near->points + BANK_POINTS, *away = far->points + BANK_POINTS;
    u32 v_near = water->v + ((u32)(number * 32 - (i32)(ticks / 2)) & 63), v_far = v_near + 32;
    for (int i = 0; i < WATER_POINTS - 1; i++) {
        if (out_of_sight(close[i], close[i + 1], away[i]) && out_of_sight(close[i + 1], away[i], away[i + 1])) continue;
        u32 left = water->u + across[i], right = water->u + across[i + 1];
        u32* p = put(LAYER_WATER, 12);
        p[0] = CODE_QUAD | CODE_SHADED | CODE_TEXTURED | far->water[(number + 1 + i) % 3];
        p[1] = away[i];
        p[2] = (u32)water->clut << 16 | v_far << 8 | left;
        p[3] = far->water[(number + 2 + i) % 3];
        p[4] = away[i + 1];
        p[5] = (u32)water->page << 16 | v_far << 8 | right;
        p[6] = near->water[(number + i) % 3];
        p[7] = close[i];
        p[8] = v_near << 8 | left;
        p[9] = near->water[(number + 1 + i) % 3];
        p[10] = close[i + 1];
        p[11] = v_near << 8 | right;
    }
}

/* ---- Above the river ---- */

/* Draws the sun, which sets early in the evening and is back in the morning, and the moon, which shines at night. */
static void draw_sun_and_moon(int horizon, int turn) {
    static const struct {
        /* Hours: the light moves from `from` to `to`, and disappears at `gone`. */
        i16 from, to, gone;
        i16 x, start, end; /* `start` and `end` are heights above the horizon */
        u8 picture;
        u32 light;
    } lights[] = {
        {EVENING, NIGHT - 90, NIGHT - 90, 122, 24, -30, PICTURE_SUN, 0x2A50A0},
        {NIGHT - 90, NIGHT, DAWN + 90, 226, -24, 70, PICTURE_MOON, 0x60482C},
        {DAWN + 90, MORNING, MORNING + HOUR, 96, -30, 44, PICTURE_SUN, 0x306078},
    };
    i32 hour = light_hour();
    u32* packets = (u32*)SKY_LIGHTS;
    packets[0] = packets[1] = 0;
    for (u32 i = 0; i < sizeof lights / sizeof *lights; i++) {
        if (hour < lights[i].from || hour >= lights[i].gone) continue;
        i32 part = clamp((hour - lights[i].from) * 256 / (lights[i].to - lights[i].from), 0, 256);
        int height = lights[i].start + ((lights[i].end - lights[i].start) * part >> 8);
        int x = lights[i].x - turn, y = horizon - height;
        const Picture* picture = &g_pictures[lights[i].picture];
        u32 shine = color_scale(lights[i].light, clamp(height * 5 + 150, 0, 256));
        packets[0] = (u32)g_packet;
        draw_picture(LAYER_SUN, picture, x - picture->width / 2, y - picture->height / 2, PLAIN, BLEND_HALF);
        packets[1] = (u32)g_packet;
        draw_stretched(LAYER_SUN, &g_pictures[PICTURE_HALO], x - 110, y - 110, 220, 220, shine, BLEND_ADD);
        draw_stretched(LAYER_RIPPLES, &g_pictures[PICTURE_HALO], x - 26, horizon - 70, 52, 180, shine, BLEND_ADD);
    }
}

static void draw_sky(const Camera* camera) {
    int horizon = camera_horizon();
    int turn = camera->yaw * 250 / 652; /* how far the camera has turned, in pixels */
    const Picture* sky = &g_pictures[PICTURE_SKY];
    const Picture* far = &g_pictures[PICTURE_FAR_HILLS];
    const Picture* near = &g_pictures[PICTURE_NEAR_HILLS];
    draw_panorama(LAYER_SKY, sky, turn, horizon - sky->height + 8);
    draw_sun_and_moon(horizon, turn);
    draw_panorama(LAYER_FAR_HILLS, far, turn + camera->x / 400, horizon - far->height + 6);
    /* Draws the water beyond the last row. */
    draw_box(LAYER_FAR_HILLS, 0, horizon + 2, SCREEN_WIDTH, 40, color_scale(g_light.water_far, 240), 0);
    draw_panorama(LAYER_HILLS, near, turn + camera->x / 200 + 90, horizon - near->height + 10);
}

/* Draws folded cranes on their way to the sea. */
static void draw_birds(const Camera* camera, u32 ticks) {
    enum { BIRDS = 5, WING = 300, CYCLE = 3600 };
    i32 way = (i32)(ticks % CYCLE) * 6 - 6000;
    u32 light = color_between(g_light.ground[WALL], g_light.haze, 110);
    u32 dark = color_between(color_scale(light, 170), g_light.haze, 60);
    for (int i = 0; i < BIRDS; i++) {
        i32 rank = (i + 1) / 2, side = i & 1 ? 1 : -1;
        i32 bob = sine((i32)ticks * 17 + i * 700) * 40 >> 12;
        ScreenPoint body =
            camera_project(camera->x + way + side * rank * 330, camera->y - 1250 + bob, camera->z + 6500 - rank * 420);
        if (!body.depth) continue;
        int span = camera_scale(WING, body.depth), lift = sine((i32)ticks * 80 + i * 900) * span >> 13;
        for (int wing = 0; wing < 2; wing++) {
            int out = wing ? span : -span;
            u32* p = put(layer_of_depth(body.depth), 4);
            p[0] = CODE_TRIANGLE | (wing ? dark : light);
            p[1] = at(body.x - span / 4, body.y);
            p[2] = at(body.x + span / 3, body.y + span / 6);
            p[3] = at(body.x + out, body.y - lift - span / 4);
        }
        u32* p = put(layer_of_depth(body.depth), 4);
        p[0] = CODE_TRIANGLE | light;
        p[1] = at(body.x, body.y - span / 8);
        p[2] = at(body.x, body.y + span / 6);
        p[3] = at(body.x + span * 3 / 4, body.y - span / 4);
    }
}

void valley_draw(const Camera* camera, u32 ticks) {
    Slice *near = &SCRATCH->slices[0], *far = &SCRATCH->slices[1];
    light_draw_palettes();
    draw_background(color_scale(g_light.water_far, 240)); /* slightly darker, to match the water's texture */
    camera_look(camera);
    draw_sky(camera);
    prepare_colors();
    scenery_begin();
    int first = clamp((camera->z + NEAREST + ROW - 1) / ROW, 0, course_rows() - 1);
    int last = clamp(first + ROWS_AHEAD, 0, course_rows() - 1);
    project_row(near, first, ticks);
    for (int i = first; i < last; i++) {
        project_row(far, i + 1, ticks);
        draw_banks(near, far, course_row(i));
        draw_water(near, far, i, ticks);
        scenery_draw(i, near);
        Slice* next = near;
        near = far;
        far = next;
    }
    scenery_end();
    draw_birds(camera, ticks);
}
