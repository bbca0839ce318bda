/* The last scene of a voyage. It plays at the lighthouse or, if the flame went out, somewhere on the river. */
#include "guest/lib/kernel.h"
#include "guest/title/boat.h"
#include "guest/title/course.h"
#include "guest/title/draw.h"
#include "guest/title/geometry.h"
#include "guest/title/light.h"
#include "guest/title/menu.h"
#include "guest/title/music.h"
#include "guest/title/overlay.h"
#include "guest/title/pads.h"
#include "guest/title/save.h"
#include "guest/title/sound.h"
#include "guest/title/sparks.h"
#include "guest/title/text.h"
#include "guest/title/valley.h"
#include "pictures.h"
#include "stages.h"

enum { SONG_SPEED = 28 };
enum { LIGHTHOUSE_Z = (ROWS_BEHIND + LIGHTHOUSE_ROW) * ROW, LANTERN_HEIGHT = 1905, TOWER_ASIDE = 900 };
enum { GLIDE = 420, LEAP = 470, KINDLED = 550, PANEL = 690, ADRIFT_PANEL = 200 }; /* when each event begins, in frames */

static u32 s_ticks;
static i32 s_tower_x, s_tower_y;

/* Returns a value that rises from 0 to ONE between two times, and slows down toward the end. */
static i32 eased(i32 start, i32 end) {
    i32 rest = ONE - clamp(((i32)s_ticks - start) * ONE / (end - start), 0, ONE);
    return ONE - (rest * rest >> 12);
}

/* ---- Home ---- */

static void draw_beam(void) {
    enum { LENGTH = 330 };
    ScreenPoint lantern = camera_project(s_tower_x, s_tower_y, LIGHTHOUSE_Z - 60);
    if (!lantern.depth) return;
    i32 strength = eased(KINDLED, KINDLED + 60) * 9 / 16 >> 4;
    for (int side = 0; side < 2; side++) {
        i32 angle = (i32)s_ticks * 17 + side * TURN / 2;
        i32 across = cosine(angle), towards = sine(angle);
        i32 width = 10 + ((towards + ONE) * 26 >> 13);
        u32 color = color_scale(0x90D8FF, strength * (towards + ONE * 2) / (ONE * 3));
        u32* p = put(LAYER_GLOW, 7);
        p[0] = CODE_MODE | 1 << 9 | BLEND_ADD << 5;
        p[1] = CODE_TRIANGLE | CODE_SHADED | CODE_SEE_THROUGH | color;
        p[2] = at(lantern.x, lantern.y);
        p[3] = 0;
        p[4] = at(lantern.x + (across * LENGTH >> 12), lantern.y - width);
        p[5] = 0;
        p[6] = at(lantern.x + (across * LENGTH >> 12), lantern.y + width);
    }
    i32 flash = sine((i32)s_ticks * 17);
    glow_draw(s_tower_x, s_tower_y, LIGHTHOUSE_Z - 80, 900 + (flash * flash >> 14), color_scale(0x60C0FF, strength));
    glow_draw(s_tower_x, s_tower_y, LIGHTHOUSE_Z - 80, 3600, color_scale(0x142840, strength));
    glow_draw_mirrored(s_tower_x - 60, course_level(LIGHTHOUSE_Z) + 700, LIGHTHOUSE_Z - 1200, 800,
                       color_scale(0x205070, strength));
}

/* Draws Ember's leap from the boat to the lantern. */
static void draw_leap(const Boat* boat) {
    i32 part = clamp(((i32)s_ticks - LEAP) * ONE / (KINDLED - LEAP), 0, ONE);
    i32 x = boat->x + ((s_tower_x - boat->x) * (part >> 4) >> 8);
    i32 y = boat->y - 150 + ((s_tower_y - boat->y + 150) * (part >> 4) >> 8) - (sine(part / 2) * 1300 >> 12);
    i32 z = boat->z + ((LIGHTHOUSE_Z - 80 - boat->z) * (part >> 4) >> 8);
    ScreenPoint point = camera_project(x, y, z);
    if (!point.depth) return;
    int width = camera_scale(190, point.depth), height = camera_scale(260, point.depth);
    draw_stretched(LAYER_GLOW, &g_pictures[PICTURE_FACE_HAPPY], point.x - width / 4, point.y - height / 8, width / 2,
                   height * 27 / 100, PLAIN, BLEND_HALF);
    draw_turned(LAYER_GLOW, &g_pictures[PICTURE_EMBER_0 + (s_ticks / 3 & 3)], point.x, point.y, (ONE / 2 - part) / 4,
                width * ONE / 32, PLAIN, BLEND_HALF);
    glow_draw(x, y, z, 900, 0x2060C0);
    if (s_ticks % 3 == 0) sparks_throw(1, x, y, z, 8, 0x3090FF);
}

