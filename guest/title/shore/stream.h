/* Reads a film from the disc while it plays. Pictures arrive here sector by sector, and sound goes straight to the sound
 * chip. */
#ifndef TITLE_STREAM_H
#define TITLE_STREAM_H

#include "common/types.h"

enum { FRAME_PARTS = 10, PART_SIZE = 2016 };

typedef struct StreamFrame {
    u32 number;                            /* counted from 1 */
    u32 parts, wanted;                     /* number of sectors that have arrived, and of the whole frame */
    u32 data[FRAME_PARTS * PART_SIZE / 4]; /* the frame's header, then its bits */
} StreamFrame;

/* Starts to read a film, without its first `frame` frames. `memory` has STREAM_MEMORY bytes, and holds frames until they are
 * released. */
void stream_start(const char* name, u32 frame, void* memory);
/* Returns whether the stream couldn't start, or has ended with an error, for example because the drive was opened. If so, stop
 * the stream and start it again. */
int stream_broken(void);
/* Returns the oldest complete frame, or null if there is none. The frame is valid until it is released. */
const StreamFrame* stream_next(void);
void stream_release(const StreamFrame* frame);
void stream_stop(void);

enum { STREAM_FRAMES = 6, STREAM_MEMORY = STREAM_FRAMES * sizeof(StreamFrame) };

#endif
