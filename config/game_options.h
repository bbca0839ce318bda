// game_options.toml lists variables in guest RAM. The program remembers their values for the player from one run to the next.
#pragma once

#include "common/types.h"

#include <filesystem>
#include <string>
#include <vector>

namespace PSXTovelV4 {

struct GameOption {
    std::string name;
    u32 addr = 0;
    u32 size = 0; // 1 or 2 bytes
    // Address of the instruction with which the guest first stores the variable, or 0 if unknown.
    u32 init_store_pc = 0;
    bool has_range = false;
    i64 min = 0, max = 0;
};

// Reads the file. Returns an empty list if it doesn't exist. Throws std::exception with a message if it is invalid.
std::vector<GameOption> load_game_options(const std::filesystem::path& path);

} // namespace PSXTovelV4
