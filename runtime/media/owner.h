// Determines the name under which everything that belongs to one game is stored, such as settings, savestates and mods.
#pragma once

#include <filesystem>
#include <string>

namespace PSXTovelV4 {
struct GameConfig;
}

struct Owner {
    std::string name; // never empty, and safe as a file name
    // True for the title that comes with the program. Its files are stored directly in the common folder, where other games
    // have files and folders of their own.
    bool is_bundled = false;
    // A name that existing files may still have, from a time when the game had no description or its disc
    // was missing. May be empty.
    std::string old_name;
};

// Returns the owner for a title and a disc. The name comes from the title's id, or else from the disc, or else from the name
// and path of the description. If there is no description, `title` has an empty config_path. A missing disc counts as no disc.
Owner owner_of(const PSXTovelV4::GameConfig& title, const std::filesystem::path& disc);

// Returns the title's id, or else the serial of its first disc. May return "".
std::string id_of(const PSXTovelV4::GameConfig& title);

// Returns `title` if the disc belongs to it. Otherwise returns an empty description, because the title's speeds and addresses
// don't apply to another game.
const PSXTovelV4::GameConfig& title_for(const PSXTovelV4::GameConfig& title, const std::filesystem::path& disc);

// Returns the path `folder`/NAME plus `ending`, for a file or folder of this owner. If it doesn't exist yet but one with the
// old name does, the old one is copied there.
std::filesystem::path owner_path(const Owner& owner, const std::filesystem::path& folder, const std::string& ending);
