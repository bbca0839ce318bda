/* Files of the disc. */
#ifndef TITLE_FILES_H
#define TITLE_FILES_H

#include "common/types.h"

/* Both functions wait for the disc: while it is missing, the screen asks the player for it. */

/* Reads a whole file and returns its size. `room` is in bytes; if the file is larger, the screen says so. */
int file_load(const char* name, void* to, int room);
/* The sector where a file begins. */
u32 file_find(const char* name);

/* Memory for what is read, used and forgotten: files on their way to other chips, the film's frames. */
enum { WORKSHOP_SIZE = 0xC0000 };
extern u32 g_workshop[WORKSHOP_SIZE / 4];

#endif
