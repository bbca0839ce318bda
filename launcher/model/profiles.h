// What the launcher knows about each console: its pad's buttons, the panels of its pages, its game files. The host's record of
// the game names the console.
#pragma once

#include "launcher/launcher.h"

constexpr u32 LAUNCHER_PAD_ROWS = 24; // most buttons of any pad

enum class SaveKind { none, battery, memory_cards };

struct LauncherPadType {
    i32 type;
    const char* label;
    u32 button_count;
};

struct LauncherProfile {
    const char* id;          // "psx"
    const char* system_name; // "PLAYSTATION"
    int players;             // the most that can play

    const char* const* buttons;
    u32 button_count;
    const u8* bind_order; // the order in which buttons are bound and shown; null: as listed
    u32 key_slots;        // 2: a button has an alternate key
    const LauncherPadType* pad_types;
    u32 pad_type_count; // 0: analog and digital, with all buttons

    // Null-terminated ids of panels (pages/pages.h).
    const char* const* dashboard_panels;
    const char* const* settings_panels;
    const char* const* controller_panels;

    // Files in assets/img. Null: the default picture for `pad_image` and `brand_image`, else none.
    const char *pad_image, *pad_analog_image, *pad_digital_image, *brand_image, *wordmark_image;

    TovelLauncherCPatterns rom_patterns;
    bool disc_media; // the host verifies it; else the launcher compares the file with known ones
    bool gallery;    // covers and a checklist
    SaveKind save_kind;
    int card_slots;
    u32 hotkeys; // bit n: hotkey n is shown
    u32 aspects; // bit 1: 16:9, bit 2: 21:9; 0: there is no choice
    bool widescreen_cells;
    bool pak_per_player;
};

// Finds a profile by the console's name, ignoring case; null: unknown console.
const LauncherProfile* launcher_profile_by_name(const char* system_name);
const LauncherProfile& launcher_default_profile(); // two players, twelve buttons
