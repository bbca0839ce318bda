// The player's settings.toml: over the title's wishes, under the command line and the environment.
#include "runtime/host/program/start_steps.h"

#include "common/log.h"
#include "config/user_settings.h"
#include "platform/environment.h"
#include "runtime/audio/audio.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/frame/cadence.h"
#include "runtime/frame/present.h"
#include "runtime/host/disc_choice.h"
#include "runtime/host/host_paths.h"
#include "runtime/host/messages.h"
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
    const std::string place = error ? "The broken file was left at:\n" + file.string()
                                    : "The broken file was preserved as:\n" + aside.string();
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

static void apply_fov_scale(const UserSettings& s, Choices& choices) {
    if (s.has_fov_scale && is_fov_scale(s.fov_scale))
        choices.fov_scale = s.fov_scale;
    else if (s.has_fov_scale)
        log_error("settings.toml [video] fov_scale %g ignored (must be > 0 and <= 8)", s.fov_scale);
    const char* text = env_text("PSX_GTE_FOV_SCALE");
    if (!*text) return;
    char* end;
    errno = 0;
    const double scale = strtod(text, &end);
    const bool is_number = end != text && errno != ERANGE;
    while (isspace(u8(*end))) end++;
    if (is_number && !*end && is_fov_scale(scale))
        choices.fov_scale = scale;
    else
        log_error("PSX_GTE_FOV_SCALE=\"%s\" ignored (must be a number > 0 and <= 8)", text);
}

static void apply_picture(const UserSettings& s, bool vulkan_offered, Choices& choices) {
    take(s.has_renderer, s.renderer, choices.video.renderer);
    if (s.has_renderer && s.renderer == GR_VULKAN && !vulkan_offered) {
        choices.video.renderer = GR_OPENGL;
        log_info("settings requested Vulkan, but this game does not offer Vulkan in the launcher; using "
                 "OpenGL.");
    }
    take(s.has_render_thread, s.render_thread, choices.video.render_thread);
    take(s.has_present_thread, s.present_thread, choices.video.present_thread);
    take(s.has_frame_generation, s.frame_generation, choices.video.frame_generation);
    take(s.has_internal_resolution, s.internal_resolution, choices.video.resolution);
    take(s.has_window_width, s.window_width, choices.session.window.width);
    take(s.has_fullscreen, s.fullscreen, choices.session.fullscreen);
    take(s.has_vsync, s.vsync, g_video_vsync);
    take(s.has_aspect_ratio, s.aspect_w, g_video_aspect_num);
    take(s.has_aspect_ratio, s.aspect_h, g_video_aspect_den);
    apply_fov_scale(s, choices);
}

// --- Controllers ---

static void apply_chord(bool has, int code, int& hotkey, int usual) {
    if (has) hotkey = usable_hotkey_code(code, usual);
}

static void apply_hotkeys(const UserSettings& s) {
    const UserSettings usual;
    int* const pads = g_hotkey_pads;
    apply_chord(s.has_rewind_pad, s.rewind_pad, pads[SHORTCUT_REWIND], usual.rewind_pad);
    apply_chord(s.has_save_state_menu_pad, s.save_state_menu_pad, pads[SHORTCUT_SAVE_STATE_MENU],
                usual.save_state_menu_pad);
    apply_chord(s.has_fast_forward_pad, s.fast_forward_pad, pads[SHORTCUT_FAST_FORWARD],
                usual.fast_forward_pad);
    apply_chord(s.has_fast_forward_toggle_pad, s.fast_forward_toggle_pad, pads[SHORTCUT_FAST_FORWARD_TOGGLE],
                usual.fast_forward_toggle_pad);
    take(s.has_fast_forward_speed, s.fast_forward_speed, g_fast_forward_preference);
    take(s.has_fast_forward_mode, s.fast_forward_mode, g_fast_forward_toggle_mode);
}

static void apply_pads(const UserSettings& s, const PSXTovelV4::GameConfig& config, InputOptions& input) {
    const PSXTovelV4::RuntimeConfig& title = config.runtime;
    for (int i = 0; i < 2; i++) {
        take(s.has_device[i], s.device[i], input.players[i].device);
        take(s.has_pad_mode[i], s.pad_mode[i], input.players[i].mode);
        take(s.has_deadzone[i], s.deadzone[i], input.players[i].deadzone);
    }
    take(s.has_low_latency_input, s.low_latency_input, g_low_latency_input);
    if (s.has_multitap_analog) sio_set_multitap_analog(s.multitap_analog);
    if (s.has_jogcon_force_feedback) psx_jogcon_ffb_set_player_enabled(s.jogcon_force_feedback);
    if (!config.config_path.empty() && config.players < 2) input.players[1].device.clear();
    constexpr int DIGITAL = 2;
    if (!title.lock_mode || title.p1_mode != DIGITAL || title.p2_mode != DIGITAL) return;
    input.players[0].mode = input.players[1].mode = DIGITAL; // the title knows no other pads
    sio_set_multitap_analog(false);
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
        std::error_code ignored; // it may be gone by now; then the title's own will do
        if (choices.disc.empty() || fs::exists(chosen, ignored)) choices.disc = chosen;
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
    if (interpolates || fps)
        log_info("Frame interpolation is mod-owned for this title; ignoring the legacy Settings value");
    if (g_video_aspect_num * 3 == g_video_aspect_den * 4) return;
    log_info("widescreen is mod-owned on PSX; clamping display aspect %d:%d -> 4:3", g_video_aspect_num,
             g_video_aspect_den);
    g_video_aspect_num = 4;
    g_video_aspect_den = 3;
}

// --- The environment has the last word ---

static void apply_environment() {
    g_low_latency_input = env_number("PSX_LOW_LATENCY_INPUT", g_low_latency_input) != 0;
    g_video_vsync = env_number("PSX_VSYNC", g_video_vsync);
    g_smooth_60fps = env_number("PSX_SMOOTH_60FPS", g_smooth_60fps) != 0;
    g_frame_interpolation = env_number("PSX_FRAME_INTERPOLATION", g_frame_interpolation) != 0;
    constexpr int SLOWEST = 90;
    if (const int fps = env_number("PSX_FRAME_INTERPOLATION_FPS", -1); fps == 0 || fps >= SLOWEST)
        g_frame_interpolation_fps = fps;
}

void take_player_settings(const UserSettings& settings, Start& start) {
    const PSXTovelV4::RuntimeConfig& title = start.title.runtime;
    apply_picture(settings, title.offer_vulkan, start.choices);
    apply_hotkeys(settings);
    apply_pads(settings, start.title, start.choices.session.input);
    apply_files(settings, start);
    if (settings.has_volume) host_volume_set(settings.volume);
    take(settings.has_skip_launcher, settings.skip_launcher, start.choices.skip_launcher);
    take(settings.has_language, settings.language, start.choices.language);
    take(settings.has_fast_boot, settings.fast_boot, start.choices.fast_boot);
    take(settings.has_bios_hle, settings.bios_hle, start.choices.bios_calls);
    leave_to_mods(settings, title);
    apply_environment();
}

int read_player_settings(Start& start) {
    const fs::path file = exe_dir_from_argv(start.argv[0]) / "settings.toml";
    const UserSettings settings = PSXTovelV4::load_user_settings(file);
    if (settings.syntax_error) set_broken_file_aside(file);
    take_player_settings(settings, start);
    return GO_ON;
}
