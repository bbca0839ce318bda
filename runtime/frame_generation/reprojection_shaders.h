// The shaders of reprojection.cpp, in GLSL.
#pragma once

// clang-format off

// Draws a map of what the picture shows. The map has four texels for each of the console's pixels, with their inverse depth,
// kind and view.
inline constexpr char MAP_VERTEX[] = R"(#version 330
layout(location = 0) in vec4 a_place; // x, y in pixels, inverse depth, kind
layout(location = 1) in float a_view;
uniform vec4 u_area; // the picture's left, top, width and height
out float v_inverse;
flat out vec2 v_kind;
void main() {
    float depth = a_place.z > 0.0 ? clamp(1.0 / a_place.z / 262144.0, 0.0, 0.99999) : 0.0;
    gl_Position = vec4((a_place.xy - u_area.xy) / u_area.zw * 2.0 - 1.0, depth * 2.0 - 1.0, 1.0);
    v_inverse = a_place.z;
    v_kind = vec2(a_place.w, a_view);
}
)";
inline constexpr char MAP_FRAGMENT[] = R"(#version 330
in float v_inverse;
flat in vec2 v_kind;
out vec4 frag;
void main() { frag = vec4(v_inverse, v_kind, 1.0); }
)";

// Draws the picture as a mesh with a cell for each of the console's pixels. Cells that the camera's motion tears apart aren't
// drawn.
inline constexpr char WARP_VERTEX[] = R"(#version 330
uniform sampler2D u_map;
uniform ivec2 u_cells;
uniform vec4 u_view[4];     // center of the projection, distance of its plane
uniform vec4 u_motion[12];  // rows for each view
noperspective out vec2 v_from;
flat out int v_bad;

vec4 map_at(ivec2 g) { return texelFetch(u_map, clamp(g * 2, ivec2(0), textureSize(u_map, 0) - 1), 0); }

vec3 moved(ivec2 g, vec4 m) {
    int view = int(m.z + 0.5);
    vec4 lens = u_view[view];
    float z = 1.0 / m.x;
    vec4 p = vec4((vec2(g) - lens.xy) * z / lens.z, z, 1.0);
    vec3 q = vec3(dot(u_motion[view * 3], p), dot(u_motion[view * 3 + 1], p), dot(u_motion[view * 3 + 2], p));
    q.z = max(q.z, max(16.0, 0.25 * z));
    return vec3(lens.z * q.xy / q.z + lens.xy, q.z);
}

void main() {
    const ivec2 CORNERS[4] = ivec2[](ivec2(0, 0), ivec2(1, 0), ivec2(0, 1), ivec2(1, 1));
    const int ORDER[6] = int[](0, 1, 2, 1, 3, 2);
    int cell = gl_VertexID / 6, own = ORDER[gl_VertexID % 6];
    ivec2 base = ivec2(cell % u_cells.x, cell / u_cells.x);
    vec4 first = map_at(base);
    vec3 at[4];
    bool bad = false;
    for (int i = 0; i < 4; i++) {
        vec4 m = map_at(base + CORNERS[i]);
        bool bends = abs(m.y - 1.0) < 0.5 || abs(m.y - 4.0) < 0.5;
        bad = bad || !bends || m.x <= 0.0 || abs(m.z - first.z) > 0.5;
        at[i] = bad ? vec3(base + CORNERS[i], 1.0) : moved(base + CORNERS[i], m);
    }
    float longest = max(max(distance(at[0].xy, at[1].xy), distance(at[0].xy, at[2].xy)),
                        max(distance(at[1].xy, at[3].xy), distance(at[2].xy, at[3].xy)));
    v_bad = bad || longest > 1.5 ? 1 : 0;
    v_from = vec2(base + CORNERS[own]);
    vec3 to = v_bad != 0 ? vec3(v_from, 1.0) : at[own];
    gl_Position = vec4(to.xy / vec2(u_cells) * 2.0 - 1.0, clamp(to.z / 262144.0, 0.0, 0.99999) * 2.0 - 1.0, 1.0);
}
)";
inline constexpr char WARP_FRAGMENT[] = R"(#version 330
noperspective in vec2 v_from;
flat in int v_bad;
uniform sampler2D u_src;
uniform float u_scale;
uniform int u_debug; // 1: where it comes from
out vec4 frag;
void main() {
    if (v_bad != 0) discard;
    if (u_debug == 1) {
        frag = vec4(fract(v_from / 32.0), 0.5, 1.0);
        return;
    }
    frag = texelFetch(u_src, clamp(ivec2(v_from * u_scale), ivec2(0), textureSize(u_src, 0) - 1), 0);
}
)";

// Draws text and displays, which stay in place. Where a part of them has moved, the other frame shows the background.
inline constexpr char STILL_FRAGMENT[] = R"(#version 330
uniform sampler2D u_src, u_map, u_other;
uniform ivec2 u_origin;
uniform float u_scale;
uniform int u_has_other;
uniform int u_debug; // 2: the kinds in colors
out vec4 frag;
void main() {
    ivec2 p = ivec2(gl_FragCoord.xy) - u_origin;
    vec4 m = texelFetch(u_map, clamp(ivec2(vec2(p) / u_scale * 2.0), ivec2(0), textureSize(u_map, 0) - 1), 0);
    int kind = int(m.y + 0.5);
    if (u_debug == 2) {
        frag = vec4(ivec3(kind + 1) >> ivec3(0, 1, 2) & 1, 1.0);
        return;
    }
    if (kind != 0 && kind != 3) discard;
    frag = kind == 3 && u_has_other != 0 ? texelFetch(u_other, p, 0) : texelFetch(u_src, p, 0);
}
)";
