/* Internal declarations that the valley's source files share. */
#ifndef TITLE_VALLEY_LOCAL_H
#define TITLE_VALLEY_LOCAL_H

#include "guest/title/course.h"
#include "guest/title/light.h"

/* COLORS is a multiple of 3, because the engine processes three colors at a time. */
enum { GROUNDS = MATERIALS * 4, COLORS = GROUNDS + 1, SURFACES = 3 };
enum { BANK_POINTS = 10, WATER_POINTS = 5, ROW_POINTS = BANK_POINTS + WATER_POINTS, MODEL_POINTS = 84 };

/* A row after the geometry engine has projected it. */
typedef struct Slice {
    u32 points[ROW_POINTS];
    i32 depth;
    u32 ground[COLORS]; /* the materials' colors at this distance */
    u32 water[SURFACES];
} Slice;

/* Data that is needed for every row, and is therefore in the processor's fast memory. */
typedef struct Scratch {
    Slice slices[2];
    u32 ground[COLORS]; /* the materials' colors at this time of day */
    u32 surface[SURFACES];
    u32 points[MODEL_POINTS];
} Scratch;
#define SCRATCH ((Scratch*)0x1F800000)

/* Call this once per frame, after the camera has been set. */
void scenery_begin(void);
/* Draws the objects of one row. */
void scenery_draw(int row, const Slice* slice);
void scenery_end(void);

#endif
