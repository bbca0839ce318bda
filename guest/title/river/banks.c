#include "guest/title/draw.h"
#include "guest/title/geometry.h"
#include "guest/title/light.h"
#include "guest/title/overlay.h"
#include "guest/title/river/river.h"
#include "guest/title/sound.h"
#include "guest/title/sparks.h"
#include "pictures.h"

enum { ROCK_WIDTH = 225, ROCK_HEIGHT = 170, LOG_HEIGHT = 80 };
enum { LAMP_REACH = 620, LANTERN_HEIGHT = 370, LAMP_POINTS = 25 };
enum { SIGHT = 20, ROWS = 600 };

static u8 s_lit[ROWS]; /* by row: lamps stand one to a row */

void banks_begin(void) {
    for (int i = 0; i < ROWS; i++) s_lit[i] = 0;
    for (int row = ROWS_BEHIND; row < course_rows(); row++)
        for (const Thing* thing = course_things(row); thing->row == row; thing++)
            g_voyage.all_lamps += thing->kind == LAMP;
}

static void light_lamp(const Thing* thing, i32 x, i32 y, i32 z) {
    s_lit[thing->row] = 1;
    g_voyage.lamps++;
    g_voyage.score += LAMP_POINTS;
    int pan = thing->x < 0 ? 20 : 108;
    sound_play(SOUND_WHOOSH, 0, 80, pan, 0);
    sound_play(SOUND_HARP, 79 + thing->row % 3 * 5, 70, pan, 0);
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
            if ((thing->kind == ROCK && aside < ROCK_WIDTH && height < ROCK_HEIGHT) ||
                (thing->kind == LOG && height < LOG_HEIGHT))
                sailor_knock();
            if (thing->kind == LAMP && aside < LAMP_REACH && !s_lit[row])
                light_lamp(thing, course_middle(z) + thing->x, course_level(z) + thing->y, z);
        }
}

i32 banks_next_log(void) {
    int first = g_sailor.boat.z / ROW;
    for (int row = first; row < first + 4; row++)
        for (const Thing* thing = course_things(row); thing->row == row; thing++)
            if (thing->kind == LOG && row * ROW > g_sailor.boat.z) return row * ROW - g_sailor.boat.z;
    return 1 << 20;
}

static void draw_lamp(const Thing* thing, i32 z, u32 ticks) {
    i32 x = course_middle(z) + thing->x, level = course_level(z), y = level + thing->y;
    i32 flicker = 230 + (sine((i32)ticks * 83 + thing->row * 999) * 24 >> 12);
    glow_draw(x, y - LANTERN_HEIGHT, z - 30, 420, color_scale(0x3080E0, flicker));
    glow_draw(x, y - LANTERN_HEIGHT, z - 30, 1300, color_scale(0x0C2048, flicker));
    glow_draw_mirrored(x - thing->x / 12, level - thing->y + LANTERN_HEIGHT, z, 330, color_scale(0x1848A0, flicker));
}

void banks_draw(u32 ticks) {
    int first = (g_sailor.boat.z - 1200) / ROW;
    for (int row = first; row < first + SIGHT; row++)
        for (const Thing* thing = course_things(row); thing->row == row; thing++) {
            i32 z = row * ROW + thing->way;
            if (thing->kind == LAMP && s_lit[row]) draw_lamp(thing, z, ticks);
            if (thing->kind == ROCK && row < first + 12) {
                u32 foam = color_scale(g_light.water_far, 190 + (sine((i32)ticks * 60 + row * 500) * 50 >> 12));
                flat_draw(PICTURE_RING, course_middle(z) + thing->x, course_level(z) - 6, z, 560, 0, foam);
            }
        }
}
