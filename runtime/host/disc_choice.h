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

// The disc that is asked for, there or not: `named` on the command line, else `configured`. Empty: none.
std::filesystem::path wanted_disc(const std::filesystem::path& configured, const std::string& named, const char* argv0);

// That one if it can be used, else what the player picks; but who named one wants no other. Says what is wrong with those it
// refuses. Empty: none.
std::filesystem::path resolve_disc_for_runtime(const std::filesystem::path& configured, const std::string& named,
                                               const PSXTovelV4::GameConfig& title, const char* argv0);

struct DiscImageCheck {
    bool found;           // the image can be opened
    bool header_readable; // and has a file system
    bool id_matches;      // it is the title's
    std::string message;  // for the player; empty when there is nothing to say
};
DiscImageCheck validate_disc_image(const std::filesystem::path& p, const PSXTovelV4::GameConfig& title);
// Tells the player. A disc that can be read will do, even if it seems the wrong one.
bool validate_disc_for_launch(const std::filesystem::path& p, const PSXTovelV4::GameConfig& title);

// The file to mount for a chosen one: the cue sheet of a track, say.
std::filesystem::path normalize_disc_path_for_launch(const std::filesystem::path& p);
std::filesystem::path resolve_persisted_disc_path(const std::filesystem::path& p, const std::filesystem::path& base);

// --- A title's discs ---
// Whether it is one of them. Any is, where the title names no serial, or nobody has described one.
bool is_disc_of_title(const PSXTovelV4::GameConfig& title, const std::filesystem::path& disc);
// The same with all that the disc tells: `serial_match` is the answer. `over_net`: it also has to be like everyone's.
PSXTovelV4::DiscIdentity identify_for_title(const PSXTovelV4::GameConfig& title, const std::filesystem::path& disc,
                                            bool over_net = false, bool with_checksum = false, std::stop_token stop = {});
// What it must carry: its own serial, of those that the title lists, else the title's id. Empty: it isn't known by that.
std::string expected_serial_for_disc(const std::filesystem::path& disc, const PSXTovelV4::GameConfig& title);

// Which of several it is, from 0; -1: none. A player's own image is known by its file name, whatever its kind, else by its serial,
// else by the number in its name, as in "Game (Disc 2).cue". One that was chosen as disc `number`, from 1, stands for that one
// where it isn't there.
int roster_index_for_disc(const PSXTovelV4::GameConfig& title, const std::filesystem::path& disc, int number = 0);
// All of them, for a player who has `disc` as the one at `index`. What isn't there may lie beside that one: "Game (Disc 2).cue".
std::vector<std::filesystem::path> discs_at_hand(const std::vector<std::filesystem::path>& roster,
                                                 const std::filesystem::path& disc, int index);
// The disc of that number, from 1; `current` stays when it is that one.
std::filesystem::path resolve_selected_disc(const PSXTovelV4::GameConfig& title, int number,
                                            const std::filesystem::path& current);

// Puts the disc into the drive. False: it wouldn't go in, and the player knows.
bool mount_disc(const std::filesystem::path& disc);
