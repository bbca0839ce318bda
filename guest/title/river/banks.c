#include "guest/title/draw.h"
#include "guest/title/geometry.h"
#include "guest/title/light.h"
#include "guest/title/overlay.h"
#include "guest/title/river/river.h"
#include "guest/title/sound.h"
#include "guest/title/sparks.h"
#include "pictures.h"

enum { ROCK_WIDTH = 225, ROCK_HEIGHT = 170, LOG_HEIGHT = 80 };
enum { LAMP_REACH = 640, LAMP_AHEAD = 1300, LANTERN_HEIGHT = 370, LAMP_POINTS = 25 };
enum { SIGHT = 22, NOTICE = 10, ROWS = 600 };

enum { FAR_LAMPS = 24, FAR_STEP = 6, LAMP_PAUSE = 16 };

static u8 s_lit[ROWS];  /* set for rows whose lamp is lit; a row has at most one */
static int s_far_lamps; /* number of rows ahead in which lamps may light up by themselves */
static int s_pause;

void banks_begin(void) {
    s_far_lamps = s_pause = 0;
    for (int i = 0; i < ROWS; i++) s_lit[i] = 0;
    for (int row = ROWS_BEHIND; row < course_rows(); row++)
        for (const Thing* thing = course_things(row); thing->row == row; thing++) g_voyage.all_lamps += thing->kind == LAMP;
}

static void light_lamp(const Thing* thing) {
    if (s_lit[thing->row]) return;
    const Row* row = course_row(thing->row);
    i32 z = thing->row * ROW + thing->way, x = row->middle + thing->x, y = row->level + thing->y;
    s_lit[thing->row] = 1;
    g_voyage.lamps++;
    g_voyage.score += LAMP_POINTS;
    int pan = thing->x < 0 ? 20 : 108;
    sound_play(SOUND_WHOOSH, 0, 80, pan, ITSELF);
    sound_play(SOUND_HARP, 79 + thing->row % 3 * 5, 70, pan, ITSELF);
    sparks_throw(10, x, y - LANTERN_HEIGHT, z, 12, 0x50B0FF);
}

void banks_pass(i32 from, i32 to) {
    i32 height = course_level(to) - g_sailor.y;
    for (int row = from / ROW; row <= to / ROW; row++)
        for (const Thing* thing = course_things(row); thing->row == row; thing++) {
            i32 z = row * ROW + thing->way;
            if (z <= from || z > to) continue;
            i32 aside = g_sailor.x - thing->x;
            if (aside < 0) aside = -aside;
            int log_hit = thing->kind == LOG && height < LOG_HEIGHT;
            if (thing->kind == LOG) hints_log_passed(log_hit);
            if (log_hit || (thing->kind == ROCK && aside < ROCK_WIDTH && height < ROCK_HEIGHT)) sailor_knock();
        }
    /* Ember lights the lamps that are close. After banks_light_up, lamps far ahead light up, too. */
    int last = (to + LAMP_AHEAD) / ROW;
    for (int row = to / ROW; row <= last + s_far_lamps; row++)
        for (const Thing* thing = course_things(row); thing->row == row; thing++) {
            i32 aside = g_sailor.x - thing->x;
            if (thing->kind != LAMP || s_lit[row]) continue;
            if (row > last || aside > LAMP_REACH || aside < -LAMP_REACH) {
                if (!s_far_lamps || s_pause) continue;
                s_pause = LAMP_PAUSE;
                s_far_lamps -= FAR_STEP;
                if (s_far_lamps < 0) s_far_lamps = 0;
            }
            light_lamp(thing);
        }
    if (s_pause) s_pause--;
}

void banks_light_up(void) { s_far_lamps = FAR_LAMPS; }

i32 banks_next(ThingKind kind) {
    int first = g_sailor.boat.z / ROW;
    for (int row = first; row < first + NOTICE; row++)
        for (const Thing* thing = course_things(row); thing->row == row; thing++)
            if (thing->kind == kind && row * ROW > g_sailor.boat.z) return row * ROW - g_sailor.boat.z;
    return 1 << 20;
}