/* Draws the ships that find their way by the light. */
static void draw_ships(void) {
    for (int i = 0; i < 4; i++) {
        i32 part = eased(KINDLED + 60 + i * 70, KINDLED + 700 + i * 90);
        if (!part) continue;
        Boat ship = {.x = s_tower_x - 3400 + i * 1250 - (part * 500 >> 12),
                     .y = course_level(LIGHTHOUSE_Z) - 10 + (sine((i32)s_ticks * 25 + i * 999) * 10 >> 12),
                     .z = LIGHTHOUSE_Z + 3200 - (part * (2300 + i % 2 * 900) >> 12),
                     .yaw = 1500 + i * 350,
                     .roll = sine((i32)s_ticks * 21 + i * 700) * 60 >> 12};
        boat_draw(&ship, s_ticks);
    }
}

static void draw_home(int steps) {
    i32 start = (ROWS_BEHIND + DAWN_END + 12) * ROW, goal = LIGHTHOUSE_Z - 3100;
    i32 z = start + ((goal - start) * (eased(0, GLIDE) >> 2) >> 10);
    i32 back = 1450 + (eased(GLIDE, PANEL) * 500 >> 12);
    Boat boat = {.x = course_middle(z) - (eased(60, GLIDE) * 200 >> 12),
                 .y = course_level(z) - 14 + (sine((i32)s_ticks * 41) * 10 >> 12),
                 .z = z,
                 .yaw = eased(60, GLIDE) * 160 >> 12,
                 .pitch = sine((i32)s_ticks * 37) * 40 >> 12,
                 .roll = sine((i32)s_ticks * 29) * 50 >> 12,
                 .flame = s_ticks < LEAP ? 3500 : 0,
                 .mood = HAPPY};
    Camera camera = {.x = course_middle(z) - (eased(GLIDE, PANEL) * 620 >> 12),
                     .y = course_level(z) - 640 - (eased(GLIDE, PANEL) * 250 >> 12),
                     .z = z - back,
                     .pitch = 78 - (eased(100, GLIDE) * 60 >> 12),
                     .yaw = 20};
    light_set_hour(DAWN + clamp((i32)s_ticks - KINDLED, 0, 900) * (HOUR - 1) / 900);
    valley_draw(&camera, s_ticks);
    boat_draw(&boat, s_ticks);
    draw_ships();
    if (s_ticks >= LEAP && s_ticks < KINDLED) draw_leap(&boat);
    if (s_ticks >= KINDLED) draw_beam();
    sparks_draw(steps);
}

/* ---- Adrift ---- */

static void draw_adrift(int steps) {
    i32 z = ROWS_BEHIND * ROW + g_voyage.way + eased(0, 400) / 4;
    Boat boat = {.x = course_middle(z),
                 .y = course_level(z) - 14 + (sine((i32)s_ticks * 31) * 10 >> 12),
                 .z = z,
                 .yaw = (i32)s_ticks * 2,
                 .roll = sine((i32)s_ticks * 23) * 60 >> 12};
    Camera camera = {.x = boat.x - (eased(0, ADRIFT_PANEL + 60) * 460 >> 12), /* leaves room for the panel on the left */
                     .y = course_level(z) - 640 - (eased(0, 600) * 300 >> 12),
                     .z = z - 1450,
                     .pitch = 78};
    light_set_hour(NIGHT);
    valley_draw(&camera, s_ticks);
    boat_draw(&boat, s_ticks);
    if (s_ticks % 9 == 0 && s_ticks < 80) sparks_throw(1, boat.x, boat.y - 160, boat.z - 100, 5, 0x606060);
    sparks_draw(steps);
}

/* ---- The voyage's results ---- */

static int s_best;

static void enter_logbook(void) {
    save_load();
    int better = g_voyage.score > g_logbook.score;
    s_best = better && (g_voyage.arrived || g_logbook.score); /* a failed first voyage doesn't count as a record */
    if (better) g_logbook.score = g_voyage.score;
    if (g_voyage.notes > g_logbook.notes) g_logbook.notes = g_voyage.notes;
    if (g_voyage.lamps > g_logbook.lamps) g_logbook.lamps = g_voyage.lamps;
    if (g_voyage.longest > g_logbook.longest) g_logbook.longest = g_voyage.longest;
    g_logbook.voyages += g_voyage.arrived;
    save_store();
}

static const char* share(u32 part, u32 whole) {
    static char text[16];
    strcpy(text, text_of_number(part, 1));
    strcat(text, " / ");
    return strcat(text, text_of_number(whole, 1));
}

enum { CHOICES_AGE = 110 }; /* frames between the results and the choices below them */
enum { ONCE_MORE, TO_SHORE, CHOICES };
static int s_choice;

