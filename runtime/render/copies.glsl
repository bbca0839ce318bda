// Copies within video memory, as both renderers on the graphics card make them: all of the source is read before anything is
// written. The console copies row by row, so that what it copies down onto itself repeats.

// Where in `source` a copy's pixel comes from that would be there at `pixel` if nothing repeated. Both are in pixels of which
// `scale` make up one of the console's. `repeat`: how far right of what was read a row has what was written earlier, how many
// rows earlier that was, how broad the copy is, and the column where its source begins. With `check`, pixels with a mask bit
// weren't written.
ivec2 copied_from(sampler2D source, ivec2 pixel, float scale, vec4 repeat, bool check) {
    vec2 at = floor((vec2(pixel) + 0.5) / scale) - vec2(repeat.w, 0.0);
    ivec2 corner = pixel - ivec2(at * scale);
    while (at.y >= repeat.y && mod(at.x + repeat.x, 1024.0) < repeat.z) {
        float times = 1.0;
        if (check) {
            if (texelFetch(source, ivec2(at * scale) + corner, 0).a >= 0.5) break;
        } else { // as often as it can be without wrapping round
            float room = repeat.x > 0.0 ? repeat.z - 1.0 - at.x : at.x;
            times = max(floor(min((at.y + 0.5) / repeat.y, (room + 0.5) / max(abs(repeat.x), 0.001))), 1.0);
        }
        at = vec2(mod(at.x + repeat.x * times, 1024.0), at.y - repeat.y * times);
    }
    return ivec2(at * scale) + corner;
}
