// Gamepad layouts for one console's pad, kept in a file like input.ini. Every change is written at once; without changes
// nothing is written.
#pragma once

#include "common/types.h"
#include "config/pad_file.h"

struct TuiPadBindsSpec { // of one console
    std::vector<PadRow> rows;
    u32 first_cardinal;     // first of four rows for up, down, left and right, which are repaired if they are mixed up
    int deadzone;           // percent
    std::string first_text; // of a new file
};

struct TuiPadBindsStore {
    const TuiPadBindsSpec* spec;
    std::string path;
    PadFile file;
    bool is_unwritten = false; // the last change couldn't be saved; the next one includes it
};

// Reads the file, or creates it if it is missing. Later calls only return the store. Not thread-safe.
TuiPadBindsStore& tui_pad_binds(const TuiPadBindsSpec& spec, const std::string& path);
void tui_pad_binds_init(const TuiPadBindsSpec& spec, const std::string& path); // reads it again

std::string tui_pad_binds_label(const TuiPadBindsStore& store, const std::string& guid,
                                u32 row); // "a, rightshoulder"
std::string tui_pad_binds_name(const TuiPadBindsStore& store,
                               const std::string& guid); // to be shown; never ""
int tui_pad_binds_deadzone(const TuiPadBindsStore& store, const std::string& guid);

// Changes create the gamepad's profile if it has none. There is room for 16.
void tui_pad_binds_set(TuiPadBindsStore& store, const std::string& guid, u32 row, int kind, int index, int sign);
void tui_pad_binds_reset(TuiPadBindsStore& store, const std::string& guid);
// Stores what is known of a gamepad. A name that the player chose stays; a negative dead zone changes nothing.
void tui_pad_binds_remember(TuiPadBindsStore& store, const std::string& guid, const std::string& name, int deadzone);
// False: it couldn't be saved.
bool tui_pad_binds_save_profile(TuiPadBindsStore& store, const std::string& guid, const std::string& name, bool name_is_custom,
                                int deadzone);
void tui_pad_binds_rename(TuiPadBindsStore& store, const std::string& guid, const std::string& name);
void tui_pad_binds_delete(TuiPadBindsStore& store, const std::string& guid);

bool is_usable_pad_name(const std::string& name);                    // not "" and not "Gamepad"
std::string pad_fallback_name(const std::string& guid);              // "Controller …89abcdef"
std::string sibling_path(const std::string& path, const char* name); // another file in the same folder
