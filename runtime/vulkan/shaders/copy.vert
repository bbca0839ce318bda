#version 450
#extension GL_GOOGLE_include_directive : require
#include "position.glsl"
void main() {
    int i = gl_VertexIndex;
    vec2 corner = vec2(i == 1 || i == 3 || i == 5, i == 2 || i >= 4);
    gl_Position = vec4(place(mix(vec2(push.box.xy), vec2(push.box.zw), corner)), 0, 1);
}
