// input.ini, and similar files for other consoles: which gamepad controls press each row of the pad, in general and for single
// gamepads. The game reads it, the launcher changes it. Players edit it, too, so a change replaces only its own value.
#pragma once

#include "common/types.h"
#include "config/pad_rows.h"
#include <vector>

using PadSources = std::vector<std::string>; // for each row, as in the file: "a, rightshoulder"

struct PadProfile { // of one gamepad
    std::string guid, name;
    bool name_is_custom = false; // the player chose it
    int deadzone = 0;            // percent
    PadSources sources;
};

struct PadFile {
    std::span<const PadRow> rows;
    std::string text;
    int default_deadzone_percent = 0; // percent, for gamepads without a dead zone in the text

    // Parsed from `text`. Anything that isn't understood is ignored.
    bool enabled = true;
    int deadzone = -1;                // of the sticks in the game, up to 32767; -1: the default
    PadSources sources;               // for gamepads without a layout of their own
    std::vector<PadProfile> profiles; // of gamepads with a layout or a name of their own
    std::vector<std::string> unknown; // keys that name no row

    const PadProfile* find(const std::string& guid) const; // null: this gamepad has neither a layout nor a name of its own
};
PadFile read_pad_file(std::span<const PadRow> rows, std::string text, int default_deadzone_percent = 10);

// Splits "A, rightshoulder" into names in lower case. Empty: nothing presses the row.
std::vector<std::string> pad_source_names(const std::string& sources);

// --- Changes. A gamepad without its own layout first gets a copy of the general one. ---
void set_pad_sources(PadFile& file, const std::string& guid, u32 row,
                     const std::string& sources); // GUID "": the general layout
void set_pad_deadzone(PadFile& file, const std::string& guid, int percent);
void set_pad_name(PadFile& file, const std::string& guid, std::string name, bool is_custom); // "": keeps the current name
void forget_pad(PadFile& file, const std::string& guid);
