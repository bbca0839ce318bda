#include "runtime/host/program/launcher_settings.h"

#include "common/ini_lines.h"
#include "config/values.h"
#include "launcher/text.h"
#include "runtime/menu/shared_settings.h"
#include "runtime/window/cadence.h"

#include <algorithm>
#include <cmath>

using PSXTovelV4::Setting;
using PSXTovelV4::UserSettings;

namespace {

constexpr int STICK_RANGE = 32767, SPEED_UNITS = 10;

// --- Shortcuts on gamepads ---

int usable_code(const ShortcutSetting& shortcut, int code) { return usable_hotkey_code(code, UserSettings().*shortcut.pad); }

// --- Waiting for the display ---

int vsync_mode(int setting) {
    return setting == VSYNC_OFF ? LAUNCHER_VSYNC_OFF : setting == VSYNC_ADAPTIVE ? LAUNCHER_VSYNC_ADAPTIVE : LAUNCHER_VSYNC_ON;
}

int vsync_setting(int mode) {
    return mode == LAUNCHER_VSYNC_OFF ? VSYNC_OFF : mode == LAUNCHER_VSYNC_ADAPTIVE ? VSYNC_ADAPTIVE : VSYNC_ON;
}

// --- Devices ---

void show_player(const UserSettings& s, int player, TovelLauncherCSettings& out) {
    const std::string& device = s.device[player];
    out.source[player] = PSXTovelV4::launcher_source_from_device(device);
    out.deadzone[player] = (s.deadzone[player] * 100 + STICK_RANGE / 2) / STICK_RANGE;
    if (out.source[player] == SOURCE_GAMEPAD && !PSXTovelV4::is_any_gamepad(device))
        copy_text(out.guid[player], device.c_str());
}

std::string device_text(const TovelLauncherCSettings& settings, int player) {
    if (settings.any_pad[player]) return "gamepad";
    if (settings.source[player] == SOURCE_NONE) return "none";
    return settings.source[player] == SOURCE_KEYBOARD ? "keyboard" : text_or(settings.guid[player], "gamepad");
}

void keep_player(const TovelLauncherCSettings& shown, const TovelLauncherCSettings& edited, int player, UserSettings& s) {
    const std::string device = device_text(edited, player);
    if (device != device_text(shown, player)) s.device[player].choose(device);
    if (edited.pad_type[player] != shown.pad_type[player]) s.pad_mode[player].choose(edited.pad_type[player]);
    if (edited.deadzone[player] != shown.deadzone[player])
        s.deadzone[player].choose(std::clamp(edited.deadzone[player], 0, 100) * STICK_RANGE / 100);
}

// --- Memory cards ---

void keep_card(const TovelLauncherCSettings& shown, const TovelLauncherCSettings& edited, int slot,
               Setting<std::filesystem::path>& card, Setting<bool>& enable) {
    const char* const path = edited.memcard_path[slot];
    if (has_text(path) && strcmp(shown.memcard_path[slot], path)) card.choose(path);
    if (shown.memcard_enabled[slot] != edited.memcard_enabled[slot]) enable.choose(edited.memcard_enabled[slot] > 0);
}

} // namespace

int PSXTovelV4::launcher_source_from_device(const std::string& device) {
    const std::string word = lowered(trimmed(device));
    return word.empty() || word == "none" ? SOURCE_NONE : word == "keyboard" ? SOURCE_KEYBOARD : SOURCE_GAMEPAD;
}

void launcher_settings_from_game(const PSXTovelV4::GameSettings& s, const GameLanguages& languages,
                                 TovelLauncherCSettings& out) {
    for (const int player : {0, 1}) out.pad_type[player] = s.pad_mode[player];
    for (size_t i = 0; i < languages.size(); i++)
        if (languages[i].code == s.language.value) out.language = int(i);
    copy_text(out.memcard_path[0], s.memcard_card1.value.c_str());
    copy_text(out.memcard_path[1], s.memcard_card2.value.c_str());
    out.memcard_enabled[0] = s.memcard_enable1 ? 1 : -1;
    out.memcard_enabled[1] = s.memcard_enable2 ? 1 : -1;
}

void launcher_settings_from(const UserSettings& s, const GameLanguages& languages, TovelLauncherCSettings& out) {
    constexpr int ONE_SCALE = 320, LARGEST_SCALE = 4;
    each_shared_setting([&](const auto& row) {
        if (row.launcher) out.*row.launcher = s.*row.setting;
    });
    out.window_width = s.window_width;
    out.window_scale = std::clamp(s.window_width / ONE_SCALE, 1, LARGEST_SCALE);
    out.vsync = vsync_mode(s.vsync);
    out.enable_audio = 1;
    for (const int player : {0, 1}) show_player(s, player, out);
    for (const ShortcutSetting& shortcut : SHORTCUT_SETTINGS)
        out.shortcut_pads[shortcut.number] = usable_code(shortcut, s.*shortcut.pad);
    out.fast_forward_speed = int(std::lround(s.fast_forward_speed * SPEED_UNITS));
    launcher_settings_from_game(s, languages, out);
    copy_text(out.bios_path, s.bios_path.value.c_str());
    copy_text(out.player_name, s.player_name.value.c_str());
}

void launcher_settings_into(const TovelLauncherCSettings& shown, const TovelLauncherCSettings& edited,
                            const GameLanguages& languages, UserSettings& s) {
    each_shared_setting([&](const auto& row) {
        if (row.launcher && shown.*row.launcher != edited.*row.launcher) (s.*row.setting).choose(edited.*row.launcher);
    });
    if (shown.window_width != edited.window_width) s.window_width = {edited.window_width, edited.window_width > 0};
    if (shown.vsync != edited.vsync) s.vsync.choose(vsync_setting(edited.vsync));
    for (const int player : {0, 1}) keep_player(shown, edited, player, s);
    for (const ShortcutSetting& shortcut : SHORTCUT_SETTINGS)
        if (shown.shortcut_pads[shortcut.number] != edited.shortcut_pads[shortcut.number])
            (s.*shortcut.pad).choose(usable_code(shortcut, edited.shortcut_pads[shortcut.number]));
    if (shown.fast_forward_speed != edited.fast_forward_speed)
        s.fast_forward_speed.choose(double(edited.fast_forward_speed) / SPEED_UNITS);
    if (shown.language != edited.language && size_t(edited.language) < languages.size())
        s.language.choose(languages[size_t(edited.language)].code);
    if (strcmp(shown.bios_path, edited.bios_path)) s.bios_path = {edited.bios_path, has_text(edited.bios_path)};
    keep_card(shown, edited, 0, s.memcard_card1, s.memcard_enable1);
    keep_card(shown, edited, 1, s.memcard_card2, s.memcard_enable2);
    if (strcmp(shown.player_name, edited.player_name)) s.player_name.choose(edited.player_name);
}
