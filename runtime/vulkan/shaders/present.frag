#version 450
layout(set = 0, binding = 0) uniform sampler2D picture;
layout(push_constant) uniform Push {
    vec4 part;  // the part of the picture to show: left, top, right, bottom
    float gain; // scales colors to full brightness
} push;
layout(constant_id = 0) const bool OVERLAY = true; // true to use the picture's alpha
layout(location = 0) in vec2 uv;
layout(location = 0) out vec4 result;
void main() {
    vec2 inside = 0.5 / vec2(textureSize(picture, 0)); // smoothing must not sample beyond the part
    // What is displayed beyond VRAM's edge comes from its other side.
    vec2 at = fract(clamp(mix(push.part.xy, push.part.zw, uv), push.part.xy + inside, push.part.zw - inside));
    vec4 pixel = textureLod(picture, at, 0);
    result = vec4(pixel.rgb * push.gain, OVERLAY ? pixel.a : 1);
}
