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
    return {0, (window_h - int(height) + 1) / 2, window_w, int(height)}; // an odd row goes below
}

WindowRect display_fit_part(WindowRect fit, ScreenPart part) {
    constexpr int SCREEN_LINES = 240;
    if (part.ticks * SCREEN_LINES < SCREEN_TICKS * WHOLE_LINES) {
        const int w = std::max(1, part.ticks * fit.w / SCREEN_TICKS);
        fit = {fit.x + (fit.w - w) / 2, fit.y, w, fit.h};
    }
    if (part.lines < 1 || part.lines >= WHOLE_LINES) return fit;
    const int h = std::max(1, part.lines * fit.h / SCREEN_LINES), room = fit.h - h;
    return {fit.x, fit.y + std::clamp((room + 1) / 2 - part.lower * fit.h / SCREEN_LINES, 0, room), fit.w, h};
}

bool narrow_aspect(int width, int widest, int* num, int* den) {
    const i64 n = *num, d = *den;
    // How much wider than 4:3 it is, in the guest's pixels, half on each side.
    const bool wider = n > 0 && d > 0 && 3 * n > 4 * d;
    const i64 needed = wider ? width + 2 * ((4 * d + width * (3 * n - 4 * d)) / (8 * d)) : width;
    if (widest >= needed) return false;
    if (width < widest - 1) {
        const int w = 4 * (widest - 1), h = 3 * width, common = std::gcd(w, h);
        *num = w / common;
        *den = h / common;
    } else {
        *num = 4;
        *den = 3;
    }
    return true;
}
