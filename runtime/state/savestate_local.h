// Between the slots and the requests.
#pragma once

#include "platform/files.h"
#include "runtime/state/savestate.h"

struct StateIdentity { // what a state has to fit
    u32 bios_checksum, entry_pc;
};
struct StateHome { // the folder in which that of all states lies
    std::string path;
    FolderId id; // as it was at the start
};
bool state_slots_configured();
bool state_slots_open(); // the set of mods is known
StateIdentity state_identity();
const StateHome& state_home();
u64 state_drive(); // on which the slots lie

std::string state_thumbnail_path(int slot);
std::string state_textures_path(int slot);
std::vector<u8> state_file_start(const std::string& path); // the header and the sections before memory
std::vector<u8> state_thumbnail_file(const StateThumbnail& thumbnail);

// Drops requests that wait: the slots now mean other files.
void savestate_cancel_requests();

// Moves states from the time before each BIOS had its folder (old_states.cpp).
void move_old_states(const std::string& root, u32 openbios_wordsum);
// The first disc's states are named after it only when the game's others are known. What isn't there under one name comes from the
// other, so that it is found whichever way the game was started. Reports those that may be of any disc.
void share_states_of_first_disc(const std::string& folder, bool has_others);
