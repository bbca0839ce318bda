// VRAM pixels to the target's: `shift` moves into a wide surface, `half_width` is half its columns.
layout(push_constant) uniform Push {
    float bias, shift, half_width;
    int pass;          // 1: only texels without the mask bit; 2: only those with it
    ivec4 box;         // blits: where to, in VRAM pixels
    ivec4 window;      // texture window, or for blits: divisor, source offset
    int set_mask, filtered;
    float widen, center; // backdrops on a wide surface move away from its middle
} push;

vec2 place(vec2 at) {
    float x = at.x + (at.x - push.center) * push.widen;
    return vec2((x + push.bias + push.shift) / push.half_width, (at.y + push.bias) / 256.0) - 1.0;
}
