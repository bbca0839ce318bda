// Which disc image goes into the drive: named on the command line, the title's own or the one chosen for it, or picked now.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace PSXTovelV4 {
struct DiscIdentity;
struct GameConfig;
struct NetplayDiscExpect;
} // namespace PSXTovelV4

// The disc that is asked for, there or not: `named` on the command line, else `configured`. Empty: none.
std::filesystem::path wanted_disc(const std::filesystem::path& configured, const std::string& named, const char* argv0);

// That one if it can be used, else what the player picks; but who named one wants no other. Says what is wrong with those it
// refuses. Empty: none.
std::filesystem::path resolve_disc_for_runtime(const std::filesystem::path& configured, const std::string& named,
                                               const std::string& expected_id, const char* argv0);

struct DiscImageCheck {
    bool found;           // the image can be opened
    bool header_readable; // and has a file system
    bool id_matches;      // it is the expected game, or any would do
    std::string message;  // for the player; empty when all is well
    std::string cut;      // how much of the disc the image lacks; empty: nothing
};
DiscImageCheck validate_disc_image(const std::filesystem::path& p, const std::string& expected_id);
// Tells the player. A disc that can be read will do, even if it seems the wrong one.
bool validate_disc_for_launch(const std::filesystem::path& p, const std::string& expected_id);

// Whether it is the one that `disc` was held against. Without a serial of its own, a disc is known by the title's program on it.
bool is_expected_disc(const PSXTovelV4::DiscIdentity& disc, const std::filesystem::path& p);

// The file to mount for a chosen one: the cue sheet of a track, say.
std::filesystem::path normalize_disc_path_for_launch(const std::filesystem::path& p);
std::filesystem::path resolve_persisted_disc_path(const std::filesystem::path& p, const std::filesystem::path& base);

// --- Titles with several discs. A player's own image is known by its file name, whatever its kind, else by its serial,
// else by the number in its name, as in "Game (Disc 2).cue" ---
// The serials that belong to them; another image may then carry any. Without serials all are the one expected game.
// `program` is the title's.
void set_disc_serials(const std::vector<std::filesystem::path>& discs, const std::vector<std::string>& serials,
                      const std::filesystem::path& program);
std::string expected_serial_for_disc(const std::filesystem::path& disc, const std::string& expected_id);
// From 0; -1: none of them. One that was chosen as disc `number`, from 1, stands for that one where it isn't there.
int roster_index_for_disc(const std::vector<std::filesystem::path>& roster, const std::filesystem::path& disc, int number = 0);
// All of them, for a player who has `disc` as the one at `index`. What isn't there may lie beside that one: "Game (Disc 2).cue".
std::vector<std::filesystem::path> discs_at_hand(const std::vector<std::filesystem::path>& roster,
                                                 const std::filesystem::path& disc, int index);
// What everyone's copy of that disc must be like before the title is played over the net.
PSXTovelV4::NetplayDiscExpect netplay_expect_for_disc(const PSXTovelV4::GameConfig& title, const std::filesystem::path& disc);
// The disc of that number, from 1; `current` stays when it is that one.
std::filesystem::path resolve_selected_disc(const std::vector<std::filesystem::path>& roster, int number,
                                            const std::filesystem::path& current);

// Puts the disc into the drive. False: it wouldn't go in, and the player knows.
bool mount_disc(const std::filesystem::path& disc);
