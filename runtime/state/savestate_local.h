// Shared by the slots and the requests.
#pragma once

#include "platform/files.h"
#include "runtime/state/savestate.h"

struct StateIdentity { // the machine that a state has to fit
    u32 bios_checksum, entry_pc;
};
struct StateHome { // the parent of the folder for all states
    std::string path;
    FolderId id; // as it was at the start
};
bool state_slots_configured();
bool state_slots_open(); // the set of mods is known
StateIdentity state_identity();
const StateHome& state_home();
u64 state_drive(); // the drive that the slots are on

std::string state_thumbnail_path(int slot);
std::string state_textures_path(int slot);
std::vector<u8> state_file_start(const std::string& path); // the header and the sections before memory
std::vector<u8> state_thumbnail_file(const StateThumbnail& thumbnail);

// Drops pending requests, because the slots now refer to other files.
void savestate_cancel_requests();

// Moves states that were saved before each BIOS had its own folder (old_states.cpp).
void move_old_states(const std::string& root, u32 openbios_wordsum);
// States of a game's first disc have the disc in their names only if the game's other discs are known. Copies states with just
// one of the two names to the other, so that they are found however the game was started. Logs states of unknown discs.
void share_states_of_first_disc(const std::string& folder, bool has_others);
