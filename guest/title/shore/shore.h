/* The scenes where voyages begin: the film, and the title with the logbook. */
#ifndef TITLE_SHORE_H
#define TITLE_SHORE_H

#include "guest/title/overlay.h"

/* Plays INTRO.STR until it ends or the player presses a button. */
void film_play(void);
Scene title_run(void);

#endif
