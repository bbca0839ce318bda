// Copies within video memory, for both renderers on the graphics card. These renderers read all of the source before they write
// anything, but the console copies row by row. So on the console, a copy that is moved down onto its own source repeats.

// Returns where in `source` a copied pixel comes from. `pixel` is where it would come from if nothing repeated. Both are in
// surface pixels, and `scale` of these make up a console pixel. If the copy has already overwritten a source pixel, the pixel
// that it now shows lies repeat.x columns to the right and repeat.y rows up. repeat.z is the width of the copy, and repeat.w is
// the column where its source begins. With `check`, pixels that have the mask bit weren't overwritten.
ivec2 copied_from(sampler2D source, ivec2 pixel, float scale, vec4 repeat, bool check) {
    vec2 at = floor((vec2(pixel) + 0.5) / scale) - vec2(repeat.w, 0.0);
    ivec2 corner = pixel - ivec2(at * scale);
    while (at.y >= repeat.y && mod(at.x + repeat.x, 1024.0) < repeat.z) {
        float times = 1.0;
        if (check) {
            if (texelFetch(source, ivec2(at * scale) + corner, 0).a >= 0.5) break;
        } else { // follows as many repetitions at once as fit without wrapping around
            float room = repeat.x > 0.0 ? repeat.z - 1.0 - at.x : at.x;
            times = max(floor(min((at.y + 0.5) / repeat.y, (room + 0.5) / max(abs(repeat.x), 0.001))), 1.0);
        }
        at = vec2(mod(at.x + repeat.x * times, 1024.0), at.y - repeat.y * times);
    }
    return ivec2(at * scale) + corner;
}
