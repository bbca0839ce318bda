// Shaders that copy between surfaces, texel by texel.
#include "runtime/opengl/gl_local.h"
#include "runtime/opengl/gl_shaders.h"

#include "opengl_shaders/copies.h"

// clang-format off
const char GLSL_WHOLE_VIEWPORT[] = R"(#version 330
void main() {
    vec2 p = vec2((gl_VertexID << 1) & 2, gl_VertexID & 2);
    gl_Position = vec4(p * 2.0 - 1.0, 0.0, 1.0);
}
)";

const char BLIT_VERTEX[] = R"(#version 330
layout(location = 0) in vec2 a_pos;
layout(location = 1) in vec2 a_from;
layout(location = 2) in vec4 a_repeat;
uniform vec2 u_shift;
uniform float u_xoff, u_xhalf;
flat out vec2 v_from;
flat out vec4 v_repeat;
void main() {
    v_from = a_from;
    v_repeat = a_repeat;
    gl_Position = vec4((a_pos.x + u_shift.x + u_xoff) / u_xhalf - 1.0, (a_pos.y + u_shift.y) / 256.0 - 1.0, 0.0, 1.0);
}
)";

static constexpr char BLIT_MAIN[] = R"(
uniform sampler2D u_src;
uniform int u_src_div;  // surface pixels per source pixel
uniform int u_stp_pass; // 1 only pixels without the mask bit, 2 only those with it
uniform int u_maskset;  // the mask bit is set in any case
uniform int u_check;    // pixels with the mask bit aren't overwritten
uniform float u_scale;
flat in vec2 v_from;    // added, in source pixels
flat in vec4 v_repeat;
out vec4 frag;
void main() {
    ivec2 at = ivec2(gl_FragCoord.xy) / u_src_div + ivec2(v_from);
    if (REPEATS) at = copied_from(u_src, at, u_scale, v_repeat, u_check != 0);
    vec4 texel = texelFetch(u_src, at, 0);
    bool masked = texel.a >= 0.5;
    if (u_stp_pass == (masked ? 1 : 2)) discard;
    frag = vec4(texel.rgb, masked || u_maskset != 0 ? 1.0 : 0.0);
}
)";
static constexpr auto s_blit_fragment = joined("#version 330\nconst bool REPEATS = false;\n", GLSL_COPIES, BLIT_MAIN);
static constexpr auto s_repeat_fragment = joined("#version 330\nconst bool REPEATS = true;\n", GLSL_COPIES, BLIT_MAIN);
const char* const BLIT_FRAGMENT = s_blit_fragment.data();
const char* const REPEAT_FRAGMENT = s_repeat_fragment.data();

const char PACK_FRAGMENT[] = R"(#version 330
uniform sampler2D u_hr;
uniform int u_scale;
out uint frag;
void main() {
    vec4 texel = texelFetch(u_hr, ivec2(gl_FragCoord.xy) * u_scale, 0);
    uvec3 k = uvec3(texel.rgb * 255.0 + 0.5) >> 3u;
    frag = k.r | k.g << 5u | k.b << 10u | (texel.a >= 0.5 ? 0x8000u : 0u);
}
)";

const char STENCIL_FRAGMENT[] = R"(#version 330
uniform sampler2D u_src;
uniform ivec2 u_off;
out vec4 frag;
void main() {
    if (texelFetch(u_src, ivec2(gl_FragCoord.xy) - u_off, 0).a < 0.5) discard;
    frag = vec4(0.0);
}
)";

const char FEEDBACK_VERTEX[] = R"(#version 330
uniform vec4 u_rect; // x0, y0, x1, y1
uniform vec2 u_size; // of the surface; all in native pixels
void main() {
    vec2 p = vec2((gl_VertexID & 1) != 0 ? u_rect.z : u_rect.x, (gl_VertexID & 2) != 0 ? u_rect.w : u_rect.y);
    gl_Position = vec4(p / u_size * 2.0 - 1.0, 0.0, 1.0);
}
)";

const char FEEDBACK_FRAGMENT[] = R"(#version 330
uniform sampler2D u_src;
uniform float u_dst_scale;
uniform vec2 u_src_delta;
uniform vec3 u_mod; // 128 is neutral
uniform int u_raw, u_accurate;
out vec4 frag;
void main() {
    vec2 native = gl_FragCoord.xy / u_dst_scale + u_src_delta;
    vec4 texel = texelFetch(u_src, ivec2(native * (float(textureSize(u_src, 0).y) / 512.0)), 0);
    if (texel.a < 0.5 && texel.rgb == vec3(0.0)) discard;
    vec3 k = floor(floor(texel.rgb * 255.0 + 0.5) / 8.0); // truncated: rounding would brighten pictures of pictures
    vec3 color = u_accurate != 0 ? k * (8.0 / 255.0) : k / 31.0;
    if (u_raw == 0) color = clamp(color * u_mod / 255.0 * 2.0, 0.0, 1.0);
    frag = vec4(color, 1.0);
}
)";

const char RESCALE_FRAGMENT[] = R"(#version 330
uniform sampler2D u_src;
uniform int u_old, u_new;
uniform ivec2 u_off, u_src_off;
out vec4 frag;
void main() {
    ivec2 d = ivec2(gl_FragCoord.xy) - u_off, native = d / u_new, within = d - native * u_new;
    frag = texelFetch(u_src, u_src_off + native * u_old + within * u_old / u_new, 0);
}
)";
