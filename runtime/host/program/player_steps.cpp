// The player's settings.toml: over the title's wishes, under the command line and the environment.
#include "runtime/host/program/start_steps.h"

#include "common/log.h"
#include "config/host_paths.h"
#include "config/names.h"
#include "config/user_settings.h"
#include "platform/environment.h"
#include "runtime/audio/audio.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/frame/cadence.h"
#include "runtime/frame/present.h"
#include "runtime/host/disc_choice.h"
#include "runtime/host/messages.h"
#include "runtime/host/shared_settings.h"
#include "runtime/input/wheel_force.h"
#include "runtime/menu/hotkeys.h"
#include "runtime/render/backend.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cmath>
#include <cstdlib>

namespace fs = std::filesystem;
using PSXTovelV4::UserSettings;

// Out of the way, so that the next save doesn't write over what can still be mended.
static void set_broken_file_aside(const fs::path& file) {
    fs::path aside = file;
    aside += ".bad";
    std::error_code error;
    fs::remove(aside, error);
    fs::rename(file, aside, error);
    const std::string place =
        error ? "The broken file was left at:\n" + file.string() : "The broken file was preserved as:\n" + aside.string();
    launcher_warning("Settings file ignored",
                     "settings.toml has a TOML syntax error, so ALL settings in it were ignored this run "
                     "(renderer, BIOS/disc paths, everything).\n\n" +
                         place +
                         "\n\nFix the syntax error and restore the file, or set your options again from the "
                         "launcher (a fresh settings.toml will be written).");
}

template <typename T, typename U> static void take(bool has, const T& value, U& into) {
    if (has) into = U(value);
}

// --- Picture ---

static bool is_fov_scale(double scale) { return std::isfinite(scale) && scale > 0 && scale <= 8; }

static void apply_picture(const UserSettings& s, bool vulkan_offered, Choices& choices) {
    each_shared_setting([&](const auto& row) { take(s.*row.has, s.*row.setting, choices.video.*row.menu); });
    if (s.has_renderer && s.renderer == GR_VULKAN && !vulkan_offered) {
        choices.video.renderer = GR_OPENGL;
        log_info("settings requested Vulkan, but this game does not offer Vulkan in the launcher; using OpenGL.");
    }
    take(s.has_internal_resolution, s.internal_resolution, choices.video.resolution);
    take(s.has_window_width, s.window_width, choices.session.window.width);
    take(s.has_fullscreen, s.fullscreen, choices.session.fullscreen);
    take(s.has_vsync, s.vsync, choices.vsync);
    if (s.has_fov_scale && is_fov_scale(s.fov_scale))
        choices.fov_scale = s.fov_scale;
    else if (s.has_fov_scale)
        log_error("settings.toml [video] fov_scale %g ignored (must be > 0 and <= 8)", s.fov_scale);
}

// --- Controllers ---

static void apply_shortcuts(const UserSettings& s, Choices& choices) {
    const Choices usual;
    const auto chord = [&](bool has, int code, HotkeyShortcut shortcut) {
        if (has) choices.shortcut_pads[shortcut] = usable_hotkey_code(code, usual.shortcut_pads[shortcut]);
    };
    chord(s.has_rewind_pad, s.rewind_pad, SHORTCUT_REWIND);
    chord(s.has_save_state_menu_pad, s.save_state_menu_pad, SHORTCUT_SAVE_STATE_MENU);
    chord(s.has_fast_forward_pad, s.fast_forward_pad, SHORTCUT_FAST_FORWARD);
    chord(s.has_fast_forward_toggle_pad, s.fast_forward_toggle_pad, SHORTCUT_FAST_FORWARD_TOGGLE);
    take(s.has_fast_forward_speed, s.fast_forward_speed, choices.fast_forward_speed);
    take(s.has_fast_forward_mode, s.fast_forward_mode, choices.fast_forward_toggles);
}

static void apply_pads(const UserSettings& s, const PSXTovelV4::GameConfig& config, Choices& choices) {
    const PSXTovelV4::RuntimeConfig& title = config.runtime;
    InputOptions& input = choices.session.input;
    for (int i = 0; i < 2; i++) {
        take(s.has_device[i], s.device[i], input.players[i].device);
        take(s.has_pad_mode[i], s.pad_mode[i], input.players[i].mode);
        take(s.has_deadzone[i], s.deadzone[i], input.players[i].deadzone);
    }
    take(s.has_low_latency_input, s.low_latency_input, choices.low_latency_input);
    take(s.has_multitap_analog, s.multitap_analog, choices.multitap_analog);
    take(s.has_jogcon_force_feedback, s.jogcon_force_feedback, choices.wheel_force);
    if (!config.config_path.empty() && config.players < 2) input.players[1].device.clear();
    if (!title.lock_mode || title.p1_mode != PLAYER_DIGITAL || title.p2_mode != PLAYER_DIGITAL) return;
    input.players[0].mode = input.players[1].mode = PLAYER_DIGITAL; // the title knows no other pads
    choices.multitap_analog = false;
}

// --- Discs, cards and the BIOS ---

