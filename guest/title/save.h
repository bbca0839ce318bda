/* What the memory card remembers. */
#ifndef TITLE_SAVE_H
#define TITLE_SAVE_H

#include "common/types.h"

typedef struct Logbook {
    u32 score;
    u16 notes, lamps, longest;
    u16 voyages; /* that reached the sea */
} Logbook;
extern Logbook g_logbook;

typedef enum SaveState { SAVE_NO_CARD, SAVE_UNFORMATTED, SAVE_FULL, SAVE_RUNS, SAVE_DONE, SAVE_FAILED } SaveState;

void save_start(void);
/* Adds what the card knows. Before the logbook is shown or written: the host may have turned back time, or the player put in
 * another card. */
void save_load(void);
/* Writes it while the game goes on; save_state() tells how that went. */
void save_store(void);
SaveState save_state(void);

#endif
