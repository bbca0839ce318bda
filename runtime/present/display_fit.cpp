#include "runtime/present/display_fit.h"

#include "common/types.h"

#include <algorithm>
#include <numeric>

WindowRect display_fit(int window_w, int window_h, int aspect_num, int aspect_den) {
    const i64 height = i64{aspect_den} * window_w / aspect_num;
    if (height > window_h) {
        const int w = int(i64{aspect_num} * window_h / aspect_den);
        return {(window_w - w) / 2, 0, w, window_h};
    }
    return {0, (window_h - int(height) + 1) / 2, window_w, int(height)}; // an odd row goes to the lower bar
}

WindowRect display_fit_part(WindowRect screen, ScreenPart part) {
    const ScreenArea a = gpu_place_on_screen(part, screen.w, screen.h);
    return {screen.x + a.x, screen.y + screen.h - a.y - a.h, a.w, a.h};
}

bool narrow_aspect(int width, int widest, int* num, int* den) {
    const i64 n = *num, d = *den;
    // The width that the picture needs, in the guest's pixels. Half of what is wider than 4:3 is on each side.
    const bool wider = n > 0 && d > 0 && 3 * n > 4 * d;
    const i64 needed = wider ? width + 2 * ((4 * d + width * (3 * n - 4 * d)) / (8 * d)) : width;
    if (widest >= needed) return false;
    // The result is never narrower than 4:3.
    const int w = 4 * std::max(widest - 1, width), h = 3 * width, common = std::gcd(w, h);
    *num = w / common;
    *den = h / common;
    return true;
}
