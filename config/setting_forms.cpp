#include "config/setting_forms.h"

#include "common/text.h"
#include "config/names.h"
#include "config/runtime_config.h"
#include "config/values.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>

namespace PSXTovelV4::settings_file {

static std::string quoted(const std::string& text) {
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
    [](const bool& value) { return std::string(value ? "true" : "false"); }, [] { return std::string("true or false"); }};

static std::string write_integer(const int& value) { return std::to_string(value); }

template <i64 LOW, i64 HIGH> static bool read_range(const toml::value& in, int& out) {
    if (!in.is_integer() || in.as_integer() < LOW || in.as_integer() > HIGH) return false;
    out = int(in.as_integer());
    return true;
}
template <i64 LOW, i64 HIGH> static std::string name_range() { return fmt::format("a number from {} to {}", LOW, HIGH); }
template <i64 LOW, i64 HIGH> constexpr Form<int> RANGE = {read_range<LOW, HIGH>, write_integer, name_range<LOW, HIGH>};

constexpr Form<int> PERCENT = RANGE<0, 100>;
constexpr Form<int> WINDOW_WIDTH = RANGE<640, 7680>;
constexpr Form<int> CHORD = RANGE<0, HOTKEY_CHORD_MAX>;
constexpr Form<int> DEADZONE = RANGE<0, 32767>;
constexpr Form<int> FRAMES = RANGE<0, 60>;

static bool read_number(const toml::value& in, double& out) {
    if (!in.is_integer() && !in.is_floating()) return false;
    out = in.is_integer() ? double(in.as_integer()) : in.as_floating();
    return true;
}
static std::string write_number(const double& value) { return fmt::format("{:g}", value); }
constexpr Form<double> NUMBER = {read_number, write_number, [] { return std::string("a number"); }};

static bool read_text(const toml::value& in, std::string& out) {
    if (!in.is_string() || toml::get<std::string>(in).empty()) return false;
    out = toml::get<std::string>(in);
    return true;
}
static std::string name_text() { return "a string"; }
constexpr Form<std::string> TEXT = {read_text, quoted, name_text};

constexpr Form<std::filesystem::path> PATH = {[](const toml::value& in, std::filesystem::path& out) {
                                                  std::string text;
                                                  return read_text(in, text) && (out = text, true);
                                              },
                                              [](const std::filesystem::path& path) { return quoted(path.generic_string()); },
                                              name_text};

constexpr Form<std::string> DEVICE = {read_text, quoted, [] { return std::string(PLAYER_DEVICES); },
                                      [](const toml::value& in) { return is_player_device(toml::get<std::string>(in)); }};

// --- Words for numbers. A number without a word is written as the first one ---

struct Word {
    const char* text;
    int number;
};
constexpr Word RENDERERS[] = {{RENDERER_NAMES[0], 0}, {RENDERER_NAMES[1], 1}, {RENDERER_NAMES[2], 2}};
constexpr Word VSYNC_MODES[] = {{"on", 1}, {"vsync", 1}, {"immediate", 0}, {"off", 0}, {"vrr", 2}, {"adaptive", -1}};
constexpr Word FAST_FORWARD_MODES[] = {{"hold", 0}, {"toggle", 1}};

template <const auto& WORDS, typename T> static bool read_word(const toml::value& in, T& out) {
    std::string text;
    if (!read_text(in, text)) return false;
    for (const Word& word : WORDS)
        if (text == word.text) {
            out = T(word.number);
            return true;
        }
    return false;
}
template <const auto& WORDS, typename T> static std::string write_word(const T& value) {
    for (const Word& word : WORDS)
        if (word.number == std::max(int(value), -1)) return quoted(word.text);
    return quoted(WORDS[0].text);
}
template <const auto& WORDS> static std::string name_words() {
    std::string words;
    for (const Word& word : WORDS) words += (words.empty() ? "" : " or ") + quoted(word.text);
    return words;
}
template <const auto& WORDS, typename T = int>
constexpr Form<T> WORD = {read_word<WORDS, T>, write_word<WORDS, T>, name_words<WORDS>};

constexpr Form<int> RENDERER = WORD<RENDERERS>;
constexpr Form<int> VSYNC = WORD<VSYNC_MODES>;
constexpr Form<u8> FAST_FORWARD_MODE = WORD<FAST_FORWARD_MODES, u8>;

constexpr Form<int> PAD_MODE = {
    [](const toml::value& in, int& out) {
        if (!in.is_string()) return false;
        out = pad_mode_from_settings_string(toml::get<std::string>(in), 1);
        return true;
    },
    [](const int& mode) { return quoted(pad_mode_to_string(mode)); }, [] { return std::string(PAD_MODES); },
    [](const toml::value& in) { return pad_mode_from_settings_string(toml::get<std::string>(in), -1) > 0; }};

constexpr Form<std::string> TIMING_MODE = {
    [](const toml::value& in, std::string& out) {
        std::string text;
        if (!read_text(in, text)) return false;
        text = lowered(text);
        for (const char* word : {"stock", "off", "medium", "permissive", "easy", "custom"})
            if (text == word) {
                out = text;
                return true;
            }
        return false;
    },
    quoted, [] { return std::string(R"("stock", "off", "medium", "permissive", "easy" or "custom")"); }};

// --- Numbers with rules of their own ---

constexpr Form<int> FULLSCREEN = {[](const toml::value& in, int& out) {
                                      if (in.is_boolean()) { // older files have a switch here
                                          out = in.as_boolean();
                                          return true;
                                      }
                                      if (!in.is_integer()) return false;
                                      if (!read_range<0, 2>(in, out)) out = 0;
                                      return true;
                                  },
                                  write_integer, name_range<0, 2>,
                                  [](const toml::value& in) {
                                      int mode;
                                      return in.is_boolean() || read_range<0, 2>(in, mode);
                                  }};

constexpr Form<int> INTERPOLATION_FPS = {
    [](const toml::value& in, int& out) { return read_range<0, 0x7FFFFFFF>(in, out) && (out == 0 || out >= 90); },
    write_integer, [] { return std::string("0, or a number of at least 90"); }};

constexpr Form<int> RESOLUTION = {[](const toml::value& in, int& out) {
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
                                  [] { return std::string(R"(a preset such as "native" or "1080p", or a number of lines)"); }};

constexpr Form<int> DISC_NUMBER = {[](const toml::value& in, int& out) {
                                       if (!in.is_integer()) return false;
                                       out = int(std::clamp<i64>(in.as_integer(), 1, 0x7FFFFFFF));
                                       return true;
                                   },
                                   write_integer, [] { return std::string("a number of at least 1"); },
                                   [](const toml::value& in) { return in.as_integer() >= 1; }};

constexpr Form<AspectRatio> ASPECT = {
    [](const toml::value& in, AspectRatio& out) {
        std::string text;
        return read_text(in, text) && parse_aspect_ratio(text, &out.width, &out.height);
    },
    [](const AspectRatio& ratio) { return quoted(fmt::format("{}:{}", ratio.width, ratio.height)); },
    [] { return std::string(R"(an aspect ratio from "4:3" to "32:9")"); }};

static double one_decimal(double value) { return std::floor(value * 10 + 0.5) / 10; }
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
                                },
                                name_range<1, 5>};

} // namespace PSXTovelV4::settings_file
