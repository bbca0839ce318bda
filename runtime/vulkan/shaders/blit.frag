#version 450
#extension GL_GOOGLE_include_directive : require
#include "position.glsl"
layout(set = 0, binding = 0) uniform sampler2D source;
layout(location = 0) out vec4 result;
void main() {
    vec4 pixel = texelFetch(source, ivec2(gl_FragCoord.xy) / push.window.x + push.window.yz, 0);
    bool masked = pixel.a >= 0.5;
    if ((push.pass == 1 && masked) || (push.pass == 2 && !masked)) discard;
    result = vec4(pixel.rgb, masked || push.set_mask != 0 ? 1 : 0);
}
