/* Steers the boat in the demo so that it sings the whole tune. */
#include "guest/title/geometry.h"
#include "guest/title/river/river.h"

Helm helm_by_itself(void) {
    enum { HOP_AHEAD = 15 * 32, FULL_STEER = 130 }; /* HOP_AHEAD is half the distance of a hop in the gentle current */
    const TuneNote* note = tune_next();
    i32 goal = note ? note->x : 0;
    /* The boat glides on for some ten steps after the helm is released. */
    i32 away = goal - g_sailor.x - g_sailor.vx * 9 / 16;
    i32 log = banks_next(LOG);
    return (Helm){clamp(away * ONE / FULL_STEER, -ONE, ONE), log < HOP_AHEAD && log > HOP_AHEAD - 64};
}
