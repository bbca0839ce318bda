// Blends a single pixel (u32) or a vector of pixels. Like soft_span_stages.h, this file is included once for each kind of
// processor.

// All channels of a pixel are added or subtracted at once. A channel that overflows carries or borrows into the lowest bit of
// the next one. Subtracting the value that this bit would have otherwise isolates the carry.
constexpr int LOWEST_BITS = 0x0421, CARRIES = 0x8420;

template <typename T> inline T add_channels(T back, T front) {
    const T sum = back + front;
    const T carries = (sum - ((back ^ front) & LOWEST_BITS)) & CARRIES;
    return (sum - carries) | (carries - (carries >> 5));
}

template <typename T> inline T subtract_channels(T back, T front) {
    const T difference = back - front + CARRIES;
    const T fits = (difference - ((back ^ front) & CARRIES)) & CARRIES;
    return (difference - fits) & (fits - (fits >> 5));
}

// Returns what the console adds to each 8-bit channel of the pixel at x, y before it truncates the channel to 5 bits.
constexpr int dithering(int x, int y) { return ((x ^ y) & 1) * 4 + ((x ^ y) >> 1 & 1) + (y & 1) * 2 - 4; }

// Blends `front` with `back` in one of the console's four modes. Both colors must be without their mask bits.
template <typename T> inline T blend_colors(int mode, T back, T front) {
    switch (mode) {
    case 0: return (back & front) + (((back ^ front) & 0x7BDE) >> 1);
    case 1: return add_channels(back, front);
    case 2: return subtract_channels(back, front);
    default: return add_channels(back, (front >> 2) & 0x1CE7);
    }
}
