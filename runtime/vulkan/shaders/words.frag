#version 450
#extension GL_GOOGLE_include_directive : require
#include "position.glsl"
#include "../../render/colors.glsl"
layout(set = 0, binding = 0) uniform usampler2D vram; // raw words
layout(location = 0) out vec4 result;
void main() {
    uint word = texelFetch(vram, ivec2(gl_FragCoord.xy / push.scale), 0).r;
    bool masked = word >> 15 != 0u;
    if (push.pass == (masked ? 1 : 2)) discard;
    result = vec4(color_of(word, push.accurate != 0), masked ? 1 : 0);
}
