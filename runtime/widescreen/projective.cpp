// Draws textured polygons that reach behind the camera, or beyond the range of the chip's coordinates. If the renderer supports
// it, they are drawn from their coordinates before the perspective division.
#include "runtime/gpu/precise.h"
#include "runtime/include/plugin_api.h"
#include "runtime/precision/precision.h"
#include "runtime/render/backend.h"
#include "runtime/widescreen/primitives.h"
#include "runtime/widescreen/surface.h"
#include "runtime/widescreen/tags.h"

#include <algorithm>

namespace {

struct Corner {
    ProjectedVertex vertex;
    bool is_beyond; // the corner is too near, or was clamped to the limits of the chip's coordinates
};

bool read_corner(int number, Corner* out) {
    const GpuState& g = g_gpu;
    const bool shaded = g.gp0_cmd_buf[0] >> 28 & 1;
    const int stride = shaded ? 3 : 2, at = 1 + number * stride;
    const u32 word = g.gp0_cmd_buf[at], texel = g.gp0_cmd_buf[at + 1];
    const u32 color = shaded && number ? g.gp0_cmd_buf[at - 1] : g.gp0_cmd_buf[0];
    float p[4];
    if (!pgxp_load_projection(g.gp0_cmd_source_addr + u32(at) * 4, word, p)) return false;
    const double w = p[2];
    out->vertex = {g.draw_offset_x * w + p[0], g.draw_offset_y * w + p[1], w,
                   double(texel & 0xFF),       double(texel >> 8 & 0xFF),  (color & 0xFF) / 255.,
                   (color >> 8 & 0xFF) / 255., (color >> 16 & 0xFF) / 255.};
    const i32 x = i32(word << 21) >> 21, y = i32(word << 5) >> 21;
    const auto is_limit = [](i32 v) { return v == -1024 || v == 1023; };
    out->is_beyond = p[2] < p[3] || is_limit(x) || is_limit(y);
    return true;
}

// Reads the corners of a polygon. Returns false if any of them isn't known. `in_scope` is true in a mod's own projection. Every
// polygon should be drawn this way there, so those that can't be are counted.
bool read_corners(Corner corners[4], int count, bool in_scope) {
    static const char* const MISSES[] = {"vr.projective.miss0", "vr.projective.miss1", "vr.projective.miss2"};
    int found = 0;
    for (int i = 0; i < count; i++) found += read_corner(i, &corners[found]);
    if (found < count && in_scope) psx_mod_counter_add(MISSES[std::min(found, 2)], 1);
    return found == count;
}

} // namespace

bool native_wide_projective_draw() {
    const bool in_scope = gpu_render_projective_enabled();
    if (!in_scope && !(g_ws.projection_correction && ws_nw_offset() >= 1)) return false;
    const GpuBackendExtras* const extras = gr_extras();
    if (!ws_has_source() || !extras || !extras->draws_projected()) return false;
    if (in_scope) psx_mod_counter_add("vr.projective.packet", 1);
    const GpuState& g = g_gpu;
    const int count = g.gp0_cmd_buf[0] >> 27 & 1 ? 4 : 3;
    Corner c[4];
    if (!read_corners(c, count, in_scope)) return false;
    if (!in_scope && std::none_of(c, c + count, [](const Corner& corner) { return corner.is_beyond; })) return false;
    if (in_scope) psx_mod_counter_add("vr.projective.draw", 1);

    GpuShape shape = gpu_shape(GpuShape::TRIANGLE, g.gp0_cmd_buf);
    shape.perspective = in_scope || gpu_texture_correction_enabled();
    const auto draw = [&](int i, int j, int k) {
        const ProjectedVertex triangle[] = {c[i].vertex, c[j].vertex, c[k].vertex};
        extras->draw_projected_triangle(triangle, shape);
    };
    draw(0, 1, 2);
    if (count == 4) draw(2, 1, 3);
    return true;
}
