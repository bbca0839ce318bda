// Settings with a list of values. The pages use these rows to show a setting and to step through its values.
#pragma once

#include "launcher/model/model.h"

#include <optional>
#include <string>
#include <vector>

struct SettingChoice {
    i32 value;
    const char* label;
};

struct ChoiceSetting {
    i32 TovelLauncherCSettings::*setting;
    SettingChoice usual[7] = {};                                      // ends at the first entry without a label
    TovelLauncherCChoices TovelLauncherCGameInfo::*of_game = nullptr; // the game's own choices, if any, replace `usual`

    // Used for values that aren't in the list. The next step changes such a value to `after_others`, and its label is `others`,
    // where "{}" stands for the number. Without these, the value counts as the first one if it is lower, and otherwise as the
    // last one.
    std::optional<i32> after_others = {};
    const char* others = nullptr;
};

std::vector<SettingChoice> setting_choices(const LauncherModel* model, const ChoiceSetting& row);
std::string setting_label(const LauncherModel* model, const ChoiceSetting& row);
void setting_step(LauncherModel* model, const ChoiceSetting& row);

inline constexpr ChoiceSetting WINDOW_SCALES = {
    .setting = &TovelLauncherCSettings::window_scale,
    .usual = {{1, "1x"}, {2, "2x"}, {3, "3x"}, {4, "4x"}, {5, "5x"}, {6, "6x"}},
};
inline constexpr ChoiceSetting FULLSCREEN_MODES = {
    .setting = &TovelLauncherCSettings::fullscreen,
    .usual = {{LAUNCHER_FULLSCREEN_OFF, "Off"},
              {LAUNCHER_FULLSCREEN_BORDERLESS, "Borderless"},
              {LAUNCHER_FULLSCREEN_EXCLUSIVE, "Exclusive"}},
};
inline constexpr ChoiceSetting DISPLAY_LAYOUTS = {
    .setting = &TovelLauncherCSettings::display_layout,
    .usual = {{0, "Default"}},
    .of_game = &TovelLauncherCGameInfo::display_layouts,
};
inline constexpr ChoiceSetting SCREEN_KINDS = {
    .setting = &TovelLauncherCSettings::screen_kind,
    .usual = {{0, "Raw"}, {1, "CRT"}, {2, "Composite"}, {3, "Trinitron"}},
    .of_game = &TovelLauncherCGameInfo::screen_kinds,
};
inline constexpr ChoiceSetting SUPERSAMPLING = {
    .setting = &TovelLauncherCSettings::supersampling,
    .usual = {{1, "1x"}, {2, "2x"}, {3, "3x"}, {4, "4x"}},
};
inline constexpr ChoiceSetting ANTIALIASING = {
    .setting = &TovelLauncherCSettings::antialiasing,
    .usual = {{0, "Off"}, {2, "2x"}, {4, "4x"}, {8, "8x"}},
    .after_others = 0,
    .others = "On",
};
inline constexpr ChoiceSetting FMV_FILTERS = {
    .setting = &TovelLauncherCSettings::fmv_filter,
    .usual = {{1, "Nearest"}, {2, "Bilinear"}, {3, "Sharp"}, {4, "Bicubic"}},
};
inline constexpr ChoiceSetting INTERPOLATED_RATES = {
    .setting = &TovelLauncherCSettings::interp_fps,
    .usual = {{0, "Display refresh"}, {90, "90 fps"}, {120, "120 fps"}, {144, "144 fps"}, {165, "165 fps"}, {240, "240 fps"}},
    .after_others = 90,
    .others = "{} fps",
};
inline constexpr ChoiceSetting VSYNC_MODES = {
    .setting = &TovelLauncherCSettings::vsync,
    .usual = {{LAUNCHER_VSYNC_ON, "On"}, {LAUNCHER_VSYNC_OFF, "Off"}, {LAUNCHER_VSYNC_ADAPTIVE, "Adaptive"}},
    .after_others = LAUNCHER_VSYNC_OFF,
};
inline constexpr ChoiceSetting RUN_AHEAD = {
    .setting = &TovelLauncherCSettings::run_ahead,
    .usual = {{0, "Off"}, {1, "1 frame"}, {2, "2 frames"}, {3, "3 frames"}, {4, "4 frames"}},
};
inline constexpr ChoiceSetting REWIND_DEPTHS = {
    .setting = &TovelLauncherCSettings::rewind_depth,
    .usual = {{50, "50"}, {100, "100"}, {150, "150"}, {200, "200"}},
    .after_others = 50,
    .others = "50",
};
inline constexpr ChoiceSetting REWIND_INTERVALS = {
    .setting = &TovelLauncherCSettings::rewind_interval,
    .usual = {{1, "1"}, {4, "4"}, {8, "8"}, {12, "12"}, {15, "15"}, {30, "30"}},
    .after_others = 15,
    .others = "15",
};
inline constexpr ChoiceSetting SAMPLE_RATES = {
    .setting = &TovelLauncherCSettings::audio_freq,
    .usual = {{32000, "32000 Hz"}, {44100, "44100 Hz"}, {48000, "48000 Hz"}, {32040, "32040 Hz"}},
    .after_others = 32000,
    .others = "{} Hz",
};
inline constexpr ChoiceSetting LANGUAGES = {
    .setting = &TovelLauncherCSettings::language,
    .of_game = &TovelLauncherCGameInfo::languages,
};
