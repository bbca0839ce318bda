// The settings that each game has for itself: where they are stored, and how to switch to those of another game.
#include "runtime/host/program/start_steps.h"

#include "common/log.h"
#include "config/host_paths.h"
#include "config/remembered.h"
#include "platform/drives.h"
#include "platform/files.h"
#include "runtime/media/disc_choice.h"
#include "runtime/window/message_boxes.h"

#include <algorithm>

namespace fs = std::filesystem;
using PSXTovelV4::GameSettings;
using PSXTovelV4::SettingsFiles;
using PSXTovelV4::UserSettings;

constexpr char GAMES[] = "games";

SettingsFiles settings_files(const Start& start) {
    const fs::path folder = exe_dir_from_argv(start.argv[0]);
    if (start.owner.is_bundled) return {folder / "settings.toml", {}};
    return {folder / "settings.toml", owner_path(start.owner, folder / GAMES, ".toml")};
}

// --- Reading ---

// Renames the file, so that the next save doesn't overwrite what can still be repaired.
static void set_broken_file_aside(const fs::path& file) {
    const std::string name = file.filename().string();
    const std::string aside = set_file_aside(file);
    const std::string place =
        aside.empty() ? "The broken file was left at:\n" + file.string() : "The broken file was preserved as:\n" + aside;
    const bool is_games = file.parent_path().filename() == GAMES;
    const std::string settings =
        is_games ? "disc, memory cards, controller type and language" : "renderer, BIOS/disc paths, everything";
    launcher_warning(
        "Settings file ignored",
        name + " has a TOML syntax error, so ALL settings in it were ignored this run (" + settings + ").\n\n" + place +
            "\n\nFix the syntax error and restore the file, or set your options again from the launcher (a fresh " + name +
            " will be written).");
}

UserSettings read_settings_file(const fs::path& file, const UserSettings& usual) {
    std::vector<std::string> remarks;
    const UserSettings settings = load_user_settings(file, usual, &remarks);
    for (const std::string& remark : remarks) log_warn("%s: %s", file.c_str(), remark.c_str());
    if (settings.syntax_error) set_broken_file_aside(file);
    if (!settings.unreadable.empty())
        launcher_warning("Settings file ignored",
                         file.filename().string() +
                             " can't be read. Its settings are ignored for this run, and changes won't be "
                             "saved:\n\n" +
                             settings.unreadable);
    return settings;
}

// --- A disc chosen in place of the described one ---

// Returns the file that remembers the chosen disc. Its name doesn't depend on the disc, which isn't known yet. disc.cfg is for
// the title that starts without --game.
static fs::path disc_memory(const Start& start) {
    const Owner owner = owner_of(start.title, "");
    return start.args.game.empty() || owner.is_bundled ? fs::path("disc.cfg") : fs::path(GAMES) / (owner.name + ".cfg");
}

static bool lacks_described_disc(const Start& start) {
    return start.title.discs.empty() || !can_be_reached(start.title.discs[0]);
}

void find_remembered_disc(Start& start) {
    if (start.title.config_path.empty() || !lacks_described_disc(start)) return;
    const fs::path last = resolve_persisted_disc_path(remembered_path(disc_memory(start)), exe_dir_from_argv(start.argv[0]));
    if (can_be_reached(last) && is_disc_of_title(start.title, last)) start.choices.disc = last;
}

std::string keep_disc_choice(const Start& start, const fs::path& disc) {
    if (start.title.config_path.empty()) return ""; // without a title, a stored path would only mislead the next start
    if (lacks_described_disc(start)) remember_paths(disc_memory(start), {disc});
    return change_user_settings(settings_files(start), [&](GameSettings& settings) { settings.disc_path.choose(disc); });
}

// --- Switching to another game ---

void take_game_settings(Start& start, const fs::path& disc) {
    start.owner = owner_of(start.title, disc);
    const SettingsFiles files = settings_files(start);
    GameSettings& settings = start.settings;
    if (files.game.empty()) {
        settings = load_user_settings(files.common, start.usual);
    } else {
        UserSettings own = read_settings_file(files.game, start.usual);
        settings = own;
        static_cast<GameSettings&>(own) = start.usual;
        if (!own.is_locked() && own != start.usual)
            log_warn("%s: only disc, memory cards, controller type and language can be set per game; all other settings belong "
                     "in %s",
                     files.game.c_str(), files.common.c_str());
    }

    if (!start.args.memcard_dir.empty()) { // the cards in that folder are used instead
        settings.memcard_card1.value.clear();
        settings.memcard_card2.value.clear();
    }
    const auto& languages = start.title.runtime.languages;
    const auto is_offered = [&](const auto& language) { return language.code == settings.language.value; };
    if (languages.empty() || std::ranges::any_of(languages, is_offered)) return;
    settings.language = start.usual.language;
    // The launcher only knows the title's list, and shows its first language for any other.
    if (std::ranges::none_of(languages, is_offered)) settings.language.value = languages[0].code;
}
