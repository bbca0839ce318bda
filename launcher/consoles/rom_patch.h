// Applies patches to cartridges in memory. The formats are IPS ("PATCH", and "IPS32" for large files) and BPS ("BPS1").
#pragma once

#include "common/types.h"

#include <span>
#include <vector>

using Bytes = std::span<const u8>;

enum class PatchFormat { none, ips, ips32, bps };
PatchFormat ips_detect_format(Bytes patch);

// Applies a patch. Returns false if the patch is damaged or was made for another file. Only BPS can detect a wrong file. On
// failure, rom_patch_apply empties `out`, but the other two may leave a part of the result in it.
bool rom_patch_apply(Bytes source, Bytes patch, std::vector<u8>& out);
bool ips_apply(Bytes source, Bytes patch, std::vector<u8>& out);
bool bps_apply(Bytes source, Bytes patch, std::vector<u8>& out);
