// The colors and sizes that the launcher and the in-game menu share: one look for each family of consoles.
#pragma once

#include "common/types.h"

struct ThemeColor {
    float r, g, b, a;
};

struct LauncherTheme {
    ThemeColor window, page, panel, hovered, button, button_hovered, border;
    ThemeColor highlight;
    ThemeColor pressed;
    ThemeColor on_accent; // text on the accent color
    ThemeColor accent, text, faint;
    ThemeColor good, warning, note;
    ThemeColor scanline;

    // Pixels at 96 to the inch.
    float gap_small, gap, padding, window_padding;
    float rounding, window_rounding;
    float row_height;
    float font, title_font, small_font;
    float focus_ring;
    i32 scanlines; // the launcher draws them
};

// Profiles are recognized by their first letters ("psx": PS). Null and unknown ones get the default.
LauncherTheme launcher_theme_by_name(const char* profile);