static void draw_results(i32 age) {
    static const char* const names[] = {"Notes sung", "Lamps lit", "Notes in a row", "Score"};
    enum { LEFT = 10, WIDTH = 164, MIDDLE = LEFT + WIDTH / 2 };
    int top = 84;
    draw_box(LAYER_PANEL, LEFT, top, WIDTH, 144, 0x281810, 1);
    draw_mode(LAYER_PANEL, BLEND_HALF);
    for (int i = 0; i < 4; i++) {
        /* The first row appears together with the panel, so that a wide picture moves both to the same side. */
        i32 shown = age - i * 24;
        if (shown < 0) continue;
        int y = top + 10 + i * 17;
        const u32 values[] = {g_voyage.notes, g_voyage.lamps, g_voyage.longest, g_voyage.score};
        u32 value = shown > 20 ? values[i] : values[i] * (u32)shown / 20;
        text_draw(names[i], LEFT + 12, y, SMALL, PLAIN);
        text_draw_right(i == 0   ? share(value, g_voyage.all_notes)
                        : i == 1 ? share(value, g_voyage.all_lamps)
                                 : text_of_number(value, i == 3 ? 5 : 1),
                        LEFT + WIDTH - 12, y, SMALL, 0xA0E8FF);
    }
    if (age > CHOICES_AGE) {
        static const char* const choices[CHOICES] = {"Once more", "Back to the shore"};
        static const char* const logbook[] = {
            [SAVE_NO_CARD] = "No memory card: not written", [SAVE_UNFORMATTED] = "The card isn't formatted",
            [SAVE_FULL] = "The memory card is full",        [SAVE_RUNS] = "Writing the logbook...",
            [SAVE_DONE] = "The logbook is written",         [SAVE_FAILED] = "Writing the logbook failed",
        };
        if (s_best && s_ticks % 40 < 30) text_draw_centered("Your best voyage!", MIDDLE, top + 82, SMALL, 0x80D0FF);
        text_draw_centered(logbook[save_state()], MIDDLE, top + 97, SMALL, 0x908890);
        menu_draw(choices, CHOICES, s_choice, MIDDLE, top + 112, s_ticks);
    }
}

static Scene harbour(Scene scene) {
    (void)scene;
    int steps = 1, home = g_voyage.arrived, leaving = 0, tried_again = 0;
    Scene next = SCENE_TITLE;
    u32 panel = home ? PANEL : ADRIFT_PANEL;
    s_ticks = 0;
    s_choice = ONCE_MORE;
    s_tower_x = course_middle(LIGHTHOUSE_Z) + TOWER_ASIDE;
    s_tower_y = course_level(LIGHTHOUSE_Z) - LANTERN_HEIGHT;
    sparks_clear();
    music_set_layers(2);
    if (home)
        music_play(SONG_HARBOUR, SONG_SPEED);
    else
        music_stop();
    printf(home ? "harbour\n" : "adrift\n");
    enter_logbook();
    draw_resume();
    curtain_open();
    int crickets = home ? -1 : sound_play(SOUND_CRICKETS, 0, 30, PAN_RIGHT, HELD);
    while (1) {
        pads_look();
        int yes = g_pad.pressed & BUTTONS_YES;
        if (s_ticks > panel + CHOICES_AGE && !leaving) {
            s_choice = menu_steer(s_choice, CHOICES);
            if (yes) next = s_choice == ONCE_MORE ? SCENE_RIVER : SCENE_TITLE;
            leaving = yes;
        }
        if (yes && s_ticks > 60 && s_ticks < panel) s_ticks = panel;
        /* Writing fails if the card was exchanged, or if a savestate from the middle of writing was loaded. */
        if (!tried_again && save_state() == SAVE_FAILED) {
            tried_again = 1;
            save_store();
            draw_resume();
        }
        if (home)
            draw_home(steps);
        else
            draw_adrift(steps);
        const char* words = !home ? "The light went out" : s_ticks > KINDLED + 30 ? "Home!" : 0;
        if (words && s_ticks > 40) text_draw_centered(words, home ? 92 : 160, 46, LARGE, 0xC0E8FF);
        if (s_ticks > panel) draw_results((i32)(s_ticks - panel));
        u32 before = s_ticks;
        steps = draw_frame();
        s_ticks += (u32)steps;
        if (home && before < KINDLED && s_ticks >= KINDLED) {
            sound_play(SOUND_WHOOSH, -5, LOUD, PAN_MIDDLE, ITSELF);
            sound_play(SOUND_BELL, 69, LOUD, PAN_MIDDLE, ITSELF);
            sparks_throw(30, s_tower_x, s_tower_y, LIGHTHOUSE_Z - 100, 30, 0x60C0FF);
        }
        leaving |= s_ticks > panel + 40 * 60;
        if (leaving) curtain_close();
        if (leaving && curtain_closed()) break;
    }
    if (crickets >= 0) sound_stop(crickets);
    return next;
}

OVERLAY(harbour);
