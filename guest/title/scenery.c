#include "guest/title/draw.h"
#include "guest/title/geometry.h"
#include "guest/title/valley_local.h"
#include "pictures.h"

typedef struct Face {
    u8 a, b, c;
    u8 color; /* material * 4 + tone */
} Face;

typedef struct Model {
    const Vertex* corners;
    const Face* faces;
    u16 threes, face_count; /* `threes` is the number of groups of three corners */
} Model;

#include "models.h"

enum { SIZES = 4, FIRE = GROUNDS, FIRE_LIGHT = 0x70C8FF };
enum { MIRROR_DEPTH = 7000, MIRROR_REACH = 800 };
enum { ACROSS = 2200, BESIDE = 480 }; /* how far objects reach to each side */

static Matrix s_upright[SIZES], s_mirrored[SIZES];

void scenery_begin(void) {
    static const i16 sizes[SIZES] = {3400, ONE, 4700, 5500};
    for (int size = 0; size < SIZES; size++)
        for (int row = 0; row < 3; row++)
            for (int column = 0; column < 3; column++) {
                i32 part = g_view.m[row][column] * sizes[size] >> 12;
                s_upright[size].m[row][column] = part;
                s_mirrored[size].m[row][column] = column == 1 ? -part : part;
            }
}

static void project_corners(const Model* model) {
    u32* points = SCRATCH->points;
    const Vertex* corner = model->corners;
    for (int i = 0; i < model->threes; i++, corner += 3, points += 3)
        __asm__ volatile("lwc2 $0, 0(%0)\n\tlwc2 $1, 4(%0)\n\t"
                         "lwc2 $2, 8(%0)\n\tlwc2 $3, 12(%0)\n\t"
                         "lwc2 $4, 16(%0)\n\tlwc2 $5, 20(%0)\n\t"
                         "nop\n\tnop\n\tcop2 0x0280030\n\t"
                         "swc2 $12, 0(%1)\n\tswc2 $13, 4(%1)\n\tswc2 $14, 8(%1)"
                         :
                         : "r"(corner), "r"(points)
                         : "memory");
}

static u32 face_color(const Face* face, const u32* ground) {
    return face->color < GROUNDS ? ground[face->color] : (u32)FIRE_LIGHT;
}

static void draw_faces(const Model* model, int layer, const u32* ground) {
    const Picture* paper = &g_pictures[PICTURE_PAPER];
    const u32* points = SCRATCH->points;
    u32 corner = (u32)paper->v << 8 | paper->u;
    const Face* face = model->faces;
    for (int i = 0; i < model->face_count; i++, face++) {
        u32* p = put(layer, 7);
        p[0] = CODE_TRIANGLE | CODE_TEXTURED | face_color(face, ground);
        p[1] = points[face->a];
        p[2] = (u32)paper->clut << 16 | corner;
        p[3] = points[face->b];
        p[4] = (u32)paper->page << 16 | (corner + 63);
        p[5] = points[face->c];
        p[6] = corner + (63 << 8);
    }
}

static void draw_mirrored(const Model* model, const u32* ground) {
    const u32* points = SCRATCH->points;
    const Face* face = model->faces;
    for (int i = 0; i < model->face_count; i++, face++) {
        u32* p = put(LAYER_MIRROR, 4);
        p[0] = CODE_TRIANGLE | CODE_SEE_THROUGH | face_color(face, ground);
        p[1] = points[face->a];
        p[2] = points[face->b];
        p[3] = points[face->c];
    }
}

void scenery_draw(int number, const Slice* slice) {
    const Row* row = course_row(number);
    for (const Thing* thing = course_things(number); thing->row == number; thing++) {
        const Model* model = &MODELS[thing->kind];
        i32 x = row->middle + thing->x, z = number * ROW + thing->way;
        if (!camera_sees(x, z, thing->kind == GATE || thing->kind == LOG ? ACROSS : BESIDE)) continue;
        camera_place(x, row->level + thing->y, z);
        gte_set_rotation(&s_upright[thing->look & 3]);
        project_corners(model);
        i32 depth = GTE_GET(19);
        if (depth < 200) continue;
        draw_faces(model, layer_of_depth(depth), slice->ground);
        i32 from_bank = (thing->x < 0 ? -thing->x : thing->x) - row->width;
        if (depth > MIRROR_DEPTH || from_bank > MIRROR_REACH) continue;
        camera_place(x, row->level - thing->y, z);
        gte_set_rotation(&s_mirrored[thing->look & 3]);
        project_corners(model);
        draw_mirrored(model, slice->ground);
    }
}

void scenery_end(void) { draw_mode(LAYER_MIRROR, BLEND_HALF); }
