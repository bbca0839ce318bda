#include "guest/title/draw.h"
#include "guest/title/geometry.h"
#include "guest/title/music.h"
#include "guest/title/overlay.h"
#include "guest/title/river/river.h"
#include "guest/title/sound.h"
#include "guest/title/sparks.h"
#include "pictures.h"

#include "tune_notes.h"

enum { TUNE_NOTES = sizeof s_tune / sizeof *s_tune };
enum { HANG_HEIGHT = 150, GRASP = 215, GRASP_HEIGHT = 330 };
enum { SIGHT = 24 * ROW, POINTS = 10, SWIFT_POINTS = 15 };
/* Numbers of notes sung in a row that bring in the other instruments. */
enum { SECOND_VOICE = 8, EVERYBODY = 20 };

/* Number of notes that can be missed in a line that still counts as sung. */
enum { FORGIVEN = 1 };

static int s_next;   /* the first note that the boat hasn't passed */
static int s_chain;  /* notes sung in a row */
static int s_missed; /* notes missed in this line */

void tune_begin(void) {
    s_next = s_chain = s_missed = 0;
    g_voyage.all_notes = TUNE_NOTES;
}

int tune_chain(void) { return s_chain; }
const TuneNote* tune_next(void) { return s_next < TUNE_NOTES ? &s_tune[s_next] : 0; }

/* Returns a note's color, from warm gold for low notes to pale blue for high ones. */
static u32 note_color(const TuneNote* note) {
    enum { LOWEST = 64, RANGE = 21 };
    i32 part = clamp((note->pitch - LOWEST) * 256 / RANGE, 0, 256);
    return part < 128 ? color_between(0x3090FF, 0x70E0FF, part * 2) : color_between(0x70E0FF, 0xFFD090, part * 2 - 256);
}

static void note_place(const TuneNote* note, i32* x, i32* y, i32* z) {
    *z = START_Z + note->when * ROW;
    *x = course_middle(*z) + note->x;
    *y = course_level(*z);
}

static void sing(const TuneNote* note) {
    i32 x, y, z;
    note_place(note, &x, &y, &z);
    s_chain++;
    g_voyage.notes++;
    if (s_chain > g_voyage.longest) g_voyage.longest = (u16)s_chain;
    g_voyage.score += (u32)((g_swift_current ? SWIFT_POINTS : POINTS) * (1 + s_chain / 8));
    sound_play(SOUND_BELL, note->pitch, 100, PAN_MIDDLE + note->x / 24, ITSELF);
    sparks_throw(5, x, y - HANG_HEIGHT, z, 11, note_color(note));
    if (s_chain == SECOND_VOICE || s_chain == EVERYBODY) {
        panel_note(s_chain == SECOND_VOICE ? "The valley hums along" : "Everybody sings!");
        sailor_cheer();
    }
}

static void end_line(void) {
    if (s_missed <= FORGIVEN) {
        g_voyage.score += 100;
        panel_note(s_missed ? "A fine line!  +100" : "A whole line!  +100");
        sailor_cheer();
        sailor_kindle();
        banks_light_up();
    }
    s_missed = 0;
}

void tune_pass(void) {
    for (; s_next < TUNE_NOTES && s_tune[s_next].when * ROW <= g_sailor.way; s_next++) {
        const TuneNote* note = &s_tune[s_next];
        i32 aside = g_sailor.x - note->x;
        i32 height = course_level(g_sailor.boat.z) - g_sailor.y;
        if (aside > -GRASP && aside < GRASP && height < GRASP_HEIGHT) {
            sing(note);
        } else {
            s_chain = 0;
            s_missed++;
        }
        if (note->last) end_line();
        music_set_layers(s_chain >= EVERYBODY ? 2 : s_chain >= SECOND_VOICE ? 1 : 0);
    }
}

/* ---- The picture ---- */

/* Draws a thread of light on the water between two notes. */
static void draw_thread(const ScreenPoint* a, const ScreenPoint* b, u32 color) {
    enum { WIDTH = 34 };
    int near = camera_scale(WIDTH, a->depth) / 2 + 1, far = camera_scale(WIDTH, b->depth) / 2 + 1;
    u32* p = put(LAYER_RIPPLES, 9);
    p[0] = CODE_MODE | 1 << 9 | BLEND_ADD << 5;
    p[1] = CODE_QUAD | CODE_SHADED | CODE_SEE_THROUGH | color;
    p[2] = at(a->x - near, a->y);
    p[3] = color;
    p[4] = at(a->x + near, a->y);
    p[5] = color_scale(color, 150);
    p[6] = at(b->x - far, b->y);
    p[7] = color_scale(color, 150);
    p[8] = at(b->x + far, b->y);
}

void tune_draw(u32 ticks) {
    const Picture* sign = &g_pictures[PICTURE_NOTE];
    /* The thread begins at the boat. */
    ScreenPoint before = camera_project(g_sailor.boat.x, course_level(g_sailor.boat.z), g_sailor.boat.z + 200);
    int tied = s_next && !s_tune[s_next - 1].last;
    for (int i = s_next; i < TUNE_NOTES; i++) {
        const TuneNote* note = &s_tune[i];
        if (note->when * ROW > g_sailor.way + SIGHT) break;
        i32 x, y, z;
        note_place(note, &x, &y, &z);
        ScreenPoint foot = camera_project(x, y, z);
        u32 color = note_color(note);
        if (foot.depth && before.depth && tied) draw_thread(&before, &foot, color_scale(color, 60));
        before = foot;
        tied = !note->last;
        if (!foot.depth) continue;
        i32 bob = sine((i32)ticks * 50 + i * 900) * 18 >> 12;
        i32 pulse = 200 + (sine((i32)ticks * 90 + i * 700) * 40 >> 12);
        ScreenPoint point = camera_project(x, y - HANG_HEIGHT + bob, z);
        int height = camera_scale(240, point.depth), width = height * sign->width / sign->height;
        glow_draw(x, y - HANG_HEIGHT + bob, z, 380, color_scale(color, pulse / 4));
        glow_draw_mirrored(x, y + 90, z, 150, color_scale(color, 50));
        if (height > 3)
            draw_stretched(layer_of_depth(point.depth) - 1, sign, point.x - width / 2, point.y - height / 2, width, height,
                           color_scale(color, 150), BLEND_ADD);
    }
}
