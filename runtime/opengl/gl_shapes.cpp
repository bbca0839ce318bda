// Adds the chip's shapes to the batches.
#include "runtime/opengl/gl_backend.h"
#include "runtime/opengl/gl_draw.h"
#include "runtime/opengl/gl_thread.h"

#include <cmath>

static void add_triangle(const GpuShape& shape, CardCorner corners[3]) {
    if (shape.textured)
        add_textured_triangle(shape, corners);
    else
        add_flat_triangle(shape, corners);
}

static void add(const GpuShape& shape) {
    use_rules(shape.rules);
    CardCorner corners[3];
    switch (shape.kind) {
    case GpuShape::TRIANGLE:
        for (int i = 0; i < 3; i++) corners[i].x = shape.place(i).x, corners[i].y = shape.place(i).y;
        return add_triangle(shape, corners);
    case GpuShape::RECTANGLE: return shape.textured ? add_textured_rectangle(shape) : add_flat_rectangle(shape);
    case GpuShape::LINE: return add_line(shape);
    }
}

void glb_draw(const GpuShape& shape) {
    draw_both([&] { add(shape); }, [&] { sw_draw(shape); });
}

void gl_draw_moved(const GpuShape& triangle, const float x[3], const float y[3]) {
    use_rules(triangle.rules);
    // A corner that was on a whole console pixel is rounded to a whole pixel of the surface. Otherwise borders and texels would
    // flicker from picture to picture. Each corner is checked by itself, because the other half of the quad may have no precise
    // corner at all.
    const float scale = float(g_gl.out_scale);
    CardCorner corners[3];
    for (int i = 0; i < 3; i++) {
        const GpuShape::Place before = triangle.place(i);
        const bool whole = before.x == std::floor(before.x) && before.y == std::floor(before.y);
        const auto place = [&](float at) { return whole ? std::floor(at * scale + 0.5f) / scale : at; };
        corners[i].x = place(x[i]), corners[i].y = place(y[i]);
    }
    add_triangle(triangle, corners);
}
