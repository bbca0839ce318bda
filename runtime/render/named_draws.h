// Draws the console's primitives from plain numbers, with one function for each kind. 15-bit colors are in VRAM's format;
// textures keep their own colors, except in the shaded triangle.
#pragma once

#include "runtime/render/backend.h"

inline GpuCorner texel_corner(int x, int y, int u, int v, u32 color = NEUTRAL_COLOR) {
    GpuCorner corner = {};
    corner.x = x, corner.y = y, corner.u = u, corner.v = v, corner.color = color;
    return corner;
}
inline GpuCorner plain_corner(int x, int y, u16 color = 0) { return texel_corner(x, y, 0, 0, color24(color)); }

inline void gr_draw_flat_triangle(int x0, int y0, int x1, int y1, int x2, int y2, u16 color, const GpuRules& rules = {}) {
    gr_draw({.kind = GpuShape::TRIANGLE,
             .rules = rules,
             .corner = {plain_corner(x0, y0, color), plain_corner(x1, y1), plain_corner(x2, y2)}});
}
inline void gr_draw_gouraud_triangle(int x0, int y0, u16 c0, int x1, int y1, u16 c1, int x2, int y2, u16 c2,
                                     const GpuRules& rules = {}) {
    gr_draw({.kind = GpuShape::TRIANGLE,
             .shaded = true,
             .rules = rules,
             .corner = {plain_corner(x0, y0, c0), plain_corner(x1, y1, c1), plain_corner(x2, y2, c2)}});
}
inline void gr_draw_textured_triangle(int x0, int y0, int u0, int v0, int x1, int y1, int u1, int v1, int x2, int y2, int u2,
                                      int v2, u16 clut_x, u16 clut_y, u16 texpage, const GpuRules& rules = {}) {
    gr_draw({.kind = GpuShape::TRIANGLE,
             .textured = true,
             .texture = {texpage, clut_x, clut_y},
             .rules = rules,
             .corner = {texel_corner(x0, y0, u0, v0), texel_corner(x1, y1, u1, v1), texel_corner(x2, y2, u2, v2)}});
}
inline void gr_draw_shaded_textured_triangle(int x0, int y0, int u0, int v0, u32 c0, int x1, int y1, int u1, int v1, u32 c1,
                                             int x2, int y2, int u2, int v2, u32 c2, u16 clut_x, u16 clut_y, u16 texpage,
                                             int raw, const GpuRules& rules = {}) {
    gr_draw({.kind = GpuShape::TRIANGLE,
             .shaded = true,
             .textured = true,
             .raw = raw != 0,
             .texture = {texpage, clut_x, clut_y},
             .rules = rules,
             .corner = {texel_corner(x0, y0, u0, v0, c0), texel_corner(x1, y1, u1, v1, c1), texel_corner(x2, y2, u2, v2, c2)}});
}
inline void gr_draw_flat_rect(int x, int y, int w, int h, u16 color, const GpuRules& rules = {}) {
    gr_draw({.kind = GpuShape::RECTANGLE, .rules = rules, .corner = {plain_corner(x, y, color), plain_corner(x + w, y + h)}});
}
inline void gr_draw_textured_rect_scaled(int x, int y, int w, int h, int u0, int v0, int u1, int v1, u16 clut_x, u16 clut_y,
                                         u16 texpage, const GpuRules& rules = {}) {
    gr_draw({.kind = GpuShape::RECTANGLE,
             .textured = true,
             .texture = {texpage, clut_x, clut_y},
             .rules = rules,
             .corner = {texel_corner(x, y, u0, v0), texel_corner(x + w, y + h, u1, v1)}});
}
inline void gr_draw_textured_rect(int x, int y, int w, int h, int u0, int v0, u16 clut_x, u16 clut_y, u16 texpage,
                                  const GpuRules& rules = {}) {
    gr_draw_textured_rect_scaled(x, y, w, h, u0, v0, u0 + w, v0 + h, clut_x, clut_y, texpage, rules);
}
inline void gr_draw_line(int x0, int y0, int x1, int y1, u16 color, const GpuRules& rules = {}) {
    gr_draw({.kind = GpuShape::LINE, .rules = rules, .corner = {plain_corner(x0, y0, color), plain_corner(x1, y1)}});
}
inline void gr_draw_shaded_line(int x0, int y0, u16 c0, int x1, int y1, u16 c1, const GpuRules& rules = {}) {
    gr_draw({.kind = GpuShape::LINE,
             .shaded = true,
             .rules = rules,
             .corner = {plain_corner(x0, y0, c0), plain_corner(x1, y1, c1)}});
}
