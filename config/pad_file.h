// input.ini, and the like of it for other consoles: what presses each row of the pad, in general and on single
// gamepads. The game asks it, the launcher changes it. The file is its player's: a change replaces the value that it is
// about, and every other byte stays.
#pragma once

#include "common/types.h"
#include "config/pad_rows.h"
#include <vector>

using PadSources = std::vector<std::string>; // for each row, as it stands in the file: "a, rightshoulder"

struct PadProfile { // of one gamepad
    std::string guid, name;
    bool name_is_custom = false; // the player chose it
    int deadzone = 0;            // percent
    PadSources sources;
};

struct PadFile {
    std::span<const PadRow> rows;
    std::string text;
    int pad_deadzone = 0; // of gamepads that the text gives none

    // What the text says. Whatever can't be understood in it changes nothing.
    bool enabled = true;
    int deadzone = -1;                // of the sticks, for the game, of 32767; -1: as usual
    PadSources sources;               // in general
    std::vector<PadProfile> profiles; // of gamepads with a layout or a name of their own
    std::vector<std::string> unknown; // keys among the rows that are none

    const PadProfile* find(const std::string& guid) const; // null: it has neither
};
PadFile read_pad_file(std::span<const PadRow> rows, std::string text, int pad_deadzone = 10);

// "A, rightshoulder" as names in lower case. None: nothing presses the row.
std::vector<std::string> pad_source_names(const std::string& sources);

// --- Changes. A gamepad without a layout of its own gets one that equals the general one first. ---
void set_pad_sources(PadFile& file, const std::string& guid, u32 row,
                     const std::string& sources); // GUID "": in general
void set_pad_deadzone(PadFile& file, const std::string& guid, int percent);
void set_pad_name(PadFile& file, const std::string& guid, std::string name, bool is_custom); // "": it stays
void forget_pad(PadFile& file, const std::string& guid);
