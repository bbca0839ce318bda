// Shaders for untextured triangles.
#include "runtime/opengl/gl_shaders.h"

#include "opengl_shaders/colors.h"

// clang-format off
static constexpr auto s_flat_vertex = joined(R"(#version 330
layout(location = 0) in vec2 a_pos;
layout(location = 1) in float a_sz;    // the geometry engine's depth; 0: none
layout(location = 2) in vec4 a_color;  // alpha: the mask bit
layout(location = 3) in uvec2 a_draw;  // flags, blending mode + 1 (0: opaque)

noperspective out vec3 v_color;
out vec3 v_deep_color;
out vec2 v_native; // times w, see GLSL_DITHER
flat out float v_mask;
flat out uint v_flags, v_semi;
flat out int v_solid; // precise geometry
)", GLSL_PLACEMENT, R"(
void main() {
    bool clears = (a_draw.x & 8u) != 0u, deep = (a_draw.x & 4u) != 0u && a_sz > 0.5;
    gl_Position = placed(a_pos, clears ? 1.0 : depth_of(a_sz), deep ? a_sz / 1024.0 : 1.0);
    v_color = v_deep_color = a_color.rgb;
    v_native = a_pos * gl_Position.w;
    v_mask = a_color.a;
    v_flags = deep ? a_draw.x : a_draw.x & ~4u;
    v_semi = a_draw.y;
    v_solid = a_sz > 0.5 ? 1 : 0;
}
)");
const char* const FLAT_VERTEX = s_flat_vertex.data();

static constexpr auto s_flat_fragment = joined(R"(#version 330
noperspective in vec3 v_color;
in vec3 v_deep_color;
in vec2 v_native;
flat in float v_mask;
flat in uint v_flags, v_semi;
flat in int v_solid;
)", GLSL_COLORS, GLSL_DITHER, GLSL_OUTPUT, R"(
uniform int u_bcls; // stencil only: 1 marks what glows, 2 unmarks

void main() {
    if (u_bcls != 0) {
        bool adds = v_semi == 2u || v_semi == 4u;
        if (u_bcls == 1 && v_solid == 0 && !adds) discard;
        frag = blend_factor = vec4(0.0);
        return;
    }
    vec3 shade = shade_of((v_flags & 4u) != 0u ? v_deep_color : v_color);
    vec3 color = u_dither != 0 && (v_flags & 2u) != 0u ? dithered(shade, v_native * gl_FragCoord.w) : shade / 255.0;
    put_out(color, v_semi, v_mask >= 0.5);
}
)");
const char* const FLAT_FRAGMENT = s_flat_fragment.data();
