#include "guest/lib/kernel.h"
#include "guest/title/boat.h"
#include "guest/title/course.h"
#include "guest/title/draw.h"
#include "guest/title/geometry.h"
#include "guest/title/light.h"
#include "guest/title/menu.h"
#include "guest/title/music.h"
#include "guest/title/pads.h"
#include "guest/title/save.h"
#include "guest/title/shore/shore.h"
#include "guest/title/sound.h"
#include "guest/title/sparks.h"
#include "guest/title/text.h"
#include "guest/title/valley.h"
#include "pictures.h"

enum { SONG_SPEED = 27, DRIFT = 7, PATIENCE = 15 * 60 };

static u32 s_ticks;

/* ---- The letters ---- */

enum { LETTER_EVERY = 9, UNFOLD = 26 };

/* The letters unfold from the middle outward. If they began at one side, a wide picture would move the title to that edge. */
static const struct LogoLetter {
    u8 picture, turn;
    i16 x, y;
} s_logo[] = {
    {PICTURE_LOGO_WARM_E, 8, 62, 38},  {PICTURE_LOGO_WARM_M, 4, 108, 38}, {PICTURE_LOGO_WARM_B, 0, 156, 38},
    {PICTURE_LOGO_WARM_E, 3, 199, 38}, {PICTURE_LOGO_WARM_R, 6, 243, 38}, {PICTURE_LOGO_AND, 5, 108, 92},
    {PICTURE_LOGO_COOL_E, 1, 149, 88}, {PICTURE_LOGO_COOL_D, 2, 192, 88}, {PICTURE_LOGO_COOL_D, 7, 236, 88},
    {PICTURE_LOGO_COOL_Y, 9, 280, 88},
};

/* Draws the title. Its letters unfold one after the other, and then rock as if they floated. */
static void draw_logo(void) {
    for (int i = 0; i < (int)(sizeof s_logo / sizeof *s_logo); i++) {
        const Picture* picture = &g_pictures[s_logo[i].picture];
        i32 age = (i32)s_ticks - 20 - s_logo[i].turn * LETTER_EVERY;
        if (age <= 0) continue;
        i32 open = age < UNFOLD ? sine(age * TURN / 3 / UNFOLD) * 19 / 16 : ONE;
        int width = picture->width * open >> 12;
        i32 rock = sine((i32)s_ticks * 22 - i * 420);
        int y = s_logo[i].y + (rock * 5 >> 13) - picture->height / 2;
        draw_stretched(LAYER_TEXT, picture, s_logo[i].x - width / 2, y, width, picture->height, PLAIN, BLEND_HALF);
    }
}

/* ---- The river behind the letters ---- */

static void draw_world(int steps) {
    i32 z = 6 * ROW + (i32)s_ticks * DRIFT;
    i32 boat_z = z + 1380;
    Camera camera = {.x = course_middle(z + 900),
                     .y = course_level(z + 1200) - 610,
                     .z = z,
                     .pitch = 60,
                     .yaw = (sine((i32)s_ticks * 3) * 50 >> 12) + 20};
    light_set_hour((i32)s_ticks / 12);
    valley_draw(&camera, s_ticks);
    Boat boat = {.x = course_middle(boat_z) - 330 + (sine((i32)s_ticks * 5) * 60 >> 12),
                 .y = course_level(boat_z) - 12 + (sine((i32)s_ticks * 31) * 9 >> 12),
                 .z = boat_z,
                 .yaw = 230 + (sine((i32)s_ticks * 7) * 120 >> 12),
                 .pitch = sine((i32)s_ticks * 27) * 40 >> 12,
                 .roll = sine((i32)s_ticks * 21) * 50 >> 12,
                 .flame = 3000,
                 .mood = s_ticks < 260 ? ASLEEP : AWAKE};
    boat_draw(&boat, s_ticks);
    sparks_draw(steps);
}

/* ---- The menu ---- */

enum { MENU_MIDDLE = 224, BOOK_LEFT = 130, BOOK_WIDTH = 180 }; /* the menu and the logbook are to the right of the boat */
enum { SET_SAIL, CURRENT, LOGBOOK, FILM, CHOICES };
static int s_choice, s_menu_open, s_logbook_open;

