// The rows of settings.toml: each setting's key, its place in UserSettings, and how its value is written.
#pragma once

#include "common/text.h"
#include "config/names.h"
#include "config/runtime_config.h"
#include "config/user_settings.h"
#include "config/values.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>
#include <toml.hpp>

namespace PSXTovelV4::settings_file {

// --- How a value stands in the file ---

// read: false when the value isn't what it should be.
template <typename T> struct Form {
    bool (*read)(const toml::value& in, T& out);
    std::string (*write)(const T& value);
    std::string (*should_be)();
    bool (*is_meant)(const toml::value& in) = nullptr; // where read takes more than it should be
};

inline std::string quoted(const std::string& text) {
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

inline constexpr Form<bool> SWITCH = {
    [](const toml::value& in, bool& out) { return in.is_boolean() && (out = in.as_boolean(), true); },
    [](const bool& value) { return std::string(value ? "true" : "false"); }, [] { return std::string("true or false"); }};

inline std::string write_integer(const int& value) { return std::to_string(value); }

template <i64 LOW, i64 HIGH> bool read_range(const toml::value& in, int& out) {
    if (!in.is_integer() || in.as_integer() < LOW || in.as_integer() > HIGH) return false;
    out = int(in.as_integer());
    return true;
}
template <i64 LOW, i64 HIGH> std::string name_range() { return fmt::format("a number from {} to {}", LOW, HIGH); }
template <i64 LOW, i64 HIGH> constexpr Form<int> RANGE = {read_range<LOW, HIGH>, write_integer, name_range<LOW, HIGH>};

inline constexpr Form<int> CHORD = RANGE<0, HOTKEY_CHORD_MAX>;
inline constexpr Form<int> DEADZONE = RANGE<0, 32767>;
inline constexpr Form<int> FRAMES = RANGE<0, 60>;

inline bool read_number(const toml::value& in, double& out) {
    if (!in.is_integer() && !in.is_floating()) return false;
    out = in.is_integer() ? double(in.as_integer()) : in.as_floating();
    return true;
}
inline std::string write_number(const double& value) { return fmt::format("{:g}", value); }
inline constexpr Form<double> NUMBER = {read_number, write_number, [] { return std::string("a number"); }};

inline bool read_text(const toml::value& in, std::string& out) {
    if (!in.is_string() || toml::get<std::string>(in).empty()) return false;
    out = toml::get<std::string>(in);
    return true;
}
inline std::string name_text() { return "a text"; }
inline constexpr Form<std::string> TEXT = {read_text, quoted, name_text};

inline constexpr Form<std::filesystem::path> PATH = {
    [](const toml::value& in, std::filesystem::path& out) {
        std::string text;
        return read_text(in, text) && (out = text, true);
    },
    [](const std::filesystem::path& path) { return quoted(path.generic_string()); }, name_text};

inline constexpr Form<std::string> DEVICE = {
    read_text, quoted, [] { return std::string(PLAYER_DEVICES); },
    [](const toml::value& in) { return is_player_device(toml::get<std::string>(in)); }};

// --- Words for numbers. The first is written for numbers without one ---

struct Word {
    const char* text;
    int number;
};
inline constexpr Word RENDERERS[] = {{RENDERER_NAMES[0], 0}, {RENDERER_NAMES[1], 1}, {RENDERER_NAMES[2], 2}};
inline constexpr Word VSYNC_MODES[] = {{"on", 1}, {"vsync", 1}, {"immediate", 0}, {"off", 0}, {"vrr", 2}, {"adaptive", -1}};
inline constexpr Word FAST_FORWARD_MODES[] = {{"hold", 0}, {"toggle", 1}};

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
template <const auto& WORDS> std::string name_words() {
    std::string words;
    for (const Word& word : WORDS) words += (words.empty() ? "" : " or ") + quoted(word.text);
    return words;
}
template <const auto& WORDS, typename T = int>
constexpr Form<T> WORD = {read_word<WORDS, T>, write_word<WORDS, T>, name_words<WORDS>};

inline constexpr Form<int> PAD_MODE = {
    [](const toml::value& in, int& out) {
        if (!in.is_string()) return false;
        out = pad_mode_from_settings_string(toml::get<std::string>(in), 1);
        return true;
    },
    [](const int& mode) { return quoted(pad_mode_to_string(mode)); }, [] { return std::string(PAD_MODES); },
    [](const toml::value& in) { return pad_mode_from_settings_string(toml::get<std::string>(in), -1) > 0; }};

inline constexpr Form<std::string> TIMING_MODE = {
    [](const toml::value& in, std::string& out) {
        std::string text;
        if (!read_text(in, text)) return false;
        text = lowered(text);
        for (const char* word : {"stock", "off", "medium", "permissive", "easy", "custom"})
            if (text == word) return out = text, true;
        return false;
    },
    quoted, [] { return std::string(R"("stock", "off", "medium", "permissive", "easy" or "custom")"); }};

// --- Numbers with rules of their own ---

inline constexpr Form<int> FULLSCREEN = {[](const toml::value& in, int& out) {
                                             if (in.is_boolean()) return out = in.as_boolean(), true; // older files
                                             if (!in.is_integer()) return false;
                                             if (!read_range<0, 2>(in, out)) out = 0;
                                             return true;
                                         },
                                         write_integer, name_range<0, 2>,
                                         [](const toml::value& in) {
                                             int mode;
                                             return in.is_boolean() || read_range<0, 2>(in, mode);
                                         }};

inline constexpr Form<int> INTERPOLATION_FPS = {
    [](const toml::value& in, int& out) { return read_range<0, 0x7FFFFFFF>(in, out) && (out == 0 || out >= 90); },
    write_integer, [] { return std::string("0, or a number from 90"); }};

inline constexpr Form<int> RESOLUTION = {[](const toml::value& in, int& out) {
                                             std::string text;
                                             if (in.is_integer())
                                                 text = std::to_string(in.as_integer());
                                             else if (!read_text(in, text))
                                                 return false;
                                             return psx_ir_parse(text.c_str(), &out) != 0;
                                         },
                                         [](const int& lines) {
                                             for (const PsxIrPreset& preset : k_psx_ir_presets)
                                                 if (preset.lines == lines) return quoted(preset.token);
                                             return quoted(std::to_string(lines));
                                         },
                                         [] { return std::string(R"("native", "1080p" and the like, or a number of lines)"); }};

inline constexpr Form<int> DISC_NUMBER = {[](const toml::value& in, int& out) {
                                              if (!in.is_integer()) return false;
                                              out = int(std::clamp<i64>(in.as_integer(), 1, 0x7FFFFFFF));
                                              return true;
                                          },
                                          write_integer, [] { return std::string("a number from 1"); },
                                          [](const toml::value& in) { return in.as_integer() >= 1; }};

inline constexpr Form<AspectRatio> ASPECT = {
    [](const toml::value& in, AspectRatio& out) {
        std::string text;
        return read_text(in, text) && parse_aspect_ratio(text, &out.width, &out.height);
    },
    [](const AspectRatio& ratio) { return quoted(fmt::format("{}:{}", ratio.width, ratio.height)); },
    [] { return std::string(R"(a text from "4:3" to "32:9")"); }};

inline double one_decimal(double value) { return std::floor(value * 10 + 0.5) / 10; }
inline constexpr Form<double> SPEED = {[](const toml::value& in, double& out) {
                                           double value;
                                           if (!read_number(in, value) || !(value >= 1 && value <= 5)) return false;
                                           out = one_decimal(value);
                                           return true;
                                       },
                                       [](const double& value) {
                                           constexpr double USUAL = 4;
                                           return write_number(std::isfinite(value) ? one_decimal(std::clamp(value, 1.0, 5.0))
                                                                                    : USUAL);
                                       },
                                       name_range<1, 5>};

// --- Every setting, in the file's order. A row's text is how it begins there: the key, and how far it is moved ---

template <typename File> void video(File& file, UserSettings& s) {
    file.table("video");
    file.row("renderer          = ", s.renderer, WORD<RENDERERS>);
    file.row("window_width      = ", s.window_width, RANGE<640, 7680>);
    file.row("fov_scale         = ", s.fov_scale, NUMBER);
    file.row("auto_skip_fmv     = ", s.auto_skip_fmv, SWITCH);
    file.old_row("turbo_loads", s.turbo_loads, SWITCH);
    file.row("fast_boot         = ", s.fast_boot, SWITCH);
    file.row("bios_hle          = ", s.bios_hle, SWITCH);
    file.row("fullscreen        = ", s.fullscreen, FULLSCREEN);
    file.row("low_latency_input = ", s.low_latency_input, SWITCH);
    file.row("render_thread = ", s.render_thread, SWITCH);
    file.row("present_thread = ", s.present_thread, SWITCH);
    file.row("frame_generation = ", s.frame_generation, SWITCH);
    file.row("vsync             = ", s.vsync, WORD<VSYNC_MODES>);
    file.row("frame_interpolation = ", s.frame_interpolation, SWITCH);
    file.row("frame_interpolation_fps = ", s.frame_interpolation_fps, INTERPOLATION_FPS);
    file.row("internal_resolution = ", s.internal_resolution, RESOLUTION);
    file.row("aspect_ratio      = ", s.aspect_ratio, ASPECT);
    file.row("adaptive_view     = ", s.adaptive_view, SWITCH);
}

template <typename File> void hotkeys(File& file, UserSettings& s) {
    file.table("hotkeys");
    file.row("rewind_pad = ", s.rewind_pad, CHORD);
    file.row("save_state_menu_pad = ", s.save_state_menu_pad, CHORD);
    file.row("fast_forward_speed = ", s.fast_forward_speed, SPEED);
    file.row("fast_forward_mode = ", s.fast_forward_mode, WORD<FAST_FORWARD_MODES, u8>);
    file.row("fast_forward_pad = ", s.fast_forward_pad, CHORD);
    file.row("fast_forward_toggle_pad = ", s.fast_forward_toggle_pad, CHORD);
}

template <typename File> void media(File& file, UserSettings& s) {
    file.table("bios");
    file.row("path = ", s.bios_path, PATH);
    file.table("disc");
    file.row("path = ", s.disc_path, PATH);
    file.row("selected = ", s.disc_selected, DISC_NUMBER);
    file.table("memcard");
    file.row("dir     = ", s.memcard_dir, PATH);
    file.row("card1   = ", s.memcard_card1, PATH);
    file.row("card2   = ", s.memcard_card2, PATH);
    file.row("enable1 = ", s.memcard_enable1, SWITCH);
    file.row("enable2 = ", s.memcard_enable2, SWITCH);
}

template <typename File> void controllers(File& file, UserSettings& s) {
    file.table("controller");
    for (int i = 0; i < SETTINGS_PLAYERS; i++) {
        const std::string player = fmt::format("p{}_", i + 1);
        file.row(player + "device = ", s.device[i], DEVICE);
        Setting<bool> analog;
        file.old_row(player + "analog", analog, SWITCH);
        if (analog.is_chosen) s.pad_mode[i].choose(analog ? PLAYER_ANALOG : PLAYER_DIGITAL);
        file.row(player + "mode   = ", s.pad_mode[i], PAD_MODE);
        file.row(player + "deadzone = ", s.deadzone[i], DEADZONE);
    }
    file.row("multitap  = ", s.multitap, SWITCH);
    file.row("multitap_analog = ", s.multitap_analog, SWITCH);
    file.row("jogcon_force_feedback = ", s.jogcon_force_feedback, SWITCH);
    file.row("deadzone  = ", s.shared_deadzone, DEADZONE);
}

template <typename File> void every_setting(File& file, UserSettings& s) {
    video(file, s);
    hotkeys(file, s);
    file.table("audio");
    file.row("volume = ", s.volume, RANGE<0, 100>);
    file.table("launcher");
    file.row("skip_launcher = ", s.skip_launcher, SWITCH);
    file.row("pause_in_menu = ", s.pause_in_menu, SWITCH);
    file.table("netplay");
    file.row("player_name = ", s.player_name, TEXT);
    file.row("lobby_url = ", s.lobby_url, TEXT);
    media(file, s);
    controllers(file, s);
    file.table("localization");
    file.row("language = ", s.language, TEXT);
    file.table("kadenzo_timing");
    file.row("mode = ", s.timing_mode, TIMING_MODE);
    file.row("extra_early = ", s.extra_early, FRAMES);
    file.row("extra_late = ", s.extra_late, FRAMES);
}

} // namespace PSXTovelV4::settings_file
