// The name under which everything is stored that belongs to one game, such as settings, savestates and mods.
#pragma once

#include <filesystem>
#include <string>

namespace PSXTovelV4 {
struct GameConfig;
}

struct Owner {
    std::string name; // never empty, and safe as a file name
    // True for the title that comes with the program. Its files are in the common place, where other games have files and
    // folders of their own.
    bool is_bundled = false;
    // Files may still have this name, from when the game had no description or its disc was missing. Empty: none.
    std::string old_name;
};

// Named after the title's id, else after the disc, else after the description's name and path. Without a description, `title`
// has no config_path. A missing disc counts as none.
Owner owner_of(const PSXTovelV4::GameConfig& title, const std::filesystem::path& disc);

// The title's id, else the serial of its first disc. May be empty.
std::string id_of(const PSXTovelV4::GameConfig& title);

// Returns `title`, or an empty description if `disc` is another game's, to which the title's speeds and addresses don't apply.
const PSXTovelV4::GameConfig& title_for(const PSXTovelV4::GameConfig& title, const std::filesystem::path& disc);

// Returns the path of a file or folder of the owner's: `folder`/NAME and the ending. If it doesn't exist yet, one with the old
// name is copied there.
std::filesystem::path owner_path(const Owner& owner, const std::filesystem::path& folder, const std::string& ending);
