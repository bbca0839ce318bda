// game_options.toml: variables in guest RAM that the program remembers for the player from one run to the next.
#pragma once

#include "common/types.h"

#include <filesystem>
#include <string>
#include <vector>

namespace PSXTovelV4 {

struct GameOption {
    std::string name;
    u32 addr = 0;
    u32 size = 0;          // 1 or 2 bytes
    u32 init_store_pc = 0; // address of the guest's own first store to the variable; 0: unknown
    bool has_range = false;
    i64 min = 0, max = 0;
};

// Returns an empty list if the file doesn't exist. Throws std::exception with what is wrong in it.
std::vector<GameOption> load_game_options(const std::filesystem::path& path);

} // namespace PSXTovelV4
