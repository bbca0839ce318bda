#include "runtime/host/owner.h"

#include "common/log.h"
#include "common/text.h"
#include "config/game_config.h"
#include "platform/files.h"
#include "runtime/disc/disc_identity.h"
#include "runtime/host/boot_program.h"
#include "runtime/host/disc_choice.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <map>
#include <sstream>

namespace fs = std::filesystem;
using PSXTovelV4::GameConfig;

// What a description says may be anything, and mustn't lead out of a folder.
static std::string safe_name(std::string text) {
    constexpr size_t LONGEST = 64;
    text = trimmed(text).substr(0, LONGEST);
    for (char& c : text)
        if (!isalnum(u8(c)) && (!strchr("-_. ", c) || (c == '.' && &c == &text[0]))) c = '_';
    return text;
}

// Many ask about the same disc, and looking for a serial where there is none means reading megabytes.
static const PSXTovelV4::DiscIdentity& look_at(const fs::path& disc) {
    static struct {
        fs::path disc;
        fs::file_time_type time;
        PSXTovelV4::DiscIdentity identity;
    } s_last;
    std::error_code error;
    const fs::file_time_type time = fs::last_write_time(disc, error);
    if (error || disc != s_last.disc || time != s_last.time) s_last = {disc, time, PSXTovelV4::identify_disc(disc)};
    return s_last.identity;
}

static bool came_with_program(const GameConfig& title) {
    const fs::path folder = program_folder();
    std::error_code ignored;
    return fs::equivalent(title.config_path, folder / "game.toml", ignored) ||
           fs::equivalent(title.config_path, folder / "disc/game.toml", ignored);
}

bool is_disc_of_title(const GameConfig& title, const fs::path& disc) {
    if (title.config_path.empty()) return false;
    const std::string expected = expected_serial_for_disc(disc, title.id);
    if (expected.empty() && !title.disc_serials.empty()) return roster_index_for_disc(title.discs, disc) >= 0;
    if (expected.empty()) return title.id.empty();
    return is_expected_disc(PSXTovelV4::identify_disc(disc, expected), disc);
}

// The player may begin with any of a game's discs; the first one gives the name.
static fs::path disc_with_name(const GameConfig& title, const fs::path& disc) {
    const int index = roster_index_for_disc(title.discs, disc);
    if (index < 1) return disc;
    const fs::path first = discs_at_hand(title.discs, disc, index)[0];
    return find_boot_program(first, title.exe_path).file.empty() ? disc : first;
}

static std::string name_of_disc(const fs::path& disc, const BootProgram& program) {
    const PSXTovelV4::DiscIdentity& identity = look_at(disc);
    if (!identity.serial.empty()) return identity.serial;
    return program.file.empty() ? identity.toc_fingerprint.substr(0, 16) : boot_program_fingerprint(program);
}

// Titles may be called alike: many begin as a copy of the same example.
static std::string name_of_description(const GameConfig& title) {
    return safe_name(title.name) + "-" + sha256_text(title.config_path.string()).substr(0, 8);
}

Owner owner_of(const GameConfig& title, const fs::path& chosen) {
    const bool has_disc = look_at(chosen).opened;
    const bool is_described = !title.config_path.empty() && (!has_disc || is_disc_of_title(title, chosen));
    if (!has_disc && !is_described) return {"UNKNOWN", true, {}};
    const fs::path disc = has_disc && is_described ? disc_with_name(title, chosen) : chosen;
    const BootProgram program = has_disc ? find_boot_program(disc, is_described ? title.exe_path : "") : BootProgram();
    const bool came_along = is_own_title(program) || (is_described && came_with_program(title));

    const std::string id(trimmed(!title.id.empty() || title.disc_serials.empty() ? title.id : title.disc_serials[0]));
    if (is_described && !id.empty()) {
        Owner owner = {safe_name(uppered(id)), came_along, {}};
        const std::string old_name = fs::path(id).filename();
        const bool holds_all_games = old_name.empty() || old_name == "." || old_name == "..";
        if (!holds_all_games) owner.old_names.push_back(old_name);
        if (has_disc) owner.old_names.push_back(name_of_disc(disc, program)); // from when nobody had described it
        return owner;
    }
    if (!has_disc) return {name_of_description(title), came_along, {"game", "UNKNOWN"}};
    Owner owner = {name_of_disc(disc, program), came_along, {"game", "UNKNOWN"}};
    if (is_described) owner.old_names.insert(owner.old_names.begin(), name_of_description(title));
    return owner;
}

