#version 450
#extension GL_GOOGLE_include_directive : require
#include "position.glsl"
#include "../../render/copies.glsl"
layout(set = 0, binding = 0) uniform sampler2D source;
layout(location = 0) out vec4 result;
layout(constant_id = 0) const bool REPEATS = true;
void main() {
    ivec2 at = ivec2(gl_FragCoord.xy) + ivec2(push.source_x, push.source_y);
    if (REPEATS) at = copied_from(source, at, float(push.scale), push.repeat, push.check_mask != 0);
    vec4 pixel = texelFetch(source, at, 0);
    bool masked = pixel.a >= 0.5;
    if (push.pass == (masked ? 1 : 2)) discard;
    result = vec4(pixel.rgb, masked || push.set_mask != 0 ? 1 : 0);
}
