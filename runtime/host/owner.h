// Whose is it: the name under which everything lies that is kept for one game, such as settings, savestates and mods.
#pragma once

#include <filesystem>
#include <string>

namespace PSXTovelV4 {
struct GameConfig;
}

struct Owner {
    std::string name; // never empty, and safe as that of a file or folder
    // The title that the program comes with: where others have files and folders of their own, its things lie in the common
    // place.
    bool came_along = false;
    // Its things may still lie under this name: from when nobody had described the game, or its disc was away. Empty: no other.
    std::string old_name;
};

// By the title's id, else by the disc, else by the description's name and place. Nobody needs to have described the game: then
// `title` has no config_path. A disc that isn't there counts as none.
Owner owner_of(const PSXTovelV4::GameConfig& title, const std::filesystem::path& disc);

// The title's id, else the serial of its first disc. May be empty.
std::string id_of(const PSXTovelV4::GameConfig& title);

// The title, or with another game's disc one of which nothing is known: speeds and places in the code don't hold for that.
const PSXTovelV4::GameConfig& title_for(const PSXTovelV4::GameConfig& title, const std::filesystem::path& disc);

// Where something of the owner's lies: `folder`/NAME and the ending. Until it is there, what lies under the old name comes there.
std::filesystem::path kept_place(const Owner& owner, const std::filesystem::path& folder, const std::string& ending);
