#include "runtime/media/owner.h"

#include "common/log.h"
#include "common/text.h"
#include "config/game_config.h"
#include "platform/drives.h"
#include "platform/files.h"
#include "runtime/disc/disc_identity.h"
#include "runtime/media/boot_program.h"
#include "runtime/media/disc_choice.h"

#include <algorithm>
#include <cctype>
#include <cstring>

namespace fs = std::filesystem;
using PSXTovelV4::GameConfig;

// Turns text from a title's description into a file name. The name must not lead out of its folder.
static std::string safe_name(std::string text) {
    constexpr size_t LONGEST = 64;
    text = trimmed(text).substr(0, LONGEST);
    for (char& c : text)
        if (!isalnum(u8(c)) && (!strchr("-_. ", c) || (c == '.' && &c == &text[0]))) c = '_';
    return text;
}

// Identifies a disc. The last result is remembered, because many callers ask about the same disc, and searching for a
// serial may read megabytes.
static const PSXTovelV4::DiscIdentity& look_at(const fs::path& disc) {
    static thread_local struct { // one for each thread, because the launcher asks on its own threads
        fs::path disc;
        fs::file_time_type time;
        PSXTovelV4::DiscIdentity identity;
    } s_last;
    std::error_code error;
    if (!can_be_reached(disc)) {
        s_last = {};
        return s_last.identity;
    }
    const fs::file_time_type time = fs::last_write_time(disc, error);
    if (error || disc != s_last.disc || time != s_last.time || !s_last.identity.opened)
        s_last = {disc, time, PSXTovelV4::identify_disc(disc)};
    return s_last.identity;
}

static bool came_with_program(const GameConfig& title) {
    const fs::path folder = program_folder();
    std::error_code ignored;
    return fs::equivalent(title.config_path, folder / "game.toml", ignored) ||
           fs::equivalent(title.config_path, folder / "disc/game.toml", ignored);
}

std::string id_of(const GameConfig& title) {
    return std::string(trimmed(!title.id.empty() || title.disc_serials.empty() ? title.id : title.disc_serials[0]));
}

// Returns whether the title's description names this raw dump. A raw dump can't be identified by its content.
static bool is_named_dump(const GameConfig& title, const fs::path& disc) {
    return !look_at(disc).iso_found && std::ranges::any_of(title.discs, [&](const fs::path& named) {
        return normalize_disc_path_for_launch(named) == disc;
    });
}

const GameConfig& title_for(const GameConfig& title, const fs::path& disc) {
    static const GameConfig UNDESCRIBED;
    return look_at(disc).opened && !is_named_dump(title, disc) && !is_disc_of_title(title, disc) ? UNDESCRIBED : title;
}

// Returns the disc that a game's files are named after. This is the game's first disc, even if the player
// begins with another one.
static fs::path disc_with_name(const GameConfig& title, const fs::path& disc) {
    const int index = roster_index_for_disc(title, disc);
    if (index < 1) return disc;
    const fs::path first = find_discs_of_title(title.discs, disc, index)[0];
    return find_boot_program(first, title.exe_path).file.empty() ? disc : first;
}

static std::string name_of_disc(const fs::path& disc, const BootProgram& program) {
    const PSXTovelV4::DiscIdentity& identity = look_at(disc);
    if (!identity.serial.empty()) return identity.serial;
    return program.file.empty() ? identity.toc_fingerprint.substr(0, 16) : boot_program_fingerprint(program);
}

// The hash distinguishes titles with the same name. Many descriptions start as a copy of the same example.
static std::string name_of_description(const GameConfig& title) {
    return safe_name(title.name) + "-" + sha256_text(title.config_path.string()).substr(0, 8);
}

Owner owner_of(const GameConfig& described, const fs::path& chosen) {
    const GameConfig& title = title_for(described, chosen);
    const bool has_disc = look_at(chosen).opened, is_described = !title.config_path.empty();
    if (!has_disc && !is_described) return {"UNKNOWN", true, ""};
    const fs::path disc = has_disc ? disc_with_name(title, chosen) : chosen;
    const BootProgram program = has_disc ? find_boot_program(disc, title.exe_path) : BootProgram();
    const bool is_bundled = is_own_title(program) || (is_described && came_with_program(title));

    const std::string id = id_of(title);
    if (is_described && !id.empty()) return {safe_name(uppered(id)), is_bundled, has_disc ? name_of_disc(disc, program) : ""};
    if (!has_disc) return {name_of_description(title), is_bundled, ""};
    return {name_of_disc(disc, program), is_bundled, is_described ? name_of_description(title) : ""};
}

fs::path owner_path(const Owner& owner, const fs::path& folder, const std::string& ending) {
    const fs::path place = folder / (owner.name + ending), old = folder / (owner.old_name + ending);
    std::error_code error;
    if (owner.old_name.empty() || !drive_answers(place) || fs::exists(place, error) || !fs::exists(old, error)) return place;
    log_info("copied from the old name: %s -> %s", old.c_str(), place.c_str());
    copy_whole(old, place);
    return place;
}
