// Patches for cartridges, applied in memory: IPS ("PATCH", and "IPS32" for large files) and BPS ("BPS1").
#pragma once

#include "common/types.h"

#include <span>
#include <vector>

using Bytes = std::span<const u8>;

enum class PatchFormat { none, ips, ips32, bps };
PatchFormat ips_detect_format(Bytes patch);

// False, with `out` empty: the patch is damaged or made for another file, which only BPS can tell.
bool rom_patch_apply(Bytes source, Bytes patch, std::vector<u8>& out);
bool ips_apply(Bytes source, Bytes patch, std::vector<u8>& out);
bool bps_apply(Bytes source, Bytes patch, std::vector<u8>& out);
