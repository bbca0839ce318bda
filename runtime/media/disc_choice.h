// Chooses the disc image for the drive. This is the image from the command line, the title's own image or the one chosen for
// it, or an image that the player picks now.
#pragma once

#include <filesystem>
#include <stop_token>
#include <string>
#include <vector>

namespace PSXTovelV4 {
struct DiscIdentity;
struct GameConfig;
} // namespace PSXTovelV4

// Returns the requested disc, whether or not it exists: `named` from the command line, or else `configured`. For a raw dump
// that has been converted, this is the converted image. Returns an empty path if neither is set.
std::filesystem::path wanted_disc(const std::filesystem::path& configured, const std::string& named, const char* argv0);

// Returns wanted_disc() if that disc can be used. Otherwise the player may pick one, unless the command line named a disc. If a
// disc is refused, the player is told what is wrong with it. Returns an empty path if there is no disc.
std::filesystem::path resolve_disc_for_runtime(const std::filesystem::path& configured, const std::string& named,
                                               const PSXTovelV4::GameConfig& title, const char* argv0);

struct DiscImageCheck {
    bool found;           // the image can be opened
    bool header_readable; // the image has a file system
    bool id_matches;      // the disc belongs to the title
    std::string message;  // message for the player, or empty
};
DiscImageCheck validate_disc_image(const std::filesystem::path& p, const PSXTovelV4::GameConfig& title);
// Does the checks of validate_disc_image, and warns the player if something is wrong. Returns true for any image that can be
// opened, even if it seems to be the wrong disc.
bool validate_disc_for_launch(const std::filesystem::path& p, const PSXTovelV4::GameConfig& title);

// Returns the file to mount for the one that the player chose. If the player chose a track of a disc, this is the disc's cue
// sheet.
std::filesystem::path normalize_disc_path_for_launch(const std::filesystem::path& p);
std::filesystem::path resolve_persisted_disc_path(const std::filesystem::path& p, const std::filesystem::path& base);

// --- A title's discs ---
// Returns whether the disc is one of the title's. Always returns true if the title names no serial or has no description.
bool is_disc_of_title(const PSXTovelV4::GameConfig& title, const std::filesystem::path& disc);
// Returns everything that is known about the disc. `serial_match` tells whether the disc belongs to the title. With `over_net`,
// also checks what the title requires for netplay.
PSXTovelV4::DiscIdentity identify_for_title(const PSXTovelV4::GameConfig& title, const std::filesystem::path& disc,
                                            bool over_net = false, bool with_checksum = false, std::stop_token stop = {});
// Returns the serial that the disc should have: the disc's own if the title lists serials, or else the title's id, which is the
// serial of the first disc. Returns "" if the serial is unknown.
std::string expected_serial_for_disc(const std::filesystem::path& disc, const PSXTovelV4::GameConfig& title);

// Returns the disc's index among the title's discs, or -1. Discs are compared by file name without extension, then by serial.
// If the listed image is missing, the disc can also take its place by the number in its name, as in "Game (Disc 2).cue", or by
// `number`, which is the place (from 1) for which the player chose the image.
int roster_index_for_disc(const PSXTovelV4::GameConfig& title, const std::filesystem::path& disc, int number = 0);
// Returns all discs of a title, with `disc` at `index`. If an image is missing, looks for it beside `disc`, with a name
// such as "Game (Disc 2).cue".
std::vector<std::filesystem::path> find_discs_of_title(const std::vector<std::filesystem::path>& roster,
                                                       const std::filesystem::path& disc, int index);
// Returns the title's disc with this number, counted from 1. Returns `current` if the title has only one disc, or
// no disc with this number.
std::filesystem::path resolve_selected_disc(const PSXTovelV4::GameConfig& title, int number,
                                            const std::filesystem::path& current);

// Puts the disc into the drive. If the disc can't be mounted, tells the player and returns false.
bool mount_disc(const std::filesystem::path& disc);
