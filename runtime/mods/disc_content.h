// The disc as mods change it: patched sectors, sectors added at the end, other CD audio tracks.
#pragma once

#include "runtime/include/plugin_api.h"

#include <string>
#include <vector>

namespace PSXTovelV4 {
int mod_runtime_disc_request(u32* flags);
// Reads a file as whole sectors. `maximum`: the largest size allowed; 0: any.
bool mod_runtime_read_disc_file_sectors(const std::string& path, u32 maximum, std::vector<u8>& out, u32& sector, u32& size,
                                        std::string* error);
} // namespace PSXTovelV4
