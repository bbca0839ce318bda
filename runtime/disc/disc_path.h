// Finds the file to mount for the one that the player picked. If that is a track file, its cue sheet is preferred, because
// only the sheet knows the disc's audio tracks.
#pragma once

#include <filesystem>
#include <string>

namespace PSXTovelV4 {

struct DiscPathResolution {
    std::filesystem::path requested;  // the choice, made absolute
    std::filesystem::path mount_path; // what the disc reader opens
    std::filesystem::path data_path;  // the file with the first data track
    bool mounted_via_cue = false;
    bool cue_auto_selected = false; // a track file was picked, its cue sheet is mounted
    bool cue_fallback = false;      // a cue sheet was picked that can't be used, an image file is mounted
    std::string note;               // for the player; empty when there is nothing to explain
    std::string cue_problem;        // why the disc's cue sheet can't be used; empty: it can, or there is none
};

inline constexpr char DRIVE_IS_SILENT[] = "The drive with this disc image isn't responding.";
DiscPathResolution resolve_disc_path(const std::filesystem::path& chosen);

// Returns the disc number in an image's name, such as "Game (Disc 1).cue"; 0: there is none.
int disc_number_in_name(const std::filesystem::path& image);
// Disc `other` of the same game, where `image` is disc `number`. Empty: there is no file with such a name.
std::filesystem::path find_other_disc(const std::filesystem::path& image, int number, int other);

} // namespace PSXTovelV4
