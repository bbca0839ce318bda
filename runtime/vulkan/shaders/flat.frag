#version 450
#extension GL_GOOGLE_include_directive : require
#include "position.glsl"
#include "output.glsl"
layout(location = 0) noperspective in vec4 color;
layout(location = 1) flat in uvec2 kind; // blending mode + 1 (0 for opaque shapes), and whether to dither
void main() { put_out(shade_of(color.rgb), kind.x, kind.y != 0u, push.set_mask != 0); }
