// Converts VRAM pixels to positions on the target. `shift` moves them into a wide surface, and `half_width` is half the number
// of the surface's columns.
layout(push_constant) uniform Push {
    vec2 bias;
    float shift, half_width;
    ivec4 box;           // for copies: the destination in VRAM pixels
    vec4 repeat;         // for copies: see copied_from()
    int source_x, source_y;
    int scale;           // the target's pixels per VRAM pixel, in each direction
    int pass;            // 1: only pixels or texels without the mask bit; 2: only those with it
    int set_mask, check_mask;
    int accurate;        // if 1, 5-bit steps are 8/255 wide, as the console blends; otherwise 1/31
    float widen, center; // backdrops on a wide surface move away from its middle
} push;

vec2 place(vec2 at) {
    float x = at.x;
    if (push.widen != 0.0) // rounds to whole pixels, or the texels at the edge of a tile would get lost
        x = push.center + floor((at.x - push.center) * (1.0 + push.widen) * float(push.scale) + 0.5) / float(push.scale);
    return vec2((x + push.bias.x + push.shift) / push.half_width, (at.y + push.bias.y) / 256.0) - 1.0;
}
