// Draws textured triangles that are given in homogeneous coordinates. They are clipped here, and drawn in perspective.
#include "runtime/opengl/gl_draw.h"

// Clips a polygon at a plane, and returns the new number of corners. distance(corner) must be linear, and negative on the side
// that is cut off.
template <typename Distance> static int clip(const ProjectedVertex* in, int count, ProjectedVertex* out, Distance distance) {
    int kept = 0;
    for (int i = 0; i < count; i++) {
        const ProjectedVertex &from = in[(i + count - 1) % count], &to = in[i];
        const double a = distance(from), b = distance(to);
        if ((a >= 0) != (b >= 0)) {
            const double t = a / (a - b);
            const auto mix = [&](double p, double q) { return p + (q - p) * t; };
            out[kept++] = {mix(from.x, to.x), mix(from.y, to.y), mix(from.w, to.w), mix(from.u, to.u),
                           mix(from.v, to.v), mix(from.r, to.r), mix(from.g, to.g), mix(from.b, to.b)};
        }
        if (b >= 0) out[kept++] = to;
    }
    return kept;
}

// Draws a triangle that is entirely beyond the near plane.
static void draw_part(const ProjectedVertex fan[3], GpuShape shape, const ShownTexels& shown) {
    CardCorner corners[3];
    for (int i = 0; i < 3; i++) {
        const ProjectedVertex& p = fan[i];
        const auto channel = [](double c) { return u32(std::clamp(c, 0.0, 1.0) * 255 + 0.5); };
        shape.corner[i].color = channel(p.r) | channel(p.g) << 8 | channel(p.b) << 16;
        shape.corner[i].weight = float(1 / p.w);
        corners[i] = {float(p.x / p.w), float(p.y / p.w), float(p.u) + shown.shift_u, float(p.v) + shown.shift_v};
    }
    add_textured_triangle(shape, corners, shown.limits);
}

void draw_projected_triangle(const ProjectedVertex triangle[3], const GpuShape& shape) {
    if (!g_gl.raster_ok) return;
    use_rules(shape.rules);
    // Clips at the drawing area, or at the wide picture where that reaches further.
    const VramRect& area = shape.rules.area;
    const GlWide& w = g_targets->wide;
    const bool wide = w.current >= 0;
    const double left = (wide ? std::min(-wide_xoff(), area.x0) : area.x0) - 1;
    const double right = (wide ? std::max(w.width - wide_xoff(), area.x1 + 1) : area.x1 + 1) + 1;
    const double top = area.y0 - 1, bottom = area.y1 + 2;

    ProjectedVertex a[8], b[8]; // each plane adds at most one corner
    using V = const ProjectedVertex&;
    int n = clip(triangle, 3, a, [](V v) { return v.w - 1; });
    n = clip(a, n, b, [&](V v) { return v.x - left * v.w; });
    n = clip(b, n, a, [&](V v) { return right * v.w - v.x; });
    n = clip(a, n, b, [&](V v) { return v.y - top * v.w; });
    n = clip(b, n, a, [&](V v) { return bottom * v.w - v.y; });

    GpuShape whole = shape;
    whole.shaded = whole.exact = whole.perspective = true;
    for (int i = 0; i < 3; i++) {
        constexpr double FARTHEST = 1 << 20; // pixels; beyond that, texels hardly change from pixel to pixel
        const ProjectedVertex& p = triangle[i];
        const auto place = [&](double at) { return int(std::clamp(at / std::max(p.w, 1.0), -FARTHEST, FARTHEST)); };
        whole.corner[i].x = place(p.x), whole.corner[i].y = place(p.y);
        whole.corner[i].u = int(p.u), whole.corner[i].v = int(p.v);
    }
    const ShownTexels shown = texels_of(whole); // all texels between the corners
    whole.perspective = shape.perspective;
    for (int i = 1; i + 1 < n; i++) {
        const ProjectedVertex fan[] = {a[0], a[i], a[i + 1]};
        draw_part(fan, whole, shown);
    }
}

int gl_renderer_projective_supported() {
    return g_gl.raster_ok && (g_gl.pass_active || (g_targets->wide.width > 0 && !g_gl.cpu_authority()));
}
