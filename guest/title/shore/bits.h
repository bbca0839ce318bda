/* Unpacks the bits of a film frame into codes for the movie decoder. */
#ifndef TITLE_BITS_H
#define TITLE_BITS_H

#include "common/types.h"

/* Fills the processor's fast memory with the table of short codes. Call it once, before the first frame. */
void bits_prepare(void);
/* Writes the decoder's command to `to`, followed by the frame's codes. `room` is the size of `to` in words. Returns the number
 * of words after the command, or 0 if the frame is broken. */
u32 bits_unpack(const void* frame, u32* to, u32 room);

#endif
