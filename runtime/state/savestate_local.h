// Declarations shared by the slots and the requests.
#pragma once

#include "platform/files.h"
#include "runtime/state/savestate.h"

// The BIOS and the program that a state has to fit.
struct StateIdentity {
    u32 bios_checksum, entry_pc;
};
// Where the folder for all states was when the program started.
struct StateHome {
    std::string path; // the parent folder
    FolderId id;      // of the parent folder
    u64 drive;
};
// Creates the folder of this state's file again if it was deleted, unless its drive or the parent folder is gone. Returns what is
// wrong, or "".
std::string make_state_folder(const std::string& state_path, const StateHome& home);
bool state_slots_configured();
bool state_slots_open(); // returns true if the set of mods is known
StateIdentity state_identity();
const StateHome& state_home();

std::string state_thumbnail_path(int slot);
std::string state_textures_path(int slot);
std::vector<u8> state_file_start(const std::string& path); // returns the header and the sections before memory
std::vector<u8> state_thumbnail_file(const StateThumbnail& thumbnail);

// Drops pending requests, because the slots now refer to other files.
void savestate_cancel_requests();

// Moves states that were saved before each BIOS had its own folder (old_states.cpp).
void move_old_states(const std::string& root, u32 openbios_wordsum);
// The state of a game's first disc only has the disc in its name if the game's other discs are known. This function copies
// states that have just one of the two names to the other name, so that they are found however the game was started. It also
// logs states of unknown discs.
void share_states_of_first_disc(const std::string& folder, bool has_others);
