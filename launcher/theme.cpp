#include "launcher/theme.h"
#include "common/text.h"

#include <cstring>

namespace {

// The differences between the themes.
struct Profile {
    const char* letters;
    u32 window, page, panel, hovered, button, button_hovered, border, pressed, on_accent, accent, text, faint;
    i32 scanlines;
};

constexpr u32 WHITE = 0xFFFFFF, DARK = 0x0A0C14;

// The first row whose letters match is used. GB comes after the longer names that begin with it, and the last row matches
// everything.
constexpr Profile PROFILES[] = {
    {"PS", 0x0A0C14, 0x10141F, 0x121725, 0x1C2740, 0x161D2E, 0x202C45, 0x283147, 0x1A5AD6, WHITE, 0x2D7CFF, 0xE8EBF5, 0x7D89A2,
     0},
    {"GBA", 0x0E0D1A, 0x131123, 0x17152A, 0x24213E, 0x1E1B33, 0x292545, 0x342F52, 0x524CB8, WHITE, 0x766CF0, 0xEBEAF4, 0x8582A4,
     0},
    {"GBC", 0x100B11, 0x160F18, 0x1A121D, 0x281B2E, 0x211727, 0x2D1F34, 0x3B2943, 0x6E3FBC, WHITE, 0x9A5CFF, 0xEEEAF0, 0x97899E,
     0},
    {"GB", 0x0C1009, 0x11160C, 0x141A0F, 0x1F2715, 0x1A2112, 0x232C18, 0x2D381F, 0x6E3FBC, WHITE, 0x9A5CFF, 0xE9ECDF, 0x8A9279,
     0},
    {"GE", 0x0A0E16, 0x0E131F, 0x111725, 0x1B273C, 0x172132, 0x1F2C43, 0x25344B, 0x0F73A6, DARK, 0x16A1E6, 0xE9ECF5, 0x7E8AA3,
     1},
    {"NDS", 0x0B0D10, 0x101116, 0x13151A, 0x1D252B, 0x181F24, 0x212A30, 0x343B44, 0x386AB2, WHITE, 0x5392EC, 0xEBEFF4, 0x8E97A2,
     0},
    {"N64", 0x0E1011, 0x141618, 0x181A1D, 0x27292E, 0x212227, 0x2C2E34, 0x34363B, 0x244F9E, WHITE, 0x3473DF, 0xECEDF0, 0x898E97,
     0},
    {"NES", 0x0E1012, 0x141619, 0x181B1E, 0x272A30, 0x212328, 0x2C2F36, 0x33373C, 0x9E2019, WHITE, 0xE43127, 0xEBEBED, 0x898E95,
     1},
    {"", 0x0A0D16, 0x121725, 0x131A28, 0x202A3E, 0x1B2335, 0x242F46, 0x2B3550, 0x6E3FCF, WHITE, 0x9A5CFF, 0xEBEDF6, 0x8690A8,
     1},
};

ThemeColor color(u32 rgb) {
    const auto channel = [&](int shift) { return float(rgb >> shift & 255) / 255; };
    return {channel(16), channel(8), channel(0), 1};
}

const Profile& profile_for(const char* name) {
    for (const Profile& profile : PROFILES) {
        const char* letter = profile.letters;
        const char* given = name ? name : "";
        while (*letter && uppered(*given) == *letter) letter++, given++;
        if (!*letter) return profile;
    }
    return PROFILES[0]; // never reached, because the last row matches everything
}

} // namespace

LauncherTheme launcher_theme_by_name(const char* name) {
    const Profile& p = profile_for(name);
    LauncherTheme theme = {};
    theme.window = color(p.window);
    theme.page = color(p.page);
    theme.panel = color(p.panel);
    theme.hovered = color(p.hovered);
    theme.button = color(p.button);
    theme.button_hovered = color(p.button_hovered);
    theme.border = color(p.border);
    theme.highlight = theme.accent = color(p.accent);
    theme.pressed = color(p.pressed);
    theme.on_accent = color(p.on_accent);
    theme.text = color(p.text);
    theme.faint = color(p.faint);
    theme.good = color(0x46E39B);
    theme.warning = color(0xF5B23C);
    theme.note = color(0x38E1E6);
    theme.scanline = {0, 0, 0, 0.18f};
    theme.gap_small = 4;
    theme.gap = 8;
    theme.padding = 16;
    theme.window_padding = 24;
    theme.rounding = 6;
    theme.window_rounding = 14;
    theme.row_height = 44;
    theme.font = 18;
    theme.title_font = 34;
    theme.small_font = 13;
    theme.focus_ring = 2.5f;
    theme.scanlines = p.scanlines;
    return theme;
}
