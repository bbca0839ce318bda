// Reads and changes input.ini, and similar files for other consoles. They say which gamepad controls press each row of the pad,
// in general and for single gamepads. The game reads these files and the launcher changes them. Players edit them, too, so a
// change replaces only its own value.
#pragma once

#include "common/types.h"
#include "config/pad_rows.h"
#include <vector>

// The gamepad controls for each row, as they are written in the file: "a, rightshoulder".
using PadSources = std::vector<std::string>;

// The layout and name of one gamepad.
struct PadProfile {
    std::string guid, name;
    bool name_is_custom = false; // true if the player chose the name
    int deadzone = 0;            // in percent
    PadSources sources;
};

struct PadFile {
    std::span<const PadRow> rows;
    std::string text;
    // Dead zone in percent of gamepads that have none in the text.
    int default_deadzone_percent = 0;

    // The members below are read from `text`. Anything that isn't understood is ignored.
    bool enabled = true;
    // Dead zone of the sticks in the game, up to 32767, or -1 for the default.
    int deadzone = -1;
    // The general layout, for gamepads that have none of their own.
    PadSources sources;
    // Gamepads that have a layout or a name of their own.
    std::vector<PadProfile> profiles;
    // Keys that aren't the name of a row.
    std::vector<std::string> unknown;

    // Returns the gamepad's profile, or null if it has neither a layout nor a name of its own.
    const PadProfile* find(const std::string& guid) const;
};
PadFile read_pad_file(std::span<const PadRow> rows, std::string text, int default_deadzone_percent = 10);

// Splits a text such as "A, rightshoulder" into names in lower case. The result is empty if nothing presses the row.
std::vector<std::string> pad_source_names(const std::string& sources);

// --- Changes. A gamepad without its own layout first gets a copy of the general one. ---

// Sets the controls that press a row. An empty GUID changes the general layout.
void set_pad_sources(PadFile& file, const std::string& guid, u32 row, const std::string& sources);
void set_pad_deadzone(PadFile& file, const std::string& guid, int percent);
// Sets the gamepad's name. An empty name keeps the current one.
void set_pad_name(PadFile& file, const std::string& guid, std::string name, bool is_custom);
void forget_pad(PadFile& file, const std::string& guid);
