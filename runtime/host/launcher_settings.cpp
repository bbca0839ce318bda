#include "runtime/host/launcher_settings.h"

#include "common/ini_lines.h"
#include "launcher/text.h"
#include "runtime/frame/cadence.h"
#include "runtime/menu/hotkeys.h"

#include <algorithm>
#include <cmath>

using PSXTovelV4::UserSettings;

namespace {

constexpr int STICK_RANGE = 32767, SPEED_UNITS = 10;

template <typename T, typename U> void choose(bool& has, T& setting, const U& value) {
    has = true;
    setting = T(value);
}

// --- Shortcuts on gamepads ---

struct Shortcut {
    HotkeyShortcut number;
    bool UserSettings::*has;
    int UserSettings::*code;
};
constexpr Shortcut SHORTCUT_SETTINGS[] = {
    {SHORTCUT_REWIND, &UserSettings::has_rewind_pad, &UserSettings::rewind_pad},
    {SHORTCUT_SAVE_STATE_MENU, &UserSettings::has_save_state_menu_pad, &UserSettings::save_state_menu_pad},
    {SHORTCUT_FAST_FORWARD, &UserSettings::has_fast_forward_pad, &UserSettings::fast_forward_pad},
    {SHORTCUT_FAST_FORWARD_TOGGLE, &UserSettings::has_fast_forward_toggle_pad,
     &UserSettings::fast_forward_toggle_pad},
};

int usable_code(const Shortcut& shortcut, int code) {
    return usable_hotkey_code(code, UserSettings().*shortcut.code);
}

// --- Waiting for the display ---

int vsync_mode(int setting) {
    return setting == VSYNC_OFF ? LAUNCHER_VSYNC_OFF
           : setting == VSYNC_ADAPTIVE ? LAUNCHER_VSYNC_ADAPTIVE
                                       : LAUNCHER_VSYNC_ON;
}

int vsync_setting(int mode, int before) {
    if (mode == LAUNCHER_VSYNC_OFF) return VSYNC_OFF;
    if (mode == LAUNCHER_VSYNC_ADAPTIVE) return VSYNC_ADAPTIVE;
    return before == VSYNC_VARIABLE_REFRESH ? before : int(VSYNC_ON);
}

// --- Devices ---

// Devices are named by their GUID, or by a word that stands for any.
bool is_any_gamepad(const std::string& device) {
    const std::string word = lowered(trimmed(device));
    return word == "auto" || word == "gamepad" || word == "controller";
}

void show_player(const UserSettings& s, int player, TovelLauncherCSettings& out) {
    const std::string& device = s.device[player];
    out.source[player] = PSXTovelV4::launcher_source_from_device(device);
    out.deadzone[player] = (s.deadzone[player] * 100 + STICK_RANGE / 2) / STICK_RANGE;
    out.pad_type[player] = s.pad_mode[player];
    if (out.source[player] == SOURCE_GAMEPAD && !is_any_gamepad(device))
        copy_text(out.guid[player], device.c_str());
}

std::string device_text(const TovelLauncherCSettings& shown, const TovelLauncherCSettings& edited, int player,
                        const std::string& before) {
    if (edited.source[player] == SOURCE_NONE) return "none";
    if (edited.source[player] == shown.source[player] && !strcmp(edited.guid[player], shown.guid[player]))
        return before;
    if (edited.source[player] == SOURCE_KEYBOARD) return "keyboard";
    if (has_text(edited.guid[player])) return edited.guid[player];
    return "gamepad";
}

void keep_player(const TovelLauncherCSettings& shown, const TovelLauncherCSettings& edited, int player,
                 UserSettings& s) {
    choose(s.has_device[player], s.device[player], device_text(shown, edited, player, s.device[player]));
    choose(s.has_pad_mode[player], s.pad_mode[player], edited.pad_type[player]);
    if (edited.deadzone[player] != shown.deadzone[player]) // percents are coarser
        s.deadzone[player] = std::clamp(edited.deadzone[player], 0, 100) * STICK_RANGE / 100;
    s.has_deadzone[player] = true;
}

// --- Memory cards ---

// A card that stays in its usual place isn't written down, so that it moves with its folder.
void keep_card(const char* shown, const char* edited, bool& has, std::filesystem::path& card) {
    if (has_text(edited) && strcmp(shown, edited)) choose(has, card, edited);
}

} // namespace