static void apply_files(const UserSettings& s, Start& start) {
    const auto beside_program = [&](const fs::path& p) { return anchor_on_exe_dir(start.argv[0], p); };
    Choices& choices = start.choices;
    if (s.has_bios_path && !start.args.bios_chosen) {
        start.args.bios = beside_program(s.bios_path).string();
        start.args.bios_chosen = true;
    }
    if (s.has_disc_path) {
        const fs::path chosen = resolve_persisted_disc_path(s.disc_path, exe_dir_from_argv(start.argv[0]));
        // It may be gone by now, or another title's; then this title's own will do.
        const DiscImageCheck check = validate_disc_image(chosen, start.title.id);
        if (choices.disc.empty() || (check.found && check.id_matches)) choices.disc = chosen;
    }
    const std::vector<fs::path>& roster = start.title.discs;
    if (s.has_disc_selected && roster.size() > 1)
        choices.disc = normalize_disc_path_for_launch(
            resolve_selected_disc(roster, std::clamp(s.disc_selected, 1, int(roster.size())), choices.disc));
    if (s.has_memcard_dir) choices.cards_folder = beside_program(s.memcard_dir);
    if (s.has_memcard_card1) choices.cards[0] = beside_program(s.memcard_card1);
    if (s.has_memcard_card2) choices.cards[1] = beside_program(s.memcard_card2);
    take(s.has_memcard_enable1, s.memcard_enable1, choices.card_enabled[0]);
    take(s.has_memcard_enable2, s.memcard_enable2, choices.card_enabled[1]);
}

// --- What mods decide on this console, whoever asked for it ---

static void leave_to_mods(const UserSettings& s, const PSXTovelV4::RuntimeConfig& title) {
    if (s.has_auto_skip_fmv ? s.auto_skip_fmv : title.auto_skip_fmv)
        log_info("Skip FMVs is mod-owned on PSX; ignoring the legacy Settings value");
    if (s.turbo_loads)
        log_info("settings.toml [video] turbo_loads = true is DEPRECATED and ignored; enable the \"Fast "
                 "Loading (host pacing)\" mod instead. The stale key is dropped on the next settings save.");
    if (title.turbo_loads) log_info("Turbo loads is mod-owned on PSX; ignoring the legacy value");
    const bool interpolates = s.has_frame_interpolation ? s.frame_interpolation : title.frame_interpolation;
    const int fps = s.has_frame_interpolation_fps ? s.frame_interpolation_fps : title.frame_interpolation_fps;
    if (interpolates || fps) log_info("Frame interpolation is mod-owned for this title; ignoring the legacy Settings value");
    const int width = s.has_aspect_ratio ? s.aspect_w : title.aspect_ratio_w;
    const int height = s.has_aspect_ratio ? s.aspect_h : title.aspect_ratio_h;
    if (width * 3 != height * 4)
        log_info("widescreen is mod-owned on PSX; clamping display aspect %d:%d -> 4:3", width, height);
}

void take_player_settings(const UserSettings& settings, Start& start) {
    apply_picture(settings, start.title.runtime.offer_vulkan, start.choices);
    apply_shortcuts(settings, start.choices);
    apply_pads(settings, start.title, start.choices);
    apply_files(settings, start);
    take(settings.has_volume, settings.volume, start.choices.volume);
    take(settings.has_skip_launcher, settings.skip_launcher, start.choices.skip_launcher);
    take(settings.has_language, settings.language, start.choices.language);
    take(settings.has_fast_boot, settings.fast_boot, start.choices.fast_boot);
    take(settings.has_bios_hle, settings.bios_hle, start.choices.bios_calls);
}

int read_player_settings(Start& start) {
    const fs::path file = exe_dir_from_argv(start.argv[0]) / "settings.toml";
    const UserSettings settings = PSXTovelV4::load_user_settings(file);
    if (settings.syntax_error) set_broken_file_aside(file);
    if (!settings.unreadable.empty())
        launcher_warning("Settings file ignored",
                         "settings.toml can't be read, so the settings in it don't count for this run, and none are "
                         "saved:\n\n" +
                             settings.unreadable);
    take_player_settings(settings, start);
    leave_to_mods(settings, start.title.runtime);
    return GO_ON;
}

// --- Once the launcher has closed ---

static double fov_scale_from_environment(double usual) {
    const char* text = env_text("PSX_GTE_FOV_SCALE");
    if (!*text) return usual;
    char* end;
    errno = 0;
    const double scale = strtod(text, &end);
    const bool is_number = end != text && errno != ERANGE;
    while (isspace(u8(*end))) end++;
    if (is_number && !*end && is_fov_scale(scale)) return scale;
    log_error("PSX_GTE_FOV_SCALE=\"%s\" ignored (must be a number > 0 and <= 8)", text);
    return usual;
}

// The choices reach those whom they concern; the environment has the last word.
int apply_choices(Start& start) {
    Choices& choices = start.choices;
    choices.fov_scale = fov_scale_from_environment(choices.fov_scale);
    g_video_vsync = env_number("PSX_VSYNC", choices.vsync);
    g_low_latency_input = env_number("PSX_LOW_LATENCY_INPUT", choices.low_latency_input) != 0;
    g_smooth_60fps = env_number("PSX_SMOOTH_60FPS", g_smooth_60fps) != 0;
    g_frame_interpolation = env_number("PSX_FRAME_INTERPOLATION", g_frame_interpolation) != 0;
    constexpr int SLOWEST = 90;
    if (const int fps = env_number("PSX_FRAME_INTERPOLATION_FPS", -1); fps == 0 || fps >= SLOWEST)
        g_frame_interpolation_fps = fps;
    std::copy_n(choices.shortcut_pads, SHORTCUTS, g_hotkey_pads);
    g_fast_forward_preference = choices.fast_forward_speed;
    g_fast_forward_toggle_mode = choices.fast_forward_toggles;
    host_volume_set(choices.volume);
    sio_set_multitap_analog(choices.multitap_analog);
    if (choices.wheel_force) psx_jogcon_ffb_set_player_enabled(*choices.wheel_force);
    return GO_ON;
}
