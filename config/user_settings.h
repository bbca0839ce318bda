// settings.toml: what the player chose. Lies beside the executable, and beside it the folder "games": there each game but the one
// that comes along has a file of the same kind, with what was chosen for it alone.
//
// A member named has_ tells whether the player chose that at all; the value behind it is usable either way.
#pragma once

#include "common/types.h"

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

namespace PSXTovelV4 {

constexpr int SETTINGS_PLAYERS = 5;

// Hotkeys on gamepads: 0 is none, from 1000 on a mask of SDL's buttons.
enum HotkeyChord { HOTKEY_CHORD_BASE = 1000, HOTKEY_CHORD_MAX = HOTKEY_CHORD_BASE + 0x1FFFFF };

// What the player chose for one game; all else holds for every game.
struct GameSettings {
    // --- [disc], [memcard]: relative paths start at settings.toml's folder ---
    bool has_disc_path = false;
    std::filesystem::path disc_path;
    bool has_disc_selected = false;
    int disc_selected = 1; // of a title's several discs
    bool has_memcard_card1 = false;
    std::filesystem::path memcard_card1;
    bool has_memcard_card2 = false;
    std::filesystem::path memcard_card2;
    bool has_memcard_enable1 = false;
    bool memcard_enable1 = true;
    bool has_memcard_enable2 = false;
    bool memcard_enable2 = true;

    // --- [controller] ---
    bool has_pad_mode[SETTINGS_PLAYERS] = {};
    int pad_mode[SETTINGS_PLAYERS] = {1, 1, 1, 1, 1}; // PlayerMode (names.h)

    // --- [localization] ---
    bool has_language = false;
    std::string language = "en";

    // --- [kadenzo_timing] ---
    bool has_timing_mode = false;
    std::string timing_mode = "stock"; // or "off", "medium", "permissive", "easy", "custom"
    bool has_extra_early = false;
    int extra_early = 0;
    bool has_extra_late = false;
    int extra_late = 0;

    bool operator==(const GameSettings&) const = default;
};

struct UserSettings : GameSettings {
    // The file is there but not as it should be: all else is as if it weren't, and it is never written over.
    bool syntax_error = false;
    std::string unreadable; // why it can't even be read
    bool is_locked() const { return syntax_error || !unreadable.empty(); }

    // --- [video] ---
    bool has_renderer = false;
    int renderer = 1; // 0 software, 1 OpenGL, 2 Vulkan
    bool has_window_width = false;
    int window_width = 0; // 0: what suits the display
    bool has_fov_scale = false;
    double fov_scale = 1;
    bool has_auto_skip_fmv = false;
    bool auto_skip_fmv = false;
    bool has_turbo_loads = false;
    bool turbo_loads = false; // from old files; never written
    bool has_fast_boot = false;
    bool fast_boot = false;
    bool has_bios_hle = false;
    bool bios_hle = false;
    bool has_fullscreen = false;
    int fullscreen = 0; // 0 windowed, 1 the desktop's resolution, 2 exclusive
    bool has_low_latency_input = false;
    bool low_latency_input = true;
    bool has_render_thread = false;
    bool render_thread = false;
    bool has_present_thread = false;
    bool present_thread = false;
    bool has_frame_generation = false;
    bool frame_generation = false;
    bool has_vsync = false;
    int vsync = 1; // -1 adaptive, 0 off, 1 on, 2 variable refresh rate
    bool has_frame_interpolation = false;
    bool frame_interpolation = false;
    bool has_frame_interpolation_fps = false;
    int frame_interpolation_fps = 0;
    bool has_internal_resolution = false;
    int internal_resolution = 0; // lines, or of IrLines (runtime_config.h)
    bool has_aspect_ratio = false;
    int aspect_w = 4, aspect_h = 3;
    bool has_adaptive_view = false;
    bool adaptive_view = false;

    // --- [audio] ---
    bool has_volume = false;
    int volume = 100;

    // --- [launcher] ---
    bool has_skip_launcher = false;
    bool skip_launcher = false;
    bool has_pause_in_menu = false;
    bool pause_in_menu = true; // the game waits while its menu is open

    // --- [netplay] ---
    bool has_player_name = false;
    std::string player_name;
    bool has_lobby_url = false;
    std::string lobby_url;

    // --- [hotkeys] ---
    bool has_rewind_pad = false;
    int rewind_pad = 1272; // Back and right stick
    bool has_save_state_menu_pad = false;
    int save_state_menu_pad = 2040; // Back and right shoulder
    bool has_fast_forward_pad = false;
    int fast_forward_pad = 1528; // Back and left shoulder
    bool has_fast_forward_speed = false;
    double fast_forward_speed = 4;
    bool has_fast_forward_mode = false;
    u8 fast_forward_mode = 0; // 0 while held, 1 on and off
    bool has_fast_forward_toggle_pad = false;
    int fast_forward_toggle_pad = 0;

    // --- [bios], [memcard] ---
    bool has_bios_path = false;
    std::filesystem::path bios_path;
    bool has_memcard_dir = false;
    std::filesystem::path memcard_dir;

    // --- [controller] ---
    bool has_device[SETTINGS_PLAYERS] = {};
    std::string device[SETTINGS_PLAYERS] = {"keyboard", "none", "none", "none", "none"}; // or a gamepad
    bool has_deadzone[SETTINGS_PLAYERS] = {};
    int deadzone[SETTINGS_PLAYERS] = {3277, 3277, 3277, 3277, 3277}; // of 32767
    bool has_shared_deadzone = false;
    int shared_deadzone = 3277; // for players without their own
    bool has_multitap = false;
    bool multitap = true;
    bool has_multitap_analog = false;
    bool multitap_analog = true;
    bool has_jogcon_force_feedback = false;
    bool jogcon_force_feedback = false;

    bool operator==(const UserSettings&) const = default;
};

// What the file doesn't say is as in `usual`; a value that isn't what it should be counts as not there. Never throws.
// `remarks`, if given, gets a sentence on each key and value that nobody understands.
UserSettings load_user_settings(const std::filesystem::path& path, const UserSettings& usual = {},
                                std::vector<std::string>* remarks = nullptr);
// False: can't write; `error`, if given, says why.
bool save_user_settings(const std::filesystem::path& path, const UserSettings& settings, std::string* error = nullptr);

// Where the player's choices lie.
struct SettingsFiles {
    std::filesystem::path common; // settings.toml
    std::filesystem::path game;   // empty: what is the game's own lies there as well
};
// The way to change what is kept: the files as they are now get what `change` does to them. Returns why that couldn't be saved;
// "": it is, or nothing had to be.
std::string change_user_settings(const SettingsFiles& files, const std::function<void(UserSettings&)>& change);

} // namespace PSXTovelV4