/* Draws a lamp. Its place depends on its own row alone, even if the river bends on the way to the next one. */
static void draw_lamp(const Thing* thing, i32 z, u32 ticks) {
    const Row* row = course_row(thing->row);
    i32 x = row->middle + thing->x, level = row->level, y = level + thing->y;
    i32 flicker = 230 + (sine((i32)ticks * 83 + thing->row * 999) * 24 >> 12);
    glow_draw(x, y - LANTERN_HEIGHT, z - 30, 420, color_scale(0x3080E0, flicker));
    glow_draw(x, y - LANTERN_HEIGHT, z - 30, 1300, color_scale(0x0C2048, flicker));
    glow_draw_mirrored(x - thing->x / 12, level - thing->y + LANTERN_HEIGHT, z, 330, color_scale(0x1848A0, flicker));
}

/* Draws a waterfall as foam at the edge, and mist that rises from below. */
static void draw_fall(int row, u32 ticks) {
    i32 lip = (row + 1) * ROW - 130, level = course_row(row)->level, middle = course_middle(lip);
    for (int i = -2; i <= 2; i++) {
        i32 drift = sine((i32)ticks * 45 + i * 1300) * 30 >> 12;
        flat_draw(PICTURE_FOAM, middle + i * 560 + drift, level, lip, 560, 0, color_scale(g_light.water_far, 150));
        glow_draw(middle + i * 520 - drift, level - 30, lip + 330, 760, color_scale(g_light.water_far, 70));
    }
}

/* Makes a fish jump over the river in front of the boat now and then. */
static void draw_fish(u32 ticks) {
    enum { EVERY = 520, FLIGHT = 54, WIDTH = 400, AHEAD = 1700, HEIGHT = 460 };
    const Picture* picture = &g_pictures[PICTURE_FISH];
    static i32 s_z; /* where the fish jumps */
    i32 age = (i32)(ticks % EVERY), side = ticks / EVERY & 1 ? 1 : -1;
    if (age > FLIGHT) return;
    if (age < 2) {
        s_z = g_sailor.boat.z + AHEAD;
        sound_play(SOUND_PLOP, 4, 40, PAN_MIDDLE - side * 40, ITSELF);
    }
    i32 way = age * 2 - FLIGHT; /* progress of the jump, from -FLIGHT to FLIGHT */
    i32 x = course_middle(s_z) + side * way * 16, level = course_level(s_z);
    i32 height = HEIGHT - HEIGHT * way / FLIGHT * way / FLIGHT;
    flat_draw(PICTURE_RING, course_middle(s_z) - side * FLIGHT * 16, level, s_z, 150 + age * 9, 0,
              color_scale(g_light.water_far, 250 - age * 4));
    ScreenPoint point = camera_project(x, level - height, s_z);
    if (!point.depth) return;
    i32 lean = way * 10; /* the fish points up first, then down */
    draw_turned(layer_of_depth(point.depth), picture, point.x, point.y, side < 0 ? -lean : TURN / 2 + lean,
                camera_scale(WIDTH, point.depth) * ONE / picture->width, PLAIN, BLEND_HALF);
}

void banks_draw(u32 ticks) {
    enum { FALL = 150 };
    draw_fish(ticks);
    /* Mist hangs behind its row, so it stays in sight until the camera has passed it. */
    int first = (g_sailor.boat.z - 2000) / ROW;
    for (int row = first; row < first + SIGHT; row++) {
        if (course_row(row + 1)->level - course_row(row)->level > FALL) draw_fall(row, ticks);
        for (const Thing* thing = course_things(row); thing->row == row; thing++) {
            i32 z = row * ROW + thing->way;
            if (thing->kind == LAMP && s_lit[row]) draw_lamp(thing, z, ticks);
            if (thing->kind == ROCK && row < first + 14) {
                u32 foam = color_scale(g_light.water_far, 190 + (sine((i32)ticks * 60 + row * 500) * 50 >> 12));
                flat_draw(PICTURE_RING, course_middle(z) + thing->x, course_level(z) - 6, z, 560, 0, foam);
            }
        }
    }
}
