// Finds the file to mount when the player has picked a file. If the player picked a track file, its cue sheet is preferred,
// because only the sheet knows the disc's audio tracks.
#pragma once

#include <filesystem>
#include <string>

namespace PSXTovelV4 {

struct DiscPathResolution {
    std::filesystem::path requested;  // the player's choice as an absolute path
    std::filesystem::path mount_path; // what the disc reader opens
    std::filesystem::path data_path;  // the file with the first data track
    bool mounted_via_cue = false;
    bool cue_auto_selected = false; // the player picked a track file, and its cue sheet is mounted
    bool cue_fallback = false;      // the player picked an unusable cue sheet, and an image file is mounted
    std::string note;               // explanation for the player; empty if there is nothing to explain
    std::string cue_problem;        // why the disc's cue sheet can't be used; empty if it can, or if there is none
};

inline constexpr char DRIVE_IS_SILENT[] = "The drive with this disc image isn't responding.";
DiscPathResolution resolve_disc_path(const std::filesystem::path& chosen);

// Returns the disc number in an image's name, such as "Game (Disc 1).cue". Returns 0 if there is none.
int disc_number_in_name(const std::filesystem::path& image);
// Returns the path of disc `other` of the same game, if `image` is the path of disc `number`. Returns an empty path if no file
// has such a name.
std::filesystem::path find_other_disc(const std::filesystem::path& image, int number, int other);

} // namespace PSXTovelV4
