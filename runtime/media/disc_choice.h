// Which disc image goes into the drive: named on the command line, the title's own or the one chosen for it, or picked now.
#pragma once

#include <filesystem>
#include <stop_token>
#include <string>
#include <vector>

namespace PSXTovelV4 {
struct DiscIdentity;
struct GameConfig;
} // namespace PSXTovelV4

// Returns the requested disc, whether or not it exists: `named` on the command line, else `configured`. Empty: none.
std::filesystem::path wanted_disc(const std::filesystem::path& configured, const std::string& named, const char* argv0);

// Returns wanted_disc() if it can be used. Otherwise the player picks one, unless the command line named a disc. Tells the
// player what is wrong with a refused disc. Empty: none.
std::filesystem::path resolve_disc_for_runtime(const std::filesystem::path& configured, const std::string& named,
                                               const PSXTovelV4::GameConfig& title, const char* argv0);

struct DiscImageCheck {
    bool found;           // the image can be opened
    bool header_readable; // and has a file system
    bool id_matches;      // it is the title's
    std::string message;  // for the player; empty when there is nothing to say
};
DiscImageCheck validate_disc_image(const std::filesystem::path& p, const PSXTovelV4::GameConfig& title);
// The same, with a warning to the player. True for any image that can be opened, even if it seems to be the wrong disc.
bool validate_disc_for_launch(const std::filesystem::path& p, const PSXTovelV4::GameConfig& title);

// Returns the file to mount for the one that was chosen. For a track file, this is its cue sheet.
std::filesystem::path normalize_disc_path_for_launch(const std::filesystem::path& p);
std::filesystem::path resolve_persisted_disc_path(const std::filesystem::path& p, const std::filesystem::path& base);

// --- A title's discs ---
// Whether the disc is one of the title's. Always true if the title names no serial, or has no description.
bool is_disc_of_title(const PSXTovelV4::GameConfig& title, const std::filesystem::path& disc);
// The same, but returns everything that is known of the disc; `serial_match` tells whether it is the title's. `over_net`: also
// checks what the title requires for netplay.
PSXTovelV4::DiscIdentity identify_for_title(const PSXTovelV4::GameConfig& title, const std::filesystem::path& disc,
                                            bool over_net = false, bool with_checksum = false, std::stop_token stop = {});
// The serial that the disc should have: its own if the title lists serials, else the title's id. Empty: unknown.
std::string expected_serial_for_disc(const std::filesystem::path& disc, const PSXTovelV4::GameConfig& title);

// Returns the disc's index among the title's discs, or -1. Matches by file name without extension, else by serial. If the
// listed image is missing, also by the number in the name, as in "Game (Disc 2).cue", or by `number` (from 1), the place for
// which the image was chosen.
int roster_index_for_disc(const PSXTovelV4::GameConfig& title, const std::filesystem::path& disc, int number = 0);
// Returns all discs of a title, with `disc` at `index`. Missing ones are looked for beside it: "Game (Disc 2).cue".
std::vector<std::filesystem::path> find_discs_of_title(const std::vector<std::filesystem::path>& roster,
                                                       const std::filesystem::path& disc, int index);
// Returns the title's disc `number`, from 1, or `current` if it is that disc already.
std::filesystem::path resolve_selected_disc(const PSXTovelV4::GameConfig& title, int number,
                                            const std::filesystem::path& current);

// Puts the disc into the drive. False: it can't be mounted, and the player has been told.
bool mount_disc(const std::filesystem::path& disc);
