// Gamepads' layouts for one kind of console pad, kept in a file like input.ini. Every change is written at once, and
// nothing is written when there is none.
#pragma once

#include "common/types.h"
#include "config/pad_file.h"

struct TuiPadBindsSpec { // of one console
    std::vector<PadRow> rows;
    u32 first_cardinal;     // four rows for up, down, left and right, which are mended when they are crossed
    int deadzone;           // percent
    std::string first_text; // of a new file
};

struct TuiPadBindsStore {
    const TuiPadBindsSpec* spec;
    std::string path;
    PadFile file;
    bool is_unwritten = false; // the last change couldn't be kept; it goes along with the next one
};

// Reads the file, or writes it when it is missing. Once it is read, this costs nothing. One thread.
TuiPadBindsStore& tui_pad_binds(const TuiPadBindsSpec& spec, const std::string& path);
void tui_pad_binds_init(const TuiPadBindsSpec& spec, const std::string& path); // reads it again

std::string tui_pad_binds_label(const TuiPadBindsStore& store, const std::string& guid,
                                u32 row); // "a, rightshoulder"
std::string tui_pad_binds_name(const TuiPadBindsStore& store,
                               const std::string& guid); // for the player, never ""
int tui_pad_binds_deadzone(const TuiPadBindsStore& store, const std::string& guid);

// Changes make the profile when the gamepad has none. There is room for 16.
void tui_pad_binds_set(TuiPadBindsStore& store, const std::string& guid, u32 row, int kind, int index, int sign);
void tui_pad_binds_reset(TuiPadBindsStore& store, const std::string& guid);
// A gamepad was seen. A name that the player chose stays; a negative dead zone changes nothing.
void tui_pad_binds_remember(TuiPadBindsStore& store, const std::string& guid, const std::string& name, int deadzone);
// False: it couldn't be kept.
bool tui_pad_binds_save_profile(TuiPadBindsStore& store, const std::string& guid, const std::string& name, bool name_is_custom,
                                int deadzone);
void tui_pad_binds_rename(TuiPadBindsStore& store, const std::string& guid, const std::string& name);
void tui_pad_binds_delete(TuiPadBindsStore& store, const std::string& guid);

bool is_usable_pad_name(const std::string& name);                    // not "" and not "Gamepad"
std::string pad_fallback_name(const std::string& guid);              // "Controller …89abcdef"
std::string sibling_path(const std::string& path, const char* name); // another file in the same folder
