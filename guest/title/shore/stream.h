/* Reads a film from the disc while it plays: pictures come here sector by sector, sound goes straight to the
 * sound unit. */
#ifndef TITLE_STREAM_H
#define TITLE_STREAM_H

#include "common/types.h"

enum { FRAME_PARTS = 10, PART_SIZE = 2016 };

typedef struct StreamFrame {
    u32 number;                            /* from 1 */
    u32 parts, wanted;                     /* sectors here, and of the whole frame */
    u32 data[FRAME_PARTS * PART_SIZE / 4]; /* the frame's header, then its bits */
} StreamFrame;

/* Begins behind so many frames. `memory` holds those on their way. */
void stream_start(const char* name, u32 frame, void* memory);
/* Nothing more will come: somebody opened the drive. Stop it and start again. */
int stream_broken(void);
/* The oldest complete frame, or null; it stays until it is given back. */
const StreamFrame* stream_next(void);
void stream_release(const StreamFrame* frame);
void stream_stop(void);

enum { STREAM_FRAMES = 6, STREAM_MEMORY = STREAM_FRAMES * sizeof(StreamFrame) };

#endif
