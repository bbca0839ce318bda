#include "guest/title/course.h"

#include "guest/title/files.h"
#include "guest/title/geometry.h"

typedef struct Course {
    u32 rows, things;
    Row row[];
} Course;

enum { COURSE_SIZE = 0x10000 };
static u32 s_file[COURSE_SIZE / 4];
#define COURSE ((const Course*)s_file)

void course_load(void) { file_load("COURSE.BIN", s_file, COURSE_SIZE); }

int course_rows(void) { return (int)COURSE->rows; }
const Row* course_row(int number) { return &COURSE->row[clamp(number, 0, (i32)COURSE->rows - 2)]; }
const Thing* course_things(int number) { return (const Thing*)&COURSE->row[COURSE->rows] + course_row(number)->things; }

static i32 between(i32 a, i32 b, i32 way) { return a + ((b - a) * (way & (ROW - 1)) / ROW); }

i32 course_middle(i32 way) {
    const Row* row = course_row(way / ROW);
    return between(row[0].middle, row[1].middle, way);
}
i32 course_level(i32 way) {
    const Row* row = course_row(way / ROW);
    return between(row[0].level, row[1].level, way);
}
i32 course_width(i32 way) {
    const Row* row = course_row(way / ROW);
    return between(row[0].width, row[1].width, way);
}
