/* The geometry engine (coprocessor 2): its registers and commands, and the camera that sets it up.
 *
 * A full turn is 4096 angle units, and 4096 is the fixed-point number 1. x points right, y down, and z into the picture. */
#ifndef TITLE_GEOMETRY_H
#define TITLE_GEOMETRY_H

#include "common/types.h"

enum { ONE = 4096, TURN = 4096 };

typedef struct Vertex {
    i16 x, y, z, unused;
} __attribute__((aligned(4))) Vertex; /* aligned, because the engine loads it as two words */

typedef struct Vector {
    i32 x, y, z;
} Vector;

typedef union Matrix {
    i16 m[3][3];
    u32 words[5]; /* the same matrix in the layout of the engine's registers */
} Matrix;

i32 sine(i32 angle);
static inline i32 cosine(i32 angle) { return sine(angle + TURN / 4); }
static inline i32 clamp(i32 value, i32 least, i32 most) { return value < least ? least : value > most ? most : value; }
/* Returns a number from 0 to `below` - 1. The same seed always gives the same sequence. */
i32 random_number(u32* seed, i32 below);

void matrix_rotate(Matrix* out, i32 pitch, i32 yaw, i32 roll);
void matrix_multiply(Matrix* out, const Matrix* a, const Matrix* b);

/* ---- Registers and commands ---- */

#define GTE_SET(reg, value) __asm__ volatile("mtc2 %0, $" #reg : : "r"(value))
#define GTE_SET_CONTROL(reg, value) __asm__ volatile("ctc2 %0, $" #reg : : "r"(value))
#define GTE_GET(reg)                                                                                                           \
    ({                                                                                                                         \
        i32 got;                                                                                                               \
        __asm__ volatile("mfc2 %0, $" #reg "\n\tnop" : "=r"(got));                                                             \
        got;                                                                                                                   \
    })
/* A value that was written to a register reaches the engine two instructions later. */
#define GTE_RUN(command) __asm__ volatile("nop\n\tnop\n\tcop2 " #command)

#define GTE_PROJECT() GTE_RUN(0x0180001)       /* projects vertex 0 */
#define GTE_PROJECT_THREE() GTE_RUN(0x0280030) /* projects vertices 0 to 2 */
#define GTE_FACING() GTE_RUN(0x1400006)        /* sets register 24 to a positive number if the triangle is clockwise */
#define GTE_ROTATE() GTE_RUN(0x0486012)        /* rotates vertex 0 without moving it, and stores it in registers 25 to 27 */
#define GTE_LIGHT() GTE_RUN(0x108041B)         /* lights color 6 with vertex 0 as the normal, and stores it in register 22 */

static inline void gte_set_vertices(const Vertex* a, const Vertex* b, const Vertex* c) {
    __asm__ volatile("lwc2 $0, 0(%0)\n\tlwc2 $1, 4(%0)\n\t"
                     "lwc2 $2, 0(%1)\n\tlwc2 $3, 4(%1)\n\t"
                     "lwc2 $4, 0(%2)\n\tlwc2 $5, 4(%2)"
                     :
                     : "r"(a), "r"(b), "r"(c), "m"(*a), "m"(*b), "m"(*c));
}

static inline void gte_set_vertex(const Vertex* a) { __asm__ volatile("lwc2 $0, 0(%0)\n\tlwc2 $1, 4(%0)" : : "r"(a), "m"(*a)); }

static inline void gte_set_rotation(const Matrix* m) {
    GTE_SET_CONTROL(0, m->words[0]);
    GTE_SET_CONTROL(1, m->words[1]);
    GTE_SET_CONTROL(2, m->words[2]);
    GTE_SET_CONTROL(3, m->words[3]);
    GTE_SET_CONTROL(4, m->words[4]);
}

static inline void gte_set_translation(i32 x, i32 y, i32 z) {
    GTE_SET_CONTROL(5, x);
    GTE_SET_CONTROL(6, y);
    GTE_SET_CONTROL(7, z);
}

/* Sets the color that other colors fade toward. How far they fade is set in register 8, in 4096ths, or follows from the
 * distance. */
static inline void gte_set_far_color(u32 color) {
    GTE_SET_CONTROL(21, (color & 0xFF) << 4);
    GTE_SET_CONTROL(22, (color >> 8 & 0xFF) << 4);
    GTE_SET_CONTROL(23, (color >> 16 & 0xFF) << 4);
}

/* ---- The camera ---- */

typedef struct Camera {
    i32 x, y, z;
    i32 pitch, yaw, roll;
    i32 zoom; /* distance of the picture plane; 0 for the default */
} Camera;

extern Matrix g_view; /* the current camera's rotation */

void geometry_start(void);
void camera_look(const Camera* camera);
/* Sets the point in the world that vertices are relative to. It must be within 32767 of the camera in every direction. */
void camera_place(i32 x, i32 y, i32 z);

/* Returns the line of the screen where a plain would meet the sky. */
int camera_horizon(void);

/* Returns false if an object that extends `reach` to both sides can't be in the picture. */
int camera_sees(i32 x, i32 z, i32 reach);

typedef struct ScreenPoint {
    i16 x, y;
    i32 depth; /* 0 if the point is behind the camera or too close to it */
} ScreenPoint;
ScreenPoint camera_project(i32 x, i32 y, i32 z);
/* Returns the size on the screen of an object of this length at this depth. */
i32 camera_scale(i32 length, i32 depth);

#endif
