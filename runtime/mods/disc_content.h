// The disc with the changes that mods make: patched sectors, sectors added at the end, and other CD audio tracks.
#pragma once

#include "runtime/include/plugin_api.h"

#include <string>
#include <vector>

namespace PSXTovelV4 {
int mod_runtime_disc_request(u32* flags);
// Reads a file of the disc as whole sectors. `maximum` is the largest size that is allowed, or 0 for any size.
bool mod_runtime_read_disc_file_sectors(const std::string& path, u32 maximum, std::vector<u8>& out, u32& sector, u32& size,
                                        std::string* error);
} // namespace PSXTovelV4
