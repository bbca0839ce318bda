// The colors and sizes that the launcher and the in-game menu share. Each family of consoles has a look of its own.
#pragma once

#include "common/types.h"

struct ThemeColor {
    float r, g, b, a;
};

struct LauncherTheme {
    ThemeColor window, page, panel, hovered, button, button_hovered, border;
    ThemeColor highlight;
    ThemeColor pressed;
    ThemeColor on_accent; // color of text on the accent color
    ThemeColor accent, text, faint;
    ThemeColor good, warning, note;
    ThemeColor scanline;

    // Sizes in pixels, for displays with 96 pixels per inch.
    float gap_small, gap, padding, window_padding;
    float rounding, window_rounding;
    float row_height;
    float font, title_font, small_font;
    float focus_ring;
    i32 scanlines; // set if the launcher draws scanlines
};

// Returns the theme for a console. Names are recognized by their first letters, so that "psx" matches PS. Null and unknown
// names get the default.
LauncherTheme launcher_theme_by_name(const char* profile);
