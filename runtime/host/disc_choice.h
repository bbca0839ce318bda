// Which disc image goes into the drive: named on the command line, the title's own, the last one chosen, or picked now.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace PSXTovelV4 {
struct GameConfig;
struct NetplayDiscExpect;
} // namespace PSXTovelV4

// The first usable disc of `cli_disc`, which leaves no others when given, `configured`, the one remembered in disc.cfg,
// and what the player picks. Says what is wrong with those it refuses. Empty: none.
std::filesystem::path resolve_disc_for_runtime(const std::filesystem::path& configured, const std::string& cli_disc,
                                               const std::string& expected_id, const char* argv0);

// The first of them that is there, unchecked and without asking anybody. Empty: none.
std::filesystem::path known_disc(const std::filesystem::path& configured, const std::string& cli_disc, const char* argv0);

struct DiscImageCheck {
    bool found;           // the image can be opened
    bool header_readable; // and has a file system
    bool id_matches;      // it is the expected game, or any would do
    std::string message;  // for the player; empty when all is well
};
DiscImageCheck validate_disc_image(const std::filesystem::path& p, const std::string& expected_id);
// Tells the player. A disc that can be read will do, even if it seems the wrong one.
bool validate_disc_for_launch(const std::filesystem::path& p, const std::string& expected_id);

// The file to mount for a chosen one: the cue sheet of a track, say.
std::filesystem::path normalize_disc_path_for_launch(const std::filesystem::path& p);
std::filesystem::path resolve_persisted_disc_path(const std::filesystem::path& p, const std::filesystem::path& base);

// --- Titles with several discs. A player's own image is known by its file name, whatever its kind ---
// The serials that belong to them; another image may then carry any. Without serials all are the one expected game.
void set_disc_serials(const std::vector<std::filesystem::path>& discs, const std::vector<std::string>& serials);
std::string expected_serial_for_disc(const std::filesystem::path& disc, const std::string& expected_id);
int roster_index_for_disc(const std::vector<std::filesystem::path>& roster,
                          const std::filesystem::path& disc); // from 0; -1: none of them
// What everyone's copy of that disc must be like before the title is played over the net.
PSXTovelV4::NetplayDiscExpect netplay_expect_for_disc(const PSXTovelV4::GameConfig& title, const std::filesystem::path& disc);
// The disc of that number, from 1; `current` stays when it is that one.
std::filesystem::path resolve_selected_disc(const std::vector<std::filesystem::path>& roster, int number,
                                            const std::filesystem::path& current);

// Puts the disc into the drive. False: it wouldn't go in, and the player knows.
bool mount_disc(const std::filesystem::path& disc);
