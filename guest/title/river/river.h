/* The game itself: a voyage down the river. Each row of the river takes an eighth note. */
#ifndef TITLE_RIVER_H
#define TITLE_RIVER_H

#include "guest/title/boat.h"
#include "guest/title/course.h"

enum { START_Z = ROWS_BEHIND * ROW }; /* where the song begins */
enum { FLAMES = 3, HURT_TIME = 90 };

typedef struct Sailor {
    Boat boat;
    i32 way;    /* distance covered, in units of the music's clock */
    i32 x, vx;  /* position and speed to the side, from the river's middle */
    i32 y, vy;  /* height and vertical speed, in the world */
    i32 flames; /* number of flames that Ember has left */
    i32 hurt;   /* steps until the boat can be hurt again */
    i32 twirl;  /* steps until the boat has finished a full turn */
    i32 joy;    /* steps for which Ember still beams */
    int afloat;
} Sailor;

extern Sailor g_sailor;

/* Commands to the boat, from the pad or from helm_by_itself(). */
typedef struct Helm {
    i32 steer;
    int hop;
} Helm;
Helm helm_by_itself(void);

/* ---- The tune ---- */

typedef struct TuneNote {
    u16 when; /* in eighth notes */
    i16 x;
    u8 pitch;
    u8 last; /* set for the last note of a line */
} TuneNote;

void tune_begin(void);
/* Sings or misses the notes that the boat has passed since the last call. */
void tune_pass(void);
void tune_draw(u32 ticks);
/* Returns the next note, or null after the last one. */
const TuneNote* tune_next(void);
int tune_chain(void);

/* ---- What stands in the river and beside it ---- */

void banks_begin(void);
void banks_pass(i32 from, i32 to); /* handles everything that the boat passes between two z positions */
void banks_draw(u32 ticks);
/* Makes the next lamps light up one after the other. */
void banks_light_up(void);
/* Returns the distance to the next log or lamp. If none is in sight, the distance is very large. */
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
void panel_say(const char* text);  /* shows a text in large letters for a while */
void panel_note(const char* text); /* shows a text in small letters below the score */
void panel_draw(int steps);

#endif
