#version 450
#extension GL_GOOGLE_include_directive : require
#include "position.glsl"
layout(location = 0) in vec2 at;
layout(location = 1) in vec2 texel;
layout(location = 2) in vec4 color;
layout(location = 3) in uvec4 source; // positions of the texture page and the palette in VRAM
layout(location = 4) in ivec4 limits;
layout(location = 5) in uvec4 kind;   // explained in textured.frag
layout(location = 6) in uint window;  // texture window, in the format of the console's command
layout(location = 7) in float weight; // 0 if there is no perspective
layout(location = 0) noperspective out vec2 flat_texel;
layout(location = 1) out vec2 deep_texel;
layout(location = 2) noperspective out vec4 out_color;
layout(location = 3) flat out ivec4 out_source;
layout(location = 4) flat out uvec4 out_kind;
layout(location = 5) flat out ivec4 out_limits;
// `out_color` multiplied by w. Some drivers lose `out_color` where triangles in perspective are clipped.
layout(location = 6) out vec4 deep_color;
layout(location = 7) flat out uint out_window;
layout(location = 8) flat out uint in_perspective;
void main() {
    float w = weight > 0 ? 1 / weight : 1;
    gl_Position = vec4(place(at) * w, 0, w);
    flat_texel = deep_texel = texel;
    out_color = color;
    deep_color = color * w;
    out_source = ivec4(source);
    out_kind = kind;
    out_limits = limits;
    out_window = window;
    in_perspective = uint(weight > 0);
}