int PSXTovelV4::launcher_source_from_device(const std::string& device) {
    const std::string word = lowered(trimmed(device));
    return word.empty() || word == "none" ? SOURCE_NONE
           : word == "keyboard"           ? SOURCE_KEYBOARD
                                          : SOURCE_GAMEPAD;
}

void launcher_settings_from(const UserSettings& s, const GameLanguages& languages,
                            TovelLauncherCSettings& out) {
    constexpr int ONE_SCALE = 320, LARGEST_SCALE = 4;
    out.window_width = s.window_width;
    out.window_scale = std::clamp(s.window_width / ONE_SCALE, 1, LARGEST_SCALE);
    out.fullscreen = s.fullscreen;
    out.renderer_id = s.renderer;
    out.vsync = vsync_mode(s.vsync);
    out.render_thread = s.render_thread;
    out.present_thread = s.present_thread;
    out.smooth_motion = s.frame_generation;
    out.enable_audio = 1;
    out.volume = s.volume;
    out.skip_launcher = s.skip_launcher;
    for (const int player : {0, 1}) show_player(s, player, out);
    out.multitap = s.multitap;
    out.multitap_analog = s.multitap_analog;
    for (const Shortcut& shortcut : SHORTCUT_SETTINGS)
        out.shortcut_pads[shortcut.number] = usable_code(shortcut, s.*shortcut.code);
    out.fast_forward_speed = int(std::lround(s.fast_forward_speed * SPEED_UNITS));
    out.fast_forward_mode = s.fast_forward_mode;
    for (size_t i = 0; i < languages.size(); i++)
        if (languages[i].code == s.language) out.language = int(i);
    copy_text(out.bios_path, s.bios_path.c_str());
    out.disc_selected = s.disc_selected;
    copy_text(out.memcard_path[0], s.memcard_card1.c_str());
    copy_text(out.memcard_path[1], s.memcard_card2.c_str());
    out.memcard_enabled[0] = s.memcard_enable1 ? 1 : -1;
    out.memcard_enabled[1] = s.memcard_enable2 ? 1 : -1;
    copy_text(out.player_name, s.player_name.c_str());
}

void launcher_settings_into(const TovelLauncherCSettings& shown, const TovelLauncherCSettings& edited,
                            const GameLanguages& languages, UserSettings& s) {
    choose(s.has_window_width, s.window_width, edited.window_width);
    choose(s.has_fullscreen, s.fullscreen, edited.fullscreen);
    choose(s.has_renderer, s.renderer, edited.renderer_id);
    choose(s.has_vsync, s.vsync, vsync_setting(edited.vsync, s.vsync));
    choose(s.has_render_thread, s.render_thread, edited.render_thread);
    choose(s.has_present_thread, s.present_thread, edited.present_thread);
    choose(s.has_frame_generation, s.frame_generation, edited.smooth_motion);
    choose(s.has_volume, s.volume, edited.volume);
    choose(s.has_skip_launcher, s.skip_launcher, edited.skip_launcher);
    for (const int player : {0, 1}) keep_player(shown, edited, player, s);
    choose(s.has_multitap, s.multitap, edited.multitap);
    choose(s.has_multitap_analog, s.multitap_analog, edited.multitap_analog);
    for (const Shortcut& shortcut : SHORTCUT_SETTINGS)
        choose(s.*shortcut.has, s.*shortcut.code,
               usable_code(shortcut, edited.shortcut_pads[shortcut.number]));
    choose(s.has_fast_forward_speed, s.fast_forward_speed, double(edited.fast_forward_speed) / SPEED_UNITS);
    choose(s.has_fast_forward_mode, s.fast_forward_mode, edited.fast_forward_mode != 0);
    if (edited.language >= 0 && size_t(edited.language) < languages.size())
        choose(s.has_language, s.language, languages[size_t(edited.language)].code);
    s.bios_path = edited.bios_path;
    s.has_bios_path = !s.bios_path.empty();
    if (shown.disc_selected > 0 && edited.disc_selected > 0)
        choose(s.has_disc_selected, s.disc_selected, edited.disc_selected);
    keep_card(shown.memcard_path[0], edited.memcard_path[0], s.has_memcard_card1, s.memcard_card1);
    keep_card(shown.memcard_path[1], edited.memcard_path[1], s.has_memcard_card2, s.memcard_card2);
    choose(s.has_memcard_enable1, s.memcard_enable1, edited.memcard_enabled[0] > 0);
    choose(s.has_memcard_enable2, s.memcard_enable2, edited.memcard_enabled[1] > 0);
    choose(s.has_player_name, s.player_name, edited.player_name);
}
