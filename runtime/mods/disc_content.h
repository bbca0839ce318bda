// The disc as mods change it: patched sectors, more sectors behind the last, other CD audio tracks.
#pragma once

#include "common/types.h"

#include <string>
#include <vector>

// --- For plugins, while they are activated. 0: refused, and nothing was added ---
// Adds sectors of a resource, 2336 bytes each (subheader, data, error correction), and tells where they begin.
int psx_mod_append_disc_extent(const char* resource, u64 byte_offset, u32 sectors, u32* first_sector);

// A row names either a part of a resource, or an audio track of the image. Together they replace the disc's audio.
struct PsxModCddaTrackSpec {
    const char* resource; // null: the image's track
    u64 byte_offset;      // 0 then
    u32 sectors;          // 0 then
    u32 image_track;      // 0 with a resource
};
int psx_mod_append_cdda_tracks(const PsxModCddaTrackSpec* rows, u32 count, u32* starts, u32* counts);

// --- For plugins: files of the mounted disc with the plan's changes. Either slash separates folders ---
int psx_mod_disc_file_extent(const char* path, u32* sector, u32* size);
int psx_mod_read_disc_file(const char* path, u8* out, u32 capacity, u32* size); // null and 0: the size only
int psx_mod_mounted_disc(); // from 1; 0: there is only one

// --- Several discs: asked each frame which one the game wants; 0 for none. Flags say how (runtime/menu/disc_tray.h) ---
using PsxModDiscRequest = int (*)(u32* flags);
int psx_mod_set_disc_request_provider(PsxModDiscRequest provider); // while activated; null removes

namespace PSXTovelV4 {
int mod_runtime_disc_request(u32* flags);
// Whole sectors of a file; `maximum` 0: of any size.
bool mod_runtime_read_disc_file_sectors(const std::string& path, u32 maximum, std::vector<u8>& out,
                                        u32& sector, u32& size, std::string* error);
} // namespace PSXTovelV4
