// settings.toml holds what the player chose. It is next to the executable. The folder "games" beside it has a file of the same
// kind for each game except the bundled one, with the choices for that game alone.
#pragma once

#include "common/types.h"
#include "config/names.h"

#include <filesystem>
#include <functional>
#include <string>
#include <utility>
#include <vector>

namespace PSXTovelV4 {

constexpr int SETTINGS_PLAYERS = 5, SETTINGS_DISCS = 8;

// A hotkey on a gamepad. 0 means none. All others are 1000 plus a mask of SDL's buttons.
enum HotkeyChord { HOTKEY_CHORD_BASE = 1000, HOTKEY_CHORD_MAX = HOTKEY_CHORD_BASE + 0x1FFFFF };

// A setting has its default value until the player chooses another one. Only chosen values are written to the file.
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

// Settings that each game has for itself. All other settings apply to every game.
struct GameSettings {
    // --- [disc], [memcard]: relative paths start at settings.toml's folder ---
    Setting<std::filesystem::path> disc_path;
    Setting<int> disc_selected = {1}; // chosen disc of a title that has several
    // Images of that title's discs, if the player has others than those in game.toml.
    Setting<std::filesystem::path> disc_images[SETTINGS_DISCS];
    Setting<std::filesystem::path> memcard_card1;
    Setting<std::filesystem::path> memcard_card2;
    Setting<bool> memcard_enable1 = {true};
    Setting<bool> memcard_enable2 = {true};

    // --- [controller] ---
    Setting<int> pad_mode[SETTINGS_PLAYERS] = {{1}, {1}, {1}, {1}, {1}}; // one of PlayerMode (names.h)

    // --- [localization] ---
    Setting<std::string> language = {"en"};

    // --- [kadenzo_timing] ---
    Setting<std::string> timing_mode = {"stock"}; // or "off", "medium", "permissive", "easy", "custom"
    Setting<int> extra_early;
    Setting<int> extra_late;

    bool operator==(const GameSettings&) const = default;
};

struct UserSettings : GameSettings {
    // True if the file exists but isn't valid. All other settings are then the same as without a file, and
    // the file is never overwritten.
    bool syntax_error = false;
    // Why the file can't be read, or empty.
    std::string unreadable;
    bool is_locked() const { return syntax_error || !unreadable.empty(); }

    // --- [video] ---
    Setting<int> renderer = {1}; // 0 software, 1 OpenGL, 2 Vulkan
    Setting<int> window_width;   // 0 for a size that suits the display
    Setting<double> fov_scale = {1};
    Setting<bool> auto_skip_fmv;
    Setting<bool> turbo_loads; // only read from old files, never written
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
    Setting<int> internal_resolution; // number of lines, or one of IrLines
    Setting<AspectRatio> aspect_ratio;
    Setting<bool> adaptive_view;

    // --- [audio] ---
    Setting<int> volume = {100};

    // --- [launcher] ---
    Setting<bool> skip_launcher;
    Setting<bool> pause_in_menu = {true}; // true if the game waits while its menu is open

    // --- [netplay] ---
    Setting<std::string> player_name;
    Setting<std::string> lobby_url;

    // --- [hotkeys] ---
    Setting<int> rewind_pad = {1272};          // Back and right stick
    Setting<int> save_state_menu_pad = {2040}; // Back and right shoulder
    Setting<int> fast_forward_pad = {1528};    // Back and left shoulder
    Setting<double> fast_forward_speed = {4};
    Setting<u8> fast_forward_mode; // 0 while the hotkey is held, 1 if the hotkey toggles it
    Setting<int> fast_forward_toggle_pad;

    // --- [bios], [memcard] ---
    Setting<std::filesystem::path> bios_path;
    Setting<std::filesystem::path> memcard_dir;

    // --- [controller] ---
    // Each player's device: "keyboard", "none" or a gamepad (see values.h).
    Setting<std::string> device[SETTINGS_PLAYERS] = {{"keyboard"}, {"none"}, {"none"}, {"none"}, {"none"}};
    Setting<int> deadzone[SETTINGS_PLAYERS] = {{3277}, {3277}, {3277}, {3277}, {3277}}; // from 0 to 32767
    Setting<int> shared_deadzone = {3277}; // dead zone of players who have none of their own
    Setting<bool> multitap = {true};
    Setting<bool> multitap_analog = {true};
    Setting<bool> jogcon_force_feedback;

    bool operator==(const UserSettings&) const = default;
};

// --- Every setting's row in the file ---

namespace settings_file {

template <typename T> struct Form; // defined in setting_forms.h
extern const Form<bool> SWITCH;
extern const Form<int> CHORD, DEADZONE, DISC_NUMBER, FRAMES, FULLSCREEN, INTERPOLATION_FPS, PAD_MODE, PERCENT, RENDERER,
    RESOLUTION, VSYNC, WINDOW_WIDTH;
extern const Form<u8> FAST_FORWARD_MODE;
extern const Form<double> NUMBER, SPEED;
extern const Form<std::string> DEVICE, TEXT, TIMING_MODE;
extern const Form<std::filesystem::path> PATH;
extern const Form<AspectRatio> ASPECT;

// These functions list all settings in the order of the file. A row's text is the beginning of its line: the key, padded, and
// the equals sign. `file` reads, writes or checks the settings.
template <typename File> void video(File& file, UserSettings& s) {
    file.table("video");
    file.row("renderer          = ", s.renderer, RENDERER);
    file.row("window_width      = ", s.window_width, WINDOW_WIDTH);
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
    file.row("vsync             = ", s.vsync, VSYNC);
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
    file.row("fast_forward_mode = ", s.fast_forward_mode, FAST_FORWARD_MODE);
    file.row("fast_forward_pad = ", s.fast_forward_pad, CHORD);
    file.row("fast_forward_toggle_pad = ", s.fast_forward_toggle_pad, CHORD);
}

template <typename File> void media(File& file, UserSettings& s) {
    file.table("bios");
    file.row("path = ", s.bios_path, PATH);
    file.table("disc");
    file.row("path = ", s.disc_path, PATH);
    file.row("selected = ", s.disc_selected, DISC_NUMBER);
    for (int i = 0; i < SETTINGS_DISCS; i++) file.row("image" + std::to_string(i + 1) + " = ", s.disc_images[i], PATH);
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
        const std::string player = "p" + std::to_string(i + 1) + "_";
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
    file.row("volume = ", s.volume, PERCENT);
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

} // namespace settings_file

// --- The file ---

// Reads the settings. Those that are missing or invalid are taken from `usual`. Never throws. If `remarks` isn't null, it
// receives a sentence on each key and value that isn't understood.
UserSettings load_user_settings(const std::filesystem::path& path, const UserSettings& usual = {},
                                std::vector<std::string>* remarks = nullptr);
// Saves the settings. Returns false if the file can't be written. If `error` isn't null, it receives the reason.
bool save_user_settings(const std::filesystem::path& path, const UserSettings& settings, std::string* error = nullptr);

// The files that hold the player's choices.
struct SettingsFiles {
    std::filesystem::path common; // settings.toml
    // Empty if the game's own settings are also in `common`.
    std::filesystem::path game;
};
// Changes saved settings: applies `change` to the current content of the files, and saves the result. Returns why it couldn't
// be saved, or "" on success or if nothing has changed.
std::string change_user_settings(const SettingsFiles& files, const std::function<void(UserSettings&)>& change);

} // namespace PSXTovelV4
