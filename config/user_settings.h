// settings.toml: what the player chose. Lies beside the executable, and beside it the folder "games": there each game but the one
// that comes along has a file of the same kind, with what was chosen for it alone.
#pragma once

#include "common/types.h"

#include <filesystem>
#include <functional>
#include <string>
#include <utility>
#include <vector>

namespace PSXTovelV4 {

constexpr int SETTINGS_PLAYERS = 5;

// Hotkeys on gamepads: 0 is none, from 1000 on a mask of SDL's buttons.
enum HotkeyChord { HOTKEY_CHORD_BASE = 1000, HOTKEY_CHORD_MAX = HOTKEY_CHORD_BASE + 0x1FFFFF };

// What the player chose. Until he does, the value is what is usual, and it isn't written.
template <typename T> struct Setting {
    T value{};
    bool is_chosen = false;

    operator const T&() const { return value; }
    void choose(T wanted) {
        value = std::move(wanted);
        is_chosen = true;
    }
    bool operator==(const Setting&) const = default;
};

struct AspectRatio {
    int width = 4, height = 3;
    bool operator==(const AspectRatio&) const = default;
};

// What the player chose for one game; all else holds for every game.
struct GameSettings {
    // --- [disc], [memcard]: relative paths start at settings.toml's folder ---
    Setting<std::filesystem::path> disc_path;
    Setting<int> disc_selected = {1}; // of a title's several discs
    Setting<std::filesystem::path> memcard_card1;
    Setting<std::filesystem::path> memcard_card2;
    Setting<bool> memcard_enable1 = {true};
    Setting<bool> memcard_enable2 = {true};

    // --- [controller] ---
    Setting<int> pad_mode[SETTINGS_PLAYERS] = {{1}, {1}, {1}, {1}, {1}}; // PlayerMode (names.h)

    // --- [localization] ---
    Setting<std::string> language = {"en"};

    // --- [kadenzo_timing] ---
    Setting<std::string> timing_mode = {"stock"}; // or "off", "medium", "permissive", "easy", "custom"
    Setting<int> extra_early;
    Setting<int> extra_late;

    bool operator==(const GameSettings&) const = default;
};

struct UserSettings : GameSettings {
    // The file is there but not as it should be: all else is as if it weren't, and it is never written over.
    bool syntax_error = false;
    std::string unreadable; // why it can't even be read
    bool is_locked() const { return syntax_error || !unreadable.empty(); }

    // --- [video] ---
    Setting<int> renderer = {1}; // 0 software, 1 OpenGL, 2 Vulkan
    Setting<int> window_width;   // 0: what suits the display
    Setting<double> fov_scale = {1};
    Setting<bool> auto_skip_fmv;
    Setting<bool> turbo_loads; // from old files; never written
    Setting<bool> fast_boot;
    Setting<bool> bios_hle;
    Setting<int> fullscreen; // 0 windowed, 1 the desktop's resolution, 2 exclusive
    Setting<bool> low_latency_input = {true};
    Setting<bool> render_thread;
    Setting<bool> present_thread;
    Setting<bool> frame_generation;
    Setting<int> vsync = {1}; // -1 adaptive, 0 off, 1 on, 2 variable refresh rate
    Setting<bool> frame_interpolation;
    Setting<int> frame_interpolation_fps;
    Setting<int> internal_resolution; // lines, or of IrLines (runtime_config.h)
    Setting<AspectRatio> aspect_ratio;
    Setting<bool> adaptive_view;

    // --- [audio] ---
    Setting<int> volume = {100};

    // --- [launcher] ---
    Setting<bool> skip_launcher;
    Setting<bool> pause_in_menu = {true}; // the game waits while its menu is open

    // --- [netplay] ---
    Setting<std::string> player_name;
    Setting<std::string> lobby_url;

    // --- [hotkeys] ---
    Setting<int> rewind_pad = {1272};          // Back and right stick
    Setting<int> save_state_menu_pad = {2040}; // Back and right shoulder
    Setting<int> fast_forward_pad = {1528};    // Back and left shoulder
    Setting<double> fast_forward_speed = {4};
    Setting<u8> fast_forward_mode; // 0 while held, 1 on and off
    Setting<int> fast_forward_toggle_pad;

    // --- [bios], [memcard] ---
    Setting<std::filesystem::path> bios_path;
    Setting<std::filesystem::path> memcard_dir;

    // --- [controller] ---
    Setting<std::string> device[SETTINGS_PLAYERS] = {{"keyboard"}, {"none"}, {"none"}, {"none"}, {"none"}}; // or a gamepad
    Setting<int> deadzone[SETTINGS_PLAYERS] = {{3277}, {3277}, {3277}, {3277}, {3277}};                     // of 32767
    Setting<int> shared_deadzone = {3277}; // for players without their own
    Setting<bool> multitap = {true};
    Setting<bool> multitap_analog = {true};
    Setting<bool> jogcon_force_feedback;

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
