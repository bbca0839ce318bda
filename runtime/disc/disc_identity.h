// Identifies a disc by its serial, region, checksum and table of contents, and compares these with what a title expects.
#pragma once

#include "common/types.h"

#include <filesystem>
#include <span>
#include <stop_token>
#include <string>

namespace PSXTovelV4 {

struct DiscIdentity {
    bool opened = false;    // the image, or its data file, could be opened
    bool iso_found = false; // the disc has a file system
    std::string volume_id;
    std::string serial; // "ABCD-12345"; empty when none was found
    std::string region; // "NTSC-U", "PAL", "NTSC-J" or empty
    bool has_expected_serial = false;
    bool serial_match = false;
    bool crc_computed = false;
    u32 crc32 = 0; // checksum of the data track's file, or of all raw sectors of a CHD image
    bool crc_check_requested = false;
    bool crc_match = false;
    // Set to false if the SHA-1 of these bytes isn't the expected one.
    bool sha1_match = true;
    bool mounted_via_cue = false;
    bool cue_fallback = false;
    bool cue_auto_selected = false;
    bool toc_available = false; // the disc reader could mount the image
    i32 track_count = 0;
    u32 leadout_lba = 0;
    std::string toc_fingerprint; // SHA-256 of the track layout, as 64 lower-case digits
    bool netplay_ok = true;
    std::string netplay_message; // why netplay_ok is false
    std::string message;         // describes the last failure to the player
    std::string missing;         // what is missing from a disc that can still be played
    std::string cut;             // how much of the disc is missing in the image; empty if the image is complete
};

// What the discs of all players must match before a title can be played over the network.
struct NetplayDiscExpect {
    bool require_full_cue = false;
    i32 required_tracks = 0; // required number of tracks; 0 if any number is accepted
    bool check_leadout = false;
    u32 required_leadout_lba = 0;
    std::string required_disc_fp; // required toc_fingerprint; empty if any is accepted
};

// Identifies the disc at the path that the player chose. Computing the checksum reads the whole disc, so do that on a job
// thread. `stop` cancels the computation, and the result then has no checksum. `expected_sha1` has to be in lower case.
DiscIdentity identify_disc(const std::filesystem::path& chosen, const std::string& expected_serial = {}, u32 expected_crc = 0,
                           bool compare_crc = false, bool compute_crc = false, const NetplayDiscExpect* netplay = nullptr,
                           std::stop_token stop = {}, const std::string& expected_sha1 = {});

// Returns a hash that changes when a file on the disc is added, moved or resized. It covers the first few thousand files.
// Returns an empty string if there are no files.
std::string disc_files_fingerprint(const std::filesystem::path& image);

void apply_netplay_disc_expect(DiscIdentity& identity, const NetplayDiscExpect& expect);

// Returns the serial from the first "cdrom:" reference that has the form of a boot file. Returns an empty string if there is
// none.
std::string scan_boot_serial(std::span<const u8> bytes);
std::string region_from_serial(const std::string& serial);

} // namespace PSXTovelV4
