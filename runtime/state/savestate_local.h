// Between the slots and the requests.
#pragma once

#include "runtime/state/savestate.h"

struct StateIdentity { // what a state has to fit
    u32 bios_checksum, entry_pc;
};
bool state_slots_configured();
bool state_slots_open(); // the set of mods is known
StateIdentity state_identity();
u64 state_drive(); // on which the slots lie

std::string state_thumbnail_path(int slot);
std::string state_textures_path(int slot);
std::vector<u8> state_thumbnail_file(const StateThumbnail& thumbnail);

// Drops requests that wait: the slots now mean other files.
void savestate_cancel_requests();

// Moves states from the time before each BIOS had its folder (old_states.cpp).
void move_old_states(const std::string& root, u32 openbios_wordsum);
void report_states_without_disc(const std::string& folder);
