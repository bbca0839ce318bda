/* Reads files from the disc. */
#ifndef TITLE_FILES_H
#define TITLE_FILES_H

#include "common/types.h"

/* Both functions wait until the disc can be read. While it is missing, the screen asks the player to insert it. */

/* Reads a whole file into `to` and returns its size. `room` is the size of `to` in bytes. If the file is larger, the screen
 * says so. */
int file_load(const char* name, void* to, int room);
/* Returns the first sector of a file. */
u32 file_find(const char* name);

/* Shared memory for data that is needed only briefly, such as files on their way to other chips, or the film's frames. */
enum { WORKSHOP_SIZE = 0xC0000 };
extern u32 g_workshop[WORKSHOP_SIZE / 4];

#endif
