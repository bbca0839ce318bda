/* Files of the disc. */
#ifndef TITLE_FILES_H
#define TITLE_FILES_H

#include "common/types.h"

/* Reads a whole file and returns its size. While the disc isn't there, the player is asked for it. `room` is in bytes. */
int file_load(const char* name, void* to, int room);

/* Memory for what is read, used and forgotten: files on their way to other chips, the film's frames. */
enum { WORKSHOP_SIZE = 0xC0000 };
extern u32 g_workshop[WORKSHOP_SIZE / 4];

#endif
