#include "guest/title/draw.h"
#include "guest/title/geometry.h"
#include "guest/title/overlay.h"
#include "guest/title/river/river.h"
#include "guest/title/text.h"
#include "pictures.h"

enum { READ_TIME = 150, SLIDE = 16 };

static const char *s_said, *s_noted;
static int s_say_age, s_note_age;
static u32 s_shown_score;

void panel_begin(void) {
    s_said = s_noted = 0;
    s_shown_score = 0;
}

void panel_say(const char* text) {
    s_said = text;
    s_say_age = 0;
}

void panel_note(const char* text) {
    s_noted = text;
    s_note_age = 0;
}

enum { TOP = 20 }; /* leaves room for the host's messages */

static void draw_flames(void) {
    for (int i = 0; i < FLAMES; i++) {
        int burns = i < g_sailor.flames;
        const Picture* flame = &g_pictures[PICTURE_EMBER_0 + i];
        draw_stretched(LAYER_TEXT, flame, SCREEN_WIDTH - 24 - i * 16, TOP - 2, 13, 18, burns ? PLAIN : 0x302828, BLEND_HALF);
    }
}

/* Returns how far a text is from its place. It slides in from the right and out to the left. */
static int slide(int age) {
    if (age < SLIDE) return (SLIDE - age) * (SLIDE - age);
    if (age > READ_TIME - SLIDE) return -(age - READ_TIME + SLIDE) * (age - READ_TIME + SLIDE);
    return 0;
}

void panel_draw(int steps) {
    u32 gap = g_voyage.score - s_shown_score;
    s_shown_score += gap > 8 ? gap / 8 : gap;
    text_draw(text_of_number(s_shown_score, 5), 14, TOP, SMALL, 0xC0E8FF);
    int chain = tune_chain();
    if (chain >= 4) {
        text_draw("~", 52, TOP, SMALL, 0xFFD0A0);
        text_draw(text_of_number((u32)chain, 1), 60, TOP, SMALL, 0xFFD0A0);
    }
    draw_flames();
    if (g_voyage.demo) text_draw_centered("START: sail yourself", SCREEN_WIDTH / 2, 222, SMALL, PLAIN);
    if (s_said) {
        text_draw_centered(s_said, SCREEN_WIDTH / 2 + slide(s_say_age), 48, LARGE, 0xE0F0FF);
        if ((s_say_age += steps) > READ_TIME) s_said = 0;
    }
    if (s_noted) {
        text_draw_centered(s_noted, SCREEN_WIDTH / 2 + slide(s_note_age), 30, SMALL, 0xA0E0FF);
        if ((s_note_age += steps) > READ_TIME) s_noted = 0;
    }
}