// --- Earlier versions ---

static std::vector<fs::path> subfolders(const fs::path& folder) {
    std::vector<fs::path> found;
    std::error_code error, ignored;
    for (fs::directory_iterator at(folder, error), end; !error && at != end; at.increment(error))
        if (at->is_directory(ignored)) found.push_back(at->path());
    return found;
}

// They made a folder for the savestates of each game that they started. From the first start of this version on there will be
// new ones, so that is when their names are written down.
static const std::vector<std::string>& games_played_before(const fs::path& state_folder) {
    static std::map<fs::path, std::vector<std::string>> s_known;
    const auto [known, is_new] = s_known.try_emplace(state_folder);
    std::vector<std::string>& games = known->second;
    if (!is_new) return games;
    constexpr u64 LONGEST = 1 << 20;
    const fs::path states = state_folder / "savestates", list = states / ".played_before";
    std::string text;
    if (read_text_file(list, text, LONGEST) == FileRead::missing) {
        for (const fs::path& bios : subfolders(states))
            for (const fs::path& game : subfolders(bios)) text += game.filename().string() + "\n";
        std::error_code ignored;
        fs::create_directories(states, ignored);
        write_file_atomic(list, text.data(), text.size());
    }
    std::istringstream lines(text);
    for (std::string name; std::getline(lines, name);) games.push_back(name);
    return games;
}

static bool is_shared(const std::string& old_name) { return old_name == "game" || old_name == "UNKNOWN"; }

bool was_played_before(const Owner& owner, const fs::path& state_folder) {
    const std::vector<std::string>& games = games_played_before(state_folder);
    return std::ranges::count(games, owner.name) || std::ranges::any_of(owner.old_names, [&](const std::string& name) {
               return !is_shared(name) && std::ranges::count(games, name);
           });
}

// Whole or not at all. What was shared by several games stays for the others.
static void copy_kept(const fs::path& from, const fs::path& to) {
    const fs::path part = to.string() + ".part";
    std::error_code error;
    fs::remove_all(part, error);
    fs::copy(from, part, fs::copy_options::recursive, error);
    if (!error) fs::rename(part, to, error);
    if (error) fs::remove_all(part, error);
}

void divide_among_games(const fs::path& file, const fs::path& folder, const std::string& ending, const fs::path& state_folder) {
    std::error_code error;
    if (fs::exists(folder, error)) return;
    const fs::path part = folder.string() + ".part"; // all or none
    fs::remove_all(part, error);
    fs::create_directories(part, error);
    if (fs::exists(file, error))
        for (const std::string& game : games_played_before(state_folder))
            if (!fs::copy_file(file, part / (game + ending), fs::copy_options::overwrite_existing, error)) return;
    fs::rename(part, folder, error);
}

fs::path kept_place(const Owner& owner, const fs::path& folder, const std::string& ending, const fs::path& state_folder) {
    const fs::path place = folder / (owner.name + ending);
    std::error_code error;
    if (fs::exists(place, error)) return place;
    for (const std::string& name : owner.old_names) {
        const fs::path old = folder / (name + ending);
        if (!fs::exists(old, error) || (is_shared(name) && !was_played_before(owner, state_folder))) continue;
        log_info("%s", ("found again: " + old.string() + " -> " + place.string()).c_str());
        copy_kept(old, place);
        break;
    }
    return place;
}
