#include "guest/title/geometry.h"

#include "guest/title/draw.h"

enum { USUAL_ZOOM = 250, HORIZON = 104 };

Matrix g_view;
static Camera s_camera;

/* ---- Numbers ---- */

/* Approximates sin(pi/2 z) as 1.5703 z - 0.6421 z^3 + 0.0719 z^5, which is accurate to a thousandth. */
i32 sine(i32 angle) {
    i32 a = angle & (TURN / 4 - 1);
    if (angle & TURN / 4) a = TURN / 4 - a;
    i32 square = a * a >> 8;
    i32 value = 2630 - (294 * square >> 12);
    value = 6432 - (value * square >> 12);
    value = a * value >> 10;
    return angle & TURN / 2 ? -value : value;
}

i32 random_number(u32* seed, i32 below) {
    *seed = *seed * 1664525 + 1013904223;
    return (i32)((*seed >> 16) * (u32)below >> 16);
}

/* ---- Matrices ---- */

void matrix_multiply(Matrix* out, const Matrix* a, const Matrix* b) {
    Matrix result;
    for (int row = 0; row < 3; row++)
        for (int column = 0; column < 3; column++) {
            i32 sum = 0;
            for (int i = 0; i < 3; i++) sum += a->m[row][i] * b->m[i][column];
            result.m[row][column] = sum >> 12;
        }
    result.words[4] &= 0xFFFF;
    *out = result;
}

void matrix_rotate(Matrix* out, i32 pitch, i32 yaw, i32 roll) {
    i32 sp = sine(pitch), cp = cosine(pitch), sy = sine(yaw), cy = cosine(yaw), sr = sine(roll), cr = cosine(roll);
    Matrix x = {{{ONE, 0, 0}, {0, cp, -sp}, {0, sp, cp}}};
    Matrix y = {{{cy, 0, sy}, {0, ONE, 0}, {-sy, 0, cy}}};
    Matrix z = {{{cr, -sr, 0}, {sr, cr, 0}, {0, 0, ONE}}};
    matrix_multiply(out, &x, &y);
    matrix_multiply(out, &z, out);
}

/* ---- The camera ---- */

void geometry_start(void) {
    u32 status;
    enum { GTE_ON = 1 << 30 };
    __asm__ volatile("mfc0 %0, $12\n\tnop" : "=r"(status));
    __asm__ volatile("mtc0 %0, $12\n\tnop\n\tnop" : : "r"(status | GTE_ON));
    GTE_SET_CONTROL(24, SCREEN_WIDTH / 2 << 16);
    GTE_SET_CONTROL(25, HORIZON << 16);
    GTE_SET_CONTROL(27, 0);
    GTE_SET_CONTROL(28, 0);
}

void camera_look(const Camera* camera) {
    s_camera = *camera;
    if (!s_camera.zoom) s_camera.zoom = USUAL_ZOOM;
    GTE_SET_CONTROL(26, s_camera.zoom);
    matrix_rotate(&g_view, camera->pitch, -camera->yaw, -camera->roll);
    gte_set_rotation(&g_view);
}

void camera_place(i32 x, i32 y, i32 z) {
    Vertex place = {x - s_camera.x, y - s_camera.y, z - s_camera.z, 0};
    gte_set_rotation(&g_view);
    gte_set_vertex(&place);
    GTE_ROTATE();
    i32 tx = GTE_GET(25), ty = GTE_GET(26), tz = GTE_GET(27);
    gte_set_translation(tx, ty, tz);
}

int camera_sees(i32 x, i32 z, i32 reach) {
    i32 ahead = z - s_camera.z;
    i32 aside = x - s_camera.x - (ahead * sine(s_camera.yaw) >> 12);
    /* The picture reaches 160 pixels to each side at a distance of 250, which is just over 10/16. */
    i32 edge = (ahead * 11 >> 4) + reach;
    return aside < edge && aside > -edge;
}

ScreenPoint camera_project(i32 x, i32 y, i32 z) {
    enum { NEAREST = 100 };
    static const Vertex origin;
    camera_place(x, y, z);
    gte_set_vertex(&origin);
    GTE_PROJECT();
    u32 point = GTE_GET(14);
    i32 depth = GTE_GET(19);
    return (ScreenPoint){(i16)point, (i16)(point >> 16), depth < NEAREST ? 0 : depth};
}

int camera_horizon(void) { return HORIZON - s_camera.zoom * sine(s_camera.pitch) / cosine(s_camera.pitch); }

i32 camera_scale(i32 length, i32 depth) { return length * s_camera.zoom / depth; }
