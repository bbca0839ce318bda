// Copies within video memory, for both renderers on the graphics card, which read all of the source before they write anything.
// The console copies row by row, so a copy that is moved down onto its own source repeats.

// Returns where in `source` a copied pixel comes from. `pixel` is where it would come from if nothing repeated. Both are in
// surface pixels, `scale` of which make up one of the console's. `repeat` holds how far to the right and how many rows up the
// pixel lies whose copy has overwritten a source pixel, then the copy's width, and the column where its source begins. With
// `check`, pixels that have the mask bit weren't overwritten.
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
