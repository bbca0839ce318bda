/* Reads a film from the disc while it plays: pictures come here sector by sector, sound goes straight to the
 * sound chip. */
#ifndef TITLE_STREAM_H
#define TITLE_STREAM_H

#include "common/types.h"

enum { FRAME_PARTS = 10, PART_SIZE = 2016 };

typedef struct StreamFrame {
    u32 number;                            /* from 1 */
    u32 parts, wanted;                     /* sectors here, and of the whole frame */
    u32 data[FRAME_PARTS * PART_SIZE / 4]; /* the frame's header, then its bits */
} StreamFrame;

/* Skips the first `frame` frames. `memory` holds frames until they are released. */
void stream_start(const char* name, u32 frame, void* memory);
/* Whether the stream has ended because the drive was opened. Stop it and start again. */
int stream_broken(void);
/* The oldest complete frame, or null; it is valid until it is released. */
const StreamFrame* stream_next(void);
void stream_release(const StreamFrame* frame);
void stream_stop(void);

enum { STREAM_FRAMES = 6, STREAM_MEMORY = STREAM_FRAMES * sizeof(StreamFrame) };

#endif
