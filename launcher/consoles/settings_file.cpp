#include "launcher/consoles/settings_file.h"

#include "common/ini_lines.h"
#include "launcher/bindings/bindings.h"
#include "launcher/text.h"
#include "platform/files.h"

namespace {

struct Word {
    const char* text;
    i32 value;
};
// If several words stand for the same value, the first one is written.
constexpr Word BOOLEAN[] = {{"true", 1}, {"false", 0}, {}};
constexpr Word OUTPUT[] = {{"SDL", 0}, {"SDL-Software", 1}, {"OpenGL", 2}, {}};
constexpr Word VSYNC[] = {{"1", 1}, {"true", 1}, {"0", 2}, {"false", 2}, {"adaptive", 3}, {}};
constexpr Word ASPECT[] = {{"4:3", 0}, {"CRT", 0}, {"0", 0},           {"8:7", 1}, {"SquarePixels", 1},
                           {"1", 1},   {"1:1", 2}, {"SquareFrame", 2}, {"2", 2},   {}};

using Settings = TovelLauncherCSettings;
using Info = TovelLauncherCGameInfo;

struct Row {
    const char *section, *key;
    size_t offset, text_size; // `text_size` is 0 for numbers
    const Word* words;        // null for decimal numbers
    i32 min, max;
    i32 Info::*gate; // the row is ignored while this is 0; null if the row always applies
};
#define NUMBER(member) offsetof(Settings, member), 0
#define TEXT(member) offsetof(Settings, member), sizeof(Settings::member), nullptr, 0, 0
const Row ROWS[] = {
    {"Graphics", "WindowScale", NUMBER(window_scale), nullptr, 1, 8, nullptr},
    {"Graphics", "Fullscreen", NUMBER(fullscreen), nullptr, 0, 2, nullptr},
    {"Graphics", "IgnoreAspectRatio", NUMBER(ignore_aspect_ratio), BOOLEAN, 0, 1, nullptr},
    {"Graphics", "LinearFiltering", NUMBER(linear_filtering), BOOLEAN, 0, 1, nullptr},
    {"Graphics", "OutputMethod", NUMBER(output_method), OUTPUT, 0, 2, nullptr},
    {"Graphics", "Shader", TEXT(shader_path), &Info::shaders_offered},
    {"Graphics", "DisplayAspect", NUMBER(aspect), ASPECT, 0, 2, &Info::view_mode_offered},
    {"Graphics", "FrameBlend", NUMBER(frame_blend), BOOLEAN, 0, 1, &Info::frame_blend_offered},
    {"Graphics", "VSync", NUMBER(vsync), VSYNC, 1, 3, &Info::vsync_offered},
    {"Graphics", "Renderer", TEXT(renderer), &Info::renderer_offered},
    {"Sound", "EnableAudio", NUMBER(enable_audio), BOOLEAN, 0, 1, nullptr},
    {"Sound", "AudioFreq", NUMBER(audio_freq), nullptr, 8000, 96000, nullptr},
    {"Sound", "Volume", NUMBER(volume), nullptr, 0, 100, nullptr},
    {"Sound", "Msu1Enabled", NUMBER(msu1_enabled), BOOLEAN, 0, 1, &Info::msu1_supported},
    {"Sound", "Msu1Dir", TEXT(msu1_dir), &Info::msu1_supported},
    {"General", "SkipLauncher", NUMBER(skip_launcher), BOOLEAN, 0, 1, nullptr},
    {"General", "RunAhead", NUMBER(run_ahead), nullptr, 0, 4, &Info::run_ahead_offered},
    {"Rewind", "Enabled", NUMBER(rewind_enabled), BOOLEAN, 0, 1, &Info::rewind_offered},
    {"Rewind", "Depth", NUMBER(rewind_depth), nullptr, 1, 600, &Info::rewind_offered},
    {"Rewind", "Interval", NUMBER(rewind_interval), nullptr, 1, 60, &Info::rewind_offered},
    {"Controller", "SourceP1", NUMBER(source[0]), nullptr, 0, 2, nullptr},
    {"Controller", "SourceP2", NUMBER(source[1]), nullptr, 0, 2, nullptr},
    {"GamepadMap", "Deadzone", NUMBER(deadzone[0]), nullptr, 0, 100, nullptr},
    {"GamepadMap", "DeadzoneP2", NUMBER(deadzone[1]), nullptr, 0, 100, nullptr},
    {"Controller", "GuidP1", TEXT(guid[0]), nullptr},
    {"Controller", "GuidP2", TEXT(guid[1]), nullptr},
};
#undef NUMBER
#undef TEXT

template <typename T, typename S> T* member(S* settings, const Row& row) {
    return reinterpret_cast<T*>(reinterpret_cast<std::conditional_t<std::is_const_v<S>, const char, char>*>(settings) +
                                row.offset);
}

bool is_offered(const Row& row, const Info* info) { return !row.gate || info->*row.gate; }
const char* file_of(const Info* info) { return text_or(info->config_ini_path, "config.ini"); }

bool read_number(const Row& row, const std::string& value, i32& out) {
    const std::string text = trimmed(value.substr(0, value.find_first_of("#;")));
    for (const Word* word = row.words; word && word->text; word++)
        if (same_text_any_case(word->text, text.c_str())) {
            out = word->value;
            return true;
        }
    char* end;
    const long number = strtol(text.c_str(), &end, 10);
    const bool decimal_allowed = !row.words || row.words == BOOLEAN;
    if (text.empty() || *end || !decimal_allowed || number < row.min || number > row.max) return false;
    out = i32(number);
    return true;
}

std::string setting_text(const Row& row, const Settings* settings) {
    if (row.text_size) return member<const char>(settings, row);
    const i32 value = *member<const i32>(settings, row);
    for (const Word* word = row.words; word && word->text; word++)
        if (word->value == value) return word->text;
    return std::to_string(value);
}

} // namespace

bool launcher_settings_supported(const Info* info) { return info && same_text_any_case(info->system_name, "SUPER NINTENDO"); }

void launcher_settings_load(Settings* settings, const Info* info) {
    std::string text;
    if (!launcher_settings_supported(info) || read_text_file(file_of(info), text, 16 << 20) != FileRead::ok) return;
    std::string section;
    read_ini(
        text, IniComments::whole_lines, [&](const std::string& name) { section = name; },
        [&](const std::string& key, const std::string& value) {
            for (const Row& row : ROWS) {
                if (section != lowered(row.section) || key != lowered(row.key) || !is_offered(row, info)) continue;
                if (!row.text_size)
                    read_number(row, value, *member<i32>(settings, row));
                else if (value.size() < row.text_size)
                    copy_text(member<char>(settings, row), row.text_size, value.c_str());
            }
        });
}

void launcher_settings_save(const Settings* now, const Settings* before, const Info* info) {
    if (!launcher_settings_supported(info)) return;
    const char* file = file_of(info);
    for (const Row& row : ROWS) {
        const std::string value = setting_text(row, now);
        if (is_offered(row, info) && value != setting_text(row, before))
            launcher_ini_kv_write(file, row.section, row.key, value.c_str());
    }
    for (const int player : {0, 1})
        if (now->source[player] != before->source[player])
            launcher_ini_kv_write(file, "GamepadMap", player ? "EnableGamepad2" : "EnableGamepad1",
                                  now->source[player] == SOURCE_GAMEPAD ? "true" : "false");
}
