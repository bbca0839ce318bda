/* What the valley's parts share. */
#ifndef TITLE_VALLEY_LOCAL_H
#define TITLE_VALLEY_LOCAL_H

#include "guest/title/course.h"
#include "guest/title/light.h"

enum { GROUNDS = MATERIALS * 4, COLORS = GROUNDS + 1, SURFACES = 3 }; /* colors go through the engine by threes */
enum { BANK_POINTS = 10, WATER_POINTS = 5, ROW_POINTS = BANK_POINTS + WATER_POINTS, MODEL_POINTS = 84 };

/* A row as the geometry engine leaves it. */
typedef struct Slice {
    u32 points[ROW_POINTS];
    i32 depth;
    u32 ground[COLORS]; /* the materials' colors at this distance */
    u32 water[SURFACES];
} Slice;

/* The processor's fast memory holds what every row needs. */
typedef struct Scratch {
    Slice slices[2];
    u32 ground[COLORS]; /* the materials' colors at this time of day */
    u32 surface[SURFACES];
    u32 points[MODEL_POINTS];
} Scratch;
#define SCRATCH ((Scratch*)0x1F800000)

/* Once a frame, after the camera has been set. */
void scenery_begin(void);
/* The things of one row. */
void scenery_draw(int row, const Slice* slice);
void scenery_end(void);

#endif
