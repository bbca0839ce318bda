/* The river's course: where it runs, how high its water is, and what is on its banks. Distances along the river are 512 per
 * row, and a row is as long as an eighth note. */
#ifndef TITLE_COURSE_H
#define TITLE_COURSE_H

#include "common/types.h"

enum { ROW = 512, ROWS_BEHIND = 16 }; /* the same as in assets/course.py */

typedef struct Row {
    i16 middle;         /* x of the river's middle */
    i16 level;          /* y of the water */
    i16 width;          /* half the river's width */
    u16 things;         /* index of the row's first thing */
    u32 banks[2][5];    /* left and right, from the water outwards: x and y counted from the middle */
    u8 ground[2][4][2]; /* two triangles between each pair of points: material * 4 + tone */
} Row;

typedef enum ThingKind { FIR, BIRCH, BUSH, LAMP, HOUSE, REEDS, ROCK, GATE, CRANE, SAPLING, LOG, LIGHTHOUSE } ThingKind;

typedef struct Thing {
    u16 row, way;
    u8 kind, look;
    i16 x, y; /* relative to the river's middle and the water */
    u16 unused;
} Thing;

void course_load(void);
int course_rows(void);
const Row* course_row(int number);
const Thing* course_things(int number);
/* These functions interpolate between rows. */
i32 course_middle(i32 way);
i32 course_level(i32 way);
i32 course_width(i32 way);

#endif
