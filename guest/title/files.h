/* Files of the disc. */
#ifndef TITLE_FILES_H
#define TITLE_FILES_H

#include "common/types.h"

/* Reads a whole file; returns its size, or stops the program with a word on the console. `room` is in
 * bytes. */
int file_load(const char* name, void* to, int room);

/* Memory for what is read, used and forgotten: files on their way to other chips, the film's frames. */
enum { WORKSHOP_SIZE = 0xC0000 };
extern u32 g_workshop[WORKSHOP_SIZE / 4];

#endif
