// Converts VRAM pixels to positions on the target. `shift` moves them into a wide surface, and `half_width` is half the number
// of the surface's columns.
layout(push_constant) uniform Push {
    vec2 bias;
    float shift, half_width;
    ivec4 box;           // for copies: the destination in VRAM pixels
    vec4 repeat;         // for copies: see copied_from()
    int source_x, source_y;
    int scale;           // the target's pixels per VRAM pixel, in each direction
    // 1 draws only pixels or texels without the mask bit, 2 draws only those with it, and 0 draws all.
    int pass;
    int set_mask, check_mask;
    // If this is 1, 5-bit colors are 8/255 apart, so that they blend as on the console. Otherwise they are 1/31 apart.
    int accurate;
    float widen, center; // how much backdrops are stretched, and around which column of VRAM
} push;

vec2 place(vec2 at) {
    float x = at.x;
    if (push.widen != 0.0) // rounds to whole pixels, or the texels at the edge of a tile would get lost
        x = push.center + floor((at.x - push.center) * (1.0 + push.widen) * float(push.scale) + 0.5) / float(push.scale);
    return vec2((x + push.bias.x + push.shift) / push.half_width, (at.y + push.bias.y) / 256.0) - 1.0;
}
