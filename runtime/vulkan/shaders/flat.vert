#version 450
#extension GL_GOOGLE_include_directive : require
#include "position.glsl"
layout(location = 0) in vec2 at;
layout(location = 1) in vec4 color;
layout(location = 2) in uvec2 kind; // blending mode + 1 (0 for opaque shapes), and whether to dither
layout(location = 0) noperspective out vec4 out_color;
layout(location = 1) flat out uvec2 out_kind;
void main() {
    gl_Position = vec4(place(at), 0, 1);
    out_color = color;
    out_kind = kind;
}
