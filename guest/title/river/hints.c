/* Shows hints to the player when they are needed, one at a time. */
#include "guest/title/draw.h"
#include "guest/title/overlay.h"
#include "guest/title/river/river.h"
#include "guest/title/text.h"

enum { SHOWN_TIME = 200 };          /* minimum time for a hint, in steps */
enum { FIRST_ROW = 6, LEARNT = 3 }; /* row where the steering hint begins, and number of sung notes that end it */
enum { LOG_NOTICE = 2 * 60 * 32, LAMP_NOTICE = 5 * ROW };

/* The hints, with the most urgent one first. */
typedef enum Hint { HOP, FLAME, LAMPS, STEER, HINTS } Hint;
static const char* const s_texts[HINTS] = {
    "Up or a button: hop over the log",
    "A line sung well brings a flame back",
    "Sail close to a lamp to light it",
    "Left and right: steer along the tune",
};

static Hint s_hint; /* HINTS if no hint is shown */
static int s_age;
static u8 s_told[HINTS];
static int s_log_hit; /* set if a log was hit and the hint hasn't been shown since */

void hints_begin(void) {
    s_hint = HINTS;
    s_log_hit = 0;
    for (int i = 0; i < HINTS; i++) s_told[i] = 0;
}

void hints_log_passed(int hit) {
    s_told[HOP] = !hit;
    s_log_hit = hit;
}

static int is_wanted(Hint hint) {
    switch (hint) {
    case HOP: return s_log_hit || (!s_told[HOP] && banks_next(LOG) < LOG_NOTICE);
    case FLAME: return !s_told[FLAME] && g_sailor.flames < FLAMES;
    case LAMPS: return !s_told[LAMPS] && g_voyage.notes >= LEARNT && banks_next(LAMP) < LAMP_NOTICE;
    case STEER: return g_sailor.way >= FIRST_ROW * ROW && g_voyage.notes < LEARNT;
    default: return 0;
    }
}

void hints_step(void) {
    if (s_hint != HINTS && s_age++ < SHOWN_TIME) return;
    Hint next = 0;
    while (next != HINTS && !is_wanted(next)) next++;
    /* The steering hint stays until the player has learned to steer, and then disappears at once. */
    if (next != STEER || s_hint != STEER) s_age = 0;
    s_hint = next;
    if (next == HINTS) return;
    /* After hitting a log, the player gets the hint again before the next one. */
    s_told[next] = next != HOP || !s_log_hit;
    if (next == HOP) s_log_hit = 0;
}

void hints_draw(void) {
    if (s_hint != HINTS) text_draw_centered(s_texts[s_hint], SCREEN_WIDTH / 2, 222, SMALL, PLAIN);
}
