/* The logbook, which is kept on the memory card. */
#ifndef TITLE_SAVE_H
#define TITLE_SAVE_H

#include "common/types.h"

typedef struct Logbook {
    u32 score;
    u16 notes, lamps, longest;
    u16 voyages; /* number of voyages that reached the sea */
} Logbook;
extern Logbook g_logbook;

typedef enum SaveState { SAVE_NO_CARD, SAVE_UNFORMATTED, SAVE_FULL, SAVE_RUNS, SAVE_DONE, SAVE_FAILED } SaveState;

void save_start(void);
/* Merges the card's logbook into g_logbook. Call it before the logbook is shown or written, because a savestate may have been
 * loaded, or the card exchanged. */
void save_load(void);
/* Writes the logbook in the background. save_state() returns the progress. */
void save_store(void);
SaveState save_state(void);

#endif
