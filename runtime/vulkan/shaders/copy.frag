#version 450
#extension GL_GOOGLE_include_directive : require
#include "position.glsl"
layout(set = 0, binding = 0) uniform sampler2D source;
layout(location = 0) out vec4 result;
void main() {
    vec4 pixel = texelFetch(source, ivec2(gl_FragCoord.xy) + ivec2(push.source_x, push.source_y), 0);
    bool masked = pixel.a >= 0.5;
    if (push.pass == (masked ? 1 : 2)) discard;
    result = vec4(pixel.rgb, masked || push.set_mask != 0 ? 1 : 0);
}
