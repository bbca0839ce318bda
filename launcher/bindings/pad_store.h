// Stores the gamepad layouts for one console's pad in a file like input.ini. Every change is written at once. Without changes,
// an existing file isn't written.
#pragma once

#include "common/types.h"
#include "config/pad_file.h"

// Describes the pad of one console.
struct TuiPadBindsSpec {
    std::vector<PadRow> rows;
    // First of the four rows for up, down, left and right. These rows are repaired if they are mixed up.
    u32 first_cardinal;
    int deadzone;           // default dead zone, in percent
    std::string first_text; // content of a new file
};

struct TuiPadBindsStore {
    const TuiPadBindsSpec* spec;
    std::string path;
    PadFile file;
    bool is_unwritten = false; // set if the last change couldn't be written; the next one includes it
};

// Returns a console's store. If `path` has changed since the last call, reads the file, or creates it if it is missing. Not
// thread-safe.
TuiPadBindsStore& tui_pad_binds(const TuiPadBindsSpec& spec, const std::string& path);
void tui_pad_binds_init(TuiPadBindsStore& store); // reads the file again, which the game may have changed

// Returns the controls that a row is bound to, such as "a, rightshoulder".
std::string tui_pad_binds_label(const TuiPadBindsStore& store, const std::string& guid, u32 row);
// Returns the name to show for a gamepad, which is never empty.
std::string tui_pad_binds_name(const TuiPadBindsStore& store, const std::string& guid);
int tui_pad_binds_deadzone(const TuiPadBindsStore& store, const std::string& guid);

// Changing a layout creates the gamepad's profile if it has none. There is room for 16 profiles. These two functions return
// false if the layout couldn't be saved.
bool tui_pad_binds_set(TuiPadBindsStore& store, const std::string& guid, u32 row, int kind, int index, int sign);
bool tui_pad_binds_reset(TuiPadBindsStore& store, const std::string& guid);
// Stores what is known about a gamepad. A name that the player chose isn't replaced, and a negative dead zone changes nothing.
void tui_pad_binds_remember(TuiPadBindsStore& store, const std::string& guid, const std::string& name, int deadzone);
// Saves a gamepad's name and dead zone. Returns false if they couldn't be saved.
bool tui_pad_binds_save_profile(TuiPadBindsStore& store, const std::string& guid, const std::string& name, bool name_is_custom,
                                int deadzone);
void tui_pad_binds_rename(TuiPadBindsStore& store, const std::string& guid, const std::string& name);
void tui_pad_binds_delete(TuiPadBindsStore& store, const std::string& guid);

bool is_usable_pad_name(const std::string& name);                    // returns false for "" and "Gamepad"
std::string pad_fallback_name(const std::string& guid);              // returns a name like "Controller …89abcdef"
std::string sibling_path(const std::string& path, const char* name); // returns the path of another file in the same folder
