/* Unpacks a film frame's bits into the codes that the movie decoder takes. */
#ifndef TITLE_BITS_H
#define TITLE_BITS_H

#include "common/types.h"

/* Once, before the first frame: fills the processor's fast memory with the table of short codes. */
void bits_prepare(void);
/* `to`: the decoder's command, then its codes. Returns the number of words after the command; 0 for a broken frame. `room` is
 * in words. */
u32 bits_unpack(const void* frame, u32* to, u32 room);

#endif
