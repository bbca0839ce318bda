/* The game itself: a way down the river, one eighth note a row. */
#ifndef TITLE_RIVER_H
#define TITLE_RIVER_H

#include "guest/title/boat.h"
#include "guest/title/course.h"

enum { START_Z = ROWS_BEHIND * ROW }; /* where the song begins */
enum { FLAMES = 3, HURT_TIME = 90 };

typedef struct Sailor {
    Boat boat;
    i32 way;    /* the song's clock */
    i32 x, vx;  /* from the river's middle */
    i32 y, vy;  /* in the world */
    i32 flames; /* what is left of Ember */
    i32 hurt;   /* steps until the next knock counts */
    i32 twirl;  /* steps left of a turn around itself */
    i32 joy;    /* steps for which Ember beams */
    int afloat;
} Sailor;

extern Sailor g_sailor;

/* Steering, by the pad or automatic. */
typedef struct Helm {
    i32 steer;
    int hop;
} Helm;
Helm helm_by_itself(void);

/* ---- The tune ---- */

typedef struct TuneNote {
    u16 when; /* in eighths */
    i16 x;
    u8 pitch;
    u8 last; /* of its line */
} TuneNote;

void tune_begin(void);
/* Sings or misses the notes that the boat has passed since the last call. */
void tune_pass(void);
void tune_draw(u32 ticks);
/* The next note; null after the last. */
const TuneNote* tune_next(void);
int tune_chain(void);

/* ---- What stands in the river and beside it ---- */

void banks_begin(void);
void banks_pass(i32 from, i32 to); /* z */
void banks_draw(u32 ticks);
/* Lets the next lamps light up one after the other. */
void banks_light_up(void);
/* How far it is to the next log or lamp; far away when none is in sight. */
i32 banks_next(ThingKind kind);

/* ---- The sailor's fortunes ---- */

void sailor_knock(void);
void sailor_cheer(void);
void sailor_kindle(void); /* gives one flame back */

/* ---- Hints ---- */

void hints_begin(void);
void hints_step(void);
void hints_log_passed(int hit);
void hints_draw(void);

void panel_begin(void);
void panel_say(const char* text);  /* in large letters for a while */
void panel_note(const char* text); /* in small ones, below the score */
void panel_draw(int steps);

#endif
