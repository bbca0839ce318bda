#include "config/user_settings.h"

#include "common/text.h"
#include "common/toml_text.h"
#include "config/host_paths.h"
#include "config/names.h"
#include "config/runtime_config.h"
#include "config/values.h"
#include "platform/files.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>

namespace fs = std::filesystem;

namespace PSXTovelV4 {
namespace {

// --- How a value stands in the file ---

// read: false when the value isn't what it should be.
template <typename T> struct Form {
    bool (*read)(const toml::value& in, T& out);
    std::string (*write)(const T& value);
};

std::string quoted(const std::string& text) {
    std::string out = "\"";
    for (const char c : text) {
        if (c == '"' || c == '\\') out += '\\';
        if (u8(c) < 0x20 || c == 0x7F)
            out += fmt::format("\\u{:04X}", int(c));
        else
            out += c;
    }
    return out + '"';
}

constexpr Form<bool> SWITCH = {
    [](const toml::value& in, bool& out) { return in.is_boolean() && (out = in.as_boolean(), true); },
    [](const bool& value) { return std::string(value ? "true" : "false"); }};

std::string write_integer(const int& value) { return std::to_string(value); }

template <i64 LOW, i64 HIGH> bool read_range(const toml::value& in, int& out) {
    if (!in.is_integer() || in.as_integer() < LOW || in.as_integer() > HIGH) return false;
    out = int(in.as_integer());
    return true;
}
template <i64 LOW, i64 HIGH> constexpr Form<int> RANGE = {read_range<LOW, HIGH>, write_integer};

constexpr Form<int> CHORD = RANGE<0, HOTKEY_CHORD_MAX>;
constexpr Form<int> DEADZONE = RANGE<0, 32767>;
constexpr Form<int> FRAMES = RANGE<0, 60>;

bool read_number(const toml::value& in, double& out) {
    if (!in.is_integer() && !in.is_floating()) return false;
    out = in.is_integer() ? double(in.as_integer()) : in.as_floating();
    return true;
}
std::string write_number(const double& value) { return fmt::format("{:g}", value); }
constexpr Form<double> NUMBER = {read_number, write_number};

bool read_text(const toml::value& in, std::string& out) {
    if (!in.is_string() || toml::get<std::string>(in).empty()) return false;
    out = toml::get<std::string>(in);
    return true;
}
constexpr Form<std::string> TEXT = {read_text, quoted};

constexpr Form<fs::path> PATH = {[](const toml::value& in, fs::path& out) {
                                     std::string text;
                                     return read_text(in, text) && (out = text, true);
                                 },
                                 [](const fs::path& path) { return quoted(path.generic_string()); }};

// --- Words for numbers. The first is written for numbers without one ---

struct Word {
    const char* text;
    int number;
};
constexpr Word RENDERERS[] = {{RENDERER_NAMES[0], 0}, {RENDERER_NAMES[1], 1}, {RENDERER_NAMES[2], 2}};
constexpr Word VSYNC_MODES[] = {{"on", 1}, {"vsync", 1}, {"immediate", 0}, {"off", 0}, {"vrr", 2}, {"adaptive", -1}};
constexpr Word FAST_FORWARD_MODES[] = {{"hold", 0}, {"toggle", 1}};

template <const auto& WORDS, typename T> bool read_word(const toml::value& in, T& out) {
    std::string text;
    if (!read_text(in, text)) return false;
    for (const Word& word : WORDS)
        if (text == word.text) return out = T(word.number), true;
    return false;
}
template <const auto& WORDS, typename T> std::string write_word(const T& value) {
    for (const Word& word : WORDS)
        if (word.number == std::max(int(value), -1)) return quoted(word.text);
    return quoted(WORDS[0].text);
}
template <const auto& WORDS, typename T = int> constexpr Form<T> WORD = {read_word<WORDS, T>, write_word<WORDS, T>};

constexpr Form<int> PAD_MODE = {[](const toml::value& in, int& out) {
                                    if (!in.is_string()) return false;
                                    out = pad_mode_from_settings_string(toml::get<std::string>(in), 1);
                                    return true;
                                },
                                [](const int& mode) { return quoted(pad_mode_to_string(mode)); }};

constexpr Form<std::string> TIMING_MODE = {
    [](const toml::value& in, std::string& out) {
        std::string text;
        if (!read_text(in, text)) return false;
        text = lowered(text);
        for (const char* word : {"stock", "off", "medium", "permissive", "easy", "custom"})
            if (text == word) return out = text, true;
        return false;
    },
    quoted};

// --- Numbers with rules of their own ---

constexpr Form<int> FULLSCREEN = {[](const toml::value& in, int& out) {
                                      if (in.is_boolean()) return out = in.as_boolean(), true; // older files
                                      if (!in.is_integer()) return false;
                                      if (!read_range<0, 2>(in, out)) out = 0;
                                      return true;
                                  },
                                  write_integer};

constexpr Form<int> INTERPOLATION_FPS = {
    [](const toml::value& in, int& out) { return read_range<0, 0x7FFFFFFF>(in, out) && (out == 0 || out >= 90); },
    write_integer};

constexpr Form<int> RESOLUTION = {[](const toml::value& in, int& out) {
                                      std::string text;
                                      return read_text(in, text) && psx_ir_parse(text.c_str(), &out);
                                  },
                                  [](const int& lines) {
                                      for (const PsxIrPreset& preset : k_psx_ir_presets)
                                          if (preset.lines == lines) return quoted(preset.token);
                                      return quoted(std::to_string(lines));
                                  }};

constexpr Form<int> DISC_NUMBER = {[](const toml::value& in, int& out) {
                                       if (!in.is_integer()) return false;
                                       out = int(std::clamp<i64>(in.as_integer(), 1, 0x7FFFFFFF));
                                       return true;
                                   },
                                   write_integer};

constexpr Form<std::string> ASPECT = {[](const toml::value& in, std::string& out) {
                                          int width, height;
                                          return read_text(in, out) && parse_aspect_ratio(out, &width, &height);
                                      },
                                      quoted};

double one_decimal(double value) { return std::floor(value * 10 + 0.5) / 10; }
constexpr Form<double> SPEED = {[](const toml::value& in, double& out) {
                                    double value;
                                    if (!read_number(in, value) || !(value >= 1 && value <= 5)) return false;
                                    out = one_decimal(value);
                                    return true;
                                },
                                [](const double& value) {
                                    constexpr double USUAL = 4;
                                    return write_number(std::isfinite(value) ? one_decimal(std::clamp(value, 1.0, 5.0))
                                                                             : USUAL);
                                }};

// --- The file's two sides. A row's text is how it begins in the file: the key, and how far it is moved ---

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

// --- Every setting, in the file's order ---

template <typename File> void video(File& file, UserSettings& s) {
    file.table("video");
    file.row("renderer          = ", s.has_renderer, s.renderer, WORD<RENDERERS>);
    file.row("window_width      = ", s.has_window_width, s.window_width, RANGE<640, 7680>);
    file.row("fov_scale         = ", s.has_fov_scale, s.fov_scale, NUMBER);
    file.row("auto_skip_fmv     = ", s.has_auto_skip_fmv, s.auto_skip_fmv, SWITCH);
    file.old_row("turbo_loads", s.has_turbo_loads, s.turbo_loads, SWITCH);
    file.row("fast_boot         = ", s.has_fast_boot, s.fast_boot, SWITCH);
    file.row("bios_hle          = ", s.has_bios_hle, s.bios_hle, SWITCH);
    file.row("fullscreen        = ", s.has_fullscreen, s.fullscreen, FULLSCREEN);
    file.row("low_latency_input = ", s.has_low_latency_input, s.low_latency_input, SWITCH);
    file.row("render_thread = ", s.has_render_thread, s.render_thread, SWITCH);
    file.row("present_thread = ", s.has_present_thread, s.present_thread, SWITCH);
    file.row("frame_generation = ", s.has_frame_generation, s.frame_generation, SWITCH);
    file.row("vsync             = ", s.has_vsync, s.vsync, WORD<VSYNC_MODES>);
    file.row("frame_interpolation = ", s.has_frame_interpolation, s.frame_interpolation, SWITCH);
    file.row("frame_interpolation_fps = ", s.has_frame_interpolation_fps, s.frame_interpolation_fps, INTERPOLATION_FPS);
    file.row("internal_resolution = ", s.has_internal_resolution, s.internal_resolution, RESOLUTION);
    std::string aspect = fmt::format("{}:{}", s.aspect_w, s.aspect_h);
    file.row("aspect_ratio      = ", s.has_aspect_ratio, aspect, ASPECT);
    parse_aspect_ratio(aspect, &s.aspect_w, &s.aspect_h);
    file.row("adaptive_view     = ", s.has_adaptive_view, s.adaptive_view, SWITCH);
}

template <typename File> void hotkeys(File& file, UserSettings& s) {
    file.table("hotkeys");
    file.row("rewind_pad = ", s.has_rewind_pad, s.rewind_pad, CHORD);
    file.row("save_state_menu_pad = ", s.has_save_state_menu_pad, s.save_state_menu_pad, CHORD);
    file.row("fast_forward_speed = ", s.has_fast_forward_speed, s.fast_forward_speed, SPEED);
    file.row("fast_forward_mode = ", s.has_fast_forward_mode, s.fast_forward_mode, WORD<FAST_FORWARD_MODES, u8>);
    file.row("fast_forward_pad = ", s.has_fast_forward_pad, s.fast_forward_pad, CHORD);
    file.row("fast_forward_toggle_pad = ", s.has_fast_forward_toggle_pad, s.fast_forward_toggle_pad, CHORD);
}

template <typename File> void media(File& file, UserSettings& s) {
    file.table("bios");
    file.row("path = ", s.has_bios_path, s.bios_path, PATH);
    file.table("disc");
    file.row("path = ", s.has_disc_path, s.disc_path, PATH);
    file.row("selected = ", s.has_disc_selected, s.disc_selected, DISC_NUMBER);
    file.table("memcard");
    file.row("dir     = ", s.has_memcard_dir, s.memcard_dir, PATH);
    file.row("card1   = ", s.has_memcard_card1, s.memcard_card1, PATH);
    file.row("card2   = ", s.has_memcard_card2, s.memcard_card2, PATH);
    file.row("enable1 = ", s.has_memcard_enable1, s.memcard_enable1, SWITCH);
    file.row("enable2 = ", s.has_memcard_enable2, s.memcard_enable2, SWITCH);
}

template <typename File> void controllers(File& file, UserSettings& s) {
    file.table("controller");
    for (int i = 0; i < SETTINGS_PLAYERS; i++) {
        const std::string player = fmt::format("p{}_", i + 1);
        file.row(player + "device = ", s.has_device[i], s.device[i], TEXT);
        bool analog = false, has_analog = false;
        file.old_row(player + "analog", has_analog, analog, SWITCH);
        if (has_analog) s.has_pad_mode[i] = true, s.pad_mode[i] = analog ? PLAYER_ANALOG : PLAYER_DIGITAL;
        file.row(player + "mode   = ", s.has_pad_mode[i], s.pad_mode[i], PAD_MODE);
        file.row(player + "deadzone = ", s.has_deadzone[i], s.deadzone[i], DEADZONE);
    }
    file.row("multitap  = ", s.has_multitap, s.multitap, SWITCH);
    file.row("multitap_analog = ", s.has_multitap_analog, s.multitap_analog, SWITCH);
    file.row("jogcon_force_feedback = ", s.has_jogcon_force_feedback, s.jogcon_force_feedback, SWITCH);
    file.row("deadzone  = ", s.has_shared_deadzone, s.shared_deadzone, DEADZONE);
}

template <typename File> void every_setting(File& file, UserSettings& s) {
    video(file, s);
    hotkeys(file, s);
    file.table("audio");
    file.row("volume = ", s.has_volume, s.volume, RANGE<0, 100>);
    file.table("launcher");
    file.row("skip_launcher = ", s.has_skip_launcher, s.skip_launcher, SWITCH);
    file.row("pause_in_menu = ", s.has_pause_in_menu, s.pause_in_menu, SWITCH);
    file.table("netplay");
    file.row("player_name = ", s.has_player_name, s.player_name, TEXT);
    file.row("lobby_url = ", s.has_lobby_url, s.lobby_url, TEXT);
    media(file, s);
    controllers(file, s);
    file.table("localization");
    file.row("language = ", s.has_language, s.language, TEXT);
    file.table("kadenzo_timing");
    file.row("mode = ", s.has_timing_mode, s.timing_mode, TIMING_MODE);
    file.row("extra_early = ", s.has_extra_early, s.extra_early, FRAMES);
    file.row("extra_late = ", s.has_extra_late, s.extra_late, FRAMES);
}

} // namespace

UserSettings load_user_settings(const fs::path& path) {
    constexpr u64 MOST_BYTES = 1 << 20;
    UserSettings settings;
    std::string text;
    const FileRead result = read_text_file(path.string(), text, MOST_BYTES, &settings.unreadable);
    if (result == FileRead::missing) return {};
    if (result == FileRead::failed) return settings;
    try {
        const toml::value root = parse_toml(text, path.string());
        Reader reader(root);
        every_setting(reader, settings);
    } catch (const std::exception&) {
        settings = {};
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
