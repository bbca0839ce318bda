// What the launcher knows about each console: the buttons of its pad, the panels of its pages, and its game files. The host's
// record of the game names the console.
#pragma once

#include "launcher/launcher.h"

#include <cstring>

constexpr u32 LAUNCHER_PAD_ROWS = 24; // number of buttons on the largest pad

enum class SaveKind { none, battery, memory_cards };

struct LauncherPadType {
    i32 type;
    const char* label;
    u32 button_count;
};

struct LauncherProfile {
    const char* id;          // id of the console, such as "psx"
    const char* system_name; // name of the console, such as "PLAYSTATION"
    int players;             // maximum number of players

    const char* const* buttons;
    u32 button_count;
    const u8* bind_order; // order in which buttons are bound and shown; null for the order of `buttons`
    u32 key_slots;        // 2 if each button has an alternate key
    const LauncherPadType* pad_types;
    u32 pad_type_count; // if 0, pads are analog or digital, and have all buttons

    // Ids of the panels on each page (pages/pages.h). The lists end with a null pointer.
    const char* const* dashboard_panels;
    const char* const* settings_panels;
    const char* const* controller_panels;

    // Names of files in assets/img. If they are null, `pad_image` and `brand_image` have default pictures, and the others
    // aren't shown.
    const char *pad_image, *pad_analog_image, *pad_digital_image, *brand_image, *wordmark_image;

    TovelLauncherCPatterns rom_patterns;
    // Set if games are discs, which the host verifies. Otherwise, the launcher compares the game's file with known ones.
    bool disc_media;
    bool gallery; // set if the game's panel shows covers and a checklist
    SaveKind save_kind;
    int card_slots;
    u32 hotkeys; // bit n is set if hotkey n is shown
    u32 aspects; // bit 1 offers 16:9, and bit 2 offers 21:9; 0 if there is no choice
    bool widescreen_cells;
    bool pak_per_player;

    bool is_playstation() const { return !strcmp(id, "psx"); }
};

// Finds a profile by the console's name, ignoring case. Returns null for unknown consoles.
const LauncherProfile* launcher_profile_by_name(const char* system_name);
const LauncherProfile& launcher_default_profile(); // returns a profile with two players and twelve buttons
