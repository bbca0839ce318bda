// Computes the console's colors, for both renderers that use the graphics card. With `accurate` blending, a step of 5 bits is
// 8/255 wide, so that 8-bit surfaces hold it exactly. Otherwise it is 1/31 wide.

vec3 steps(vec3 k, bool accurate) { return accurate ? k * (8.0 / 255.0) : k / 31.0; }
vec3 color_of(uint word, bool accurate) { return steps(vec3(word & 31u, word >> 5 & 31u, word >> 10 & 31u), accurate); }

// Rounds an interpolated color to the nearest shade from 0 to 255, as the console does between corners.
vec3 shade_of(vec3 color) { return floor(color * 255.0 + 0.5002); }

// Multiplies a texel by the shade of its vertices, of which 128 is neutral.
vec3 modulated(vec3 texel, vec3 shade, bool accurate) { return min(texel * shade * (accurate ? 255.0 / 128.0 : 2.0), 255.0); }

// Truncates to whole shades, as the console does. Surfaces would round.
vec3 cut_off(vec3 shade) { return floor(shade + 0.01) / 255.0; }

// Reduces a shade to 5 bits, with the console's dithering for this pixel.
vec3 dithered(vec3 shade, ivec2 pixel, bool accurate) {
    int other = pixel.x ^ pixel.y;
    int more = (other & 1) * 4 + (pixel.y & 1) * 2 + (other >> 1 & 1); // the console's table of 4 x 4 values, plus 4
    const float HAIR = 0.016; // covers rounding errors; the sums of modulated texels are a 16th apart
    return steps(clamp(floor((shade + (float(more) - 4.0 + HAIR)) / 8.0), 0.0, 31.0), accurate);
}

// Returns the color that a pixel adds to the background and, in alpha, how much of the background stays. `semi` is the blending
// mode + 1, or 0 for opaque.
vec4 blended(vec3 color, uint semi, bool accurate) {
    if (semi == 0u) return vec4(color, 0.0);
    if (!accurate) return semi == 1u ? vec4(color * 0.5, 0.5) : vec4(semi == 4u ? color * 0.25 : color, 1.0);
    // The console truncates to 5 bits before it blends.
    vec3 k = floor(color * (255.0 / 8.0) + 0.01);
    // Slightly less than half, so that two remaining half steps never add up to a whole one.
    if (semi == 1u) return vec4(steps(k, true) * 0.5 - 0.12 / 255.0, 0.499);
    return vec4(steps(semi == 4u ? floor(k / 4.0) : k, true), 1.0);
}