static void draw_logbook(void) {
    static const char* const names[] = {"Best score", "Notes sung", "Lamps lit", "Notes in a row", "Voyages to the sea"};
    const u32 values[] = {g_logbook.score, g_logbook.notes, g_logbook.lamps, g_logbook.longest, g_logbook.voyages};
    draw_box(LAYER_PANEL, BOOK_LEFT, 126, BOOK_WIDTH, 96, 0x281810, 1);
    draw_mode(LAYER_PANEL, BLEND_HALF);
    text_draw_centered("Logbook", BOOK_LEFT + BOOK_WIDTH / 2, 131, SMALL, 0x80D0FF);
    for (int i = 0; i < 5; i++) {
        text_draw(names[i], BOOK_LEFT + 12, 147 + i * 14, SMALL, PLAIN);
        text_draw_right(text_of_number(values[i], 1), BOOK_LEFT + BOOK_WIDTH - 12, 147 + i * 14, SMALL, 0xA0E8FF);
    }
}

static void draw_hint(const char* text) { text_draw_centered(text, MENU_MIDDLE, 224, SMALL, 0x908890); }

static void draw_menu(void) {
    if (s_logbook_open) {
        draw_logbook();
        draw_hint("Any button: back");
        return;
    }
    if (!s_menu_open) {
        if (s_ticks > 130 && s_ticks % 60 < 44) text_draw_centered("Press START", MENU_MIDDLE, 186, SMALL, PLAIN);
        return;
    }
    const char* const choices[CHOICES] = {"Set sail", g_swift_current ? "Swift current" : "Gentle current", "Logbook",
                                          "The film"};
    menu_draw(choices, CHOICES, s_choice, MENU_MIDDLE, 162, s_ticks);
    draw_hint("START: choose");
}

/* Returns whether the player made a choice. */
static int steer_menu(void) {
    u16 pressed = g_pad.pressed;
    if (!pressed) return 0;
    if (s_logbook_open) {
        s_logbook_open = 0;
        sound_play(SOUND_PAPER, -2, 70, PAN_MIDDLE, ITSELF);
    } else if (!s_menu_open) {
        s_menu_open = 1;
        sound_play(SOUND_PAPER, 0, 90, PAN_MIDDLE, ITSELF);
    } else if (pressed & (BUTTON_UP | BUTTON_DOWN)) {
        s_choice = menu_steer(s_choice, CHOICES);
    } else if (s_choice == CURRENT && pressed & (BUTTONS_YES | BUTTON_LEFT | BUTTON_RIGHT)) {
        g_swift_current = !g_swift_current;
        sound_play(SOUND_SPLASH, g_swift_current ? 9 : 4, 50, PAN_MIDDLE, ITSELF);
    } else if (pressed & BUTTONS_YES) {
        sound_play(SOUND_BELL, 79, 90, PAN_MIDDLE, ITSELF);
        if (s_choice != LOGBOOK) return 1;
        save_load();
        draw_resume();
        s_logbook_open = 1;
    }
    return 0;
}

Scene title_run(void) {
    int steps = 1, leaving = 0;
    Scene next = SCENE_DEMO;
    s_ticks = 0;
    s_choice = s_menu_open = s_logbook_open = 0;
    sparks_clear();
    music_set_layers(0);
    music_play(SONG_TITLE, SONG_SPEED);
    printf("title\n");
    g_pad.idle = 0;
    draw_resume();
    curtain_open();
    while (1) {
        pads_look();
        if (!leaving && steer_menu()) {
            next = s_choice == FILM ? SCENE_FILM : SCENE_RIVER;
            leaving = 1;
        }
        leaving |= g_pad.idle > PATIENCE && !s_menu_open;
        if (leaving) curtain_close();
        draw_world(steps);
        draw_logo();
        draw_menu();
        steps = draw_frame();
        s_ticks += (u32)steps;
        if (leaving && curtain_closed()) return next;
    }
}
