#include "config/user_settings_local.h"

#include "common/toml_text.h"
#include "config/host_paths.h"
#include "platform/files.h"

namespace fs = std::filesystem;

namespace PSXTovelV4 {

using namespace settings_file;

namespace {

// --- The file's two sides ---

class Reader {
public:
    explicit Reader(const toml::value& root) : m_root(root) {}
    void table(const char* name) { m_table = m_root.contains(name) && m_root.at(name).is_table() ? &m_root.at(name) : nullptr; }
    template <typename T> void row(const std::string& text, bool& has, T& value, const Form<T>& form) {
        const std::string key = text.substr(0, text.find(' '));
        T read = value;
        if (!m_table || !m_table->contains(key) || !form.read(m_table->at(key), read)) return;
        value = read;
        has = true;
    }
    template <typename T> void old_row(const std::string& key, bool& has, T& value, const Form<T>& form) {
        row(key, has, value, form);
    }

private:
    const toml::value& m_root;
    const toml::value* m_table = nullptr;
};

class Writer {
public:
    explicit Writer(fs::path folder) : m_folder(std::move(folder)) {}
    std::string text = "# psxtovel user settings - written by the launcher. Safe to hand-edit.\n"
                       "# Overrides the bundled game.toml; the command line overrides this file.\n"
                       "\n[video]\n";

    void table(const char* name) { m_table = name; }
    template <typename T> void row(const std::string& begin, bool has, const T& value, const Form<T>& form) {
        if (!has) return;
        std::string written;
        if constexpr (std::is_same_v<T, fs::path>)
            written = form.write(relative_to_folder(value, m_folder));
        else
            written = form.write(value);
        if (!is_utf8(written)) return; // it would spoil the whole file
        if (m_table != m_written_table) text += fmt::format("\n[{}]\n", m_table);
        m_written_table = m_table;
        text += begin + written + '\n';
    }
    template <typename T> void old_row(const std::string&, bool, const T&, const Form<T>&) {}

private:
    fs::path m_folder;
    std::string m_table, m_written_table = "video";
};

} // namespace

UserSettings load_user_settings(const fs::path& path, const UserSettings& usual) {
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
    } catch (const std::exception&) {
        settings = usual;
        settings.syntax_error = true;
        return settings;
    }
    for (int i = 0; i < SETTINGS_PLAYERS && settings.has_shared_deadzone; i++) {
        if (settings.has_deadzone[i]) continue;
        settings.has_deadzone[i] = true;
        settings.deadzone[i] = settings.shared_deadzone;
    }
    return settings;
}

bool save_user_settings(const fs::path& path, const UserSettings& settings, std::string* error) {
    UserSettings written = settings;
    written.has_player_name &= !written.player_name.empty();
    written.has_lobby_url &= !written.lobby_url.empty();
    if (written.has_deadzone[0]) { // older versions know only one
        written.has_shared_deadzone = true;
        written.shared_deadzone = written.deadzone[0];
    }
    Writer writer(path.parent_path());
    every_setting(writer, written);
    std::error_code ignored;
    fs::create_directories(path.parent_path(), ignored);
    return write_file_atomic(path.string(), writer.text.data(), writer.text.size(), error);
}

std::string change_user_settings(const fs::path& path, const std::function<void(UserSettings&)>& change) {
    const UserSettings before = load_user_settings(path);
    UserSettings settings = before;
    change(settings);
    if (settings == before) return "";
    if (before.syntax_error) return path.string() + " has a TOML syntax error";
    std::string error = before.unreadable;
    if (!before.is_locked()) save_user_settings(path, settings, &error);
    return error;
}

} // namespace PSXTovelV4
