#include "config/user_settings.h"

#include "common/text.h"
#include "common/toml_text.h"
#include "config/host_paths.h"
#include "config/setting_forms.h"
#include "platform/files.h"

#include <fmt/format.h>

namespace fs = std::filesystem;

namespace PSXTovelV4 {

using namespace settings_file;

namespace {

// --- Reading and writing the file ---

class Reader {
public:
    explicit Reader(const toml::value& root) : root_(root) {}
    TomlRemarks remarks;

    void table(const char* name) {
        name_ = name;
        table_ = root_.contains(name) ? &root_.at(name) : nullptr;
        if (!table_) return;
        remarks.mark_known(*table_);
        if (table_->is_table()) return;
        remarks.report_invalid(name, *table_, "a table");
        table_ = nullptr;
    }
    template <typename T> void row(const std::string& text, Setting<T>& setting, const Form<T>& form) {
        const std::string key = text.substr(0, text.find(' '));
        if (!table_ || !table_->contains(key)) return;
        const toml::value& written = table_->at(key);
        remarks.mark_known(written);
        if (written.is_string() && toml::get<std::string>(written).empty()) return; // an empty text counts as missing
        T read = setting;
        const bool is_usable = form.read(written, read);
        if (!is_usable || (form.is_meant && !form.is_meant(written)))
            remarks.report_invalid(name_ + '.' + key, written, form.should_be());
        if (is_usable) setting.choose(read);
    }
    template <typename T> void old_row(const std::string& key, Setting<T>& setting, const Form<T>& form) {
        row(key, setting, form);
    }

private:
    const toml::value& root_;
    const toml::value* table_ = nullptr;
    std::string name_; // name of the current table
};

class Writer {
public:
    // The heading of `first_table` is written even if the table is empty.
    Writer(fs::path folder, const std::string& first_table) : folder_(std::move(folder)), written_table_(first_table) {
        if (!first_table.empty()) text += "\n[" + first_table + "]\n";
    }
    std::string text = "# psxtovel user settings - written by the launcher. Safe to hand-edit.\n"
                       "# Overrides the bundled game.toml; the command line overrides this file.\n";

    void table(const char* name) { table_ = name; }
    template <typename T> void row(const std::string& begin, const Setting<T>& setting, const Form<T>& form) {
        if (!setting.is_chosen) return;
        std::string written;
        if constexpr (std::is_same_v<T, fs::path>)
            written = form.write(relative_to_folder(setting, folder_));
        else
            written = form.write(setting);
        if (!is_utf8(written)) return; // invalid UTF-8 would make the whole file invalid
        if (table_ != written_table_) text += fmt::format("\n[{}]\n", table_);
        written_table_ = table_;
        text += begin + written + '\n';
    }
    template <typename T> void old_row(const std::string&, const Setting<T>&, const Form<T>&) {}

private:
    fs::path folder_;
    std::string table_, written_table_;
};

} // namespace

UserSettings load_user_settings(const fs::path& path, const UserSettings& usual, std::vector<std::string>* remarks) {
    constexpr u64 MOST_BYTES = 1 << 20;
    UserSettings settings = usual;
    std::string text;
    const FileRead result = read_text_file(path.string(), text, MOST_BYTES, &settings.unreadable);
    if (result == FileRead::missing) return usual;
    if (result == FileRead::failed) return settings;
    try {
        const toml::value root = parse_toml(text, path.string());
        Reader reader(root);
        every_setting(reader, settings);
        if (remarks) *remarks = reader.remarks.of(root);
    } catch (const std::exception& error) {
        if (remarks) *remarks = {error.what()};
        settings = usual;
        settings.syntax_error = true;
        return settings;
    }
    if (settings.shared_deadzone.is_chosen)
        for (Setting<int>& deadzone : settings.deadzone)
            if (!deadzone.is_chosen) deadzone = settings.shared_deadzone;
    return settings;
}

static bool write_settings(const fs::path& path, UserSettings settings, Writer writer, std::string* error) {
    every_setting(writer, settings);
    std::error_code ignored;
    fs::create_directories(path.parent_path(), ignored);
    return write_file_atomic(path.string(), writer.text.data(), writer.text.size(), error);
}

bool save_user_settings(const fs::path& path, const UserSettings& settings, std::string* error) {
    UserSettings written = settings;
    written.player_name.is_chosen &= !written.player_name.value.empty();
    written.lobby_url.is_chosen &= !written.lobby_url.value.empty();
    return write_settings(path, written, Writer(path.parent_path(), "video"), error);
}

static bool save_game_settings(const fs::path& path, const UserSettings& settings, std::string* error) {
    return write_settings(path, settings, Writer(path.parent_path().parent_path(), ""), error);
}

using SaveSettings = bool (*)(const fs::path& path, const UserSettings& settings, std::string* error);
static std::string change_file(const fs::path& path, const std::function<void(UserSettings&)>& change, SaveSettings save) {
    const UserSettings before = load_user_settings(path);
    UserSettings settings = before;
    change(settings);
    if (settings == before) return "";
    if (before.syntax_error) return path.string() + " has a TOML syntax error";
    std::string error = before.unreadable;
    if (!before.is_locked()) save(path, settings, &error);
    return error;
}

std::string change_user_settings(const SettingsFiles& files, const std::function<void(UserSettings&)>& change) {
    if (files.game.empty()) return change_file(files.common, change, save_user_settings);
    const auto for_all = [&](UserSettings& settings) {
        const GameSettings of_other_title = settings;
        change(settings);
        static_cast<GameSettings&>(settings) = of_other_title;
    };
    const auto for_game = [&](UserSettings& settings) {
        UserSettings changed = settings;
        change(changed);
        static_cast<GameSettings&>(settings) = changed;
    };
    const std::string error = change_file(files.common, for_all, save_user_settings);
    const std::string error_of_game = change_file(files.game, for_game, save_game_settings);
    return error.empty() ? error_of_game : error;
}

} // namespace PSXTovelV4
