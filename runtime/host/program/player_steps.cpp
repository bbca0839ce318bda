// Reads the player's settings.toml. It overrides the title's defaults. The command line and the environment override it.
#include "runtime/host/program/start_steps.h"

#include "common/log.h"
#include "config/host_paths.h"
#include "config/names.h"
#include "platform/drives.h"
#include "platform/environment.h"
#include "runtime/input/wheel_force.h"
#include "runtime/media/disc_choice.h"
#include "runtime/menu/hotkeys.h"
#include "runtime/menu/shared_settings.h"
#include "runtime/render/backend.h"
#include "runtime/window/picture.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cmath>
#include <cstdlib>

namespace fs = std::filesystem;
using PSXTovelV4::UserSettings;

// --- Invalid settings ---

static bool is_fov_scale(double scale) { return std::isfinite(scale) && scale > 0 && scale <= 8; }

static void refuse_nonsense(const UserSettings& usual, const PSXTovelV4::RuntimeConfig& title, UserSettings& s) {
    if (s.renderer.is_chosen && s.renderer == GR_VULKAN && !title.offer_vulkan) {
        s.renderer.value = GR_OPENGL;
        log_info("settings requested Vulkan, but this game does not offer Vulkan in the launcher; using OpenGL.");
    }
    if (!is_fov_scale(s.fov_scale)) {
        log_error("settings.toml [video] fov_scale %g ignored (must be > 0 and <= 8)", s.fov_scale.value);
        s.fov_scale = usual.fov_scale;
    }
    for (const ShortcutSetting& shortcut : SHORTCUT_SETTINGS)
        if ((s.*shortcut.pad).is_chosen)
            (s.*shortcut.pad).value = usable_hotkey_code(s.*shortcut.pad, UserSettings().*shortcut.pad);
}

// --- Discs, cards and the BIOS ---

// Uses the disc that was chosen for the title. The title's own disc is used instead if the chosen one belongs to another game,
// or if only the title's own can be reached.
static void find_disc(const UserSettings& s, Start& start) {
    if (!s.disc_path.is_chosen) return;
    const fs::path chosen = resolve_persisted_disc_path(s.disc_path, exe_dir_from_argv(start.argv[0]));
    const DiscImageCheck check = validate_disc_image(chosen, start.title);
    const bool has_own = can_be_reached(start.choices.disc);
    if (check.found ? check.id_matches : !has_own)
        start.choices.disc = chosen;
    else if (start.args.disc.empty())
        log_warn("ignoring the selected disc, %s: it %s", chosen.c_str(),
                 check.found ? "belongs to another game" : "doesn't exist");
}

static void find_bios(const UserSettings& s, Start& start) {
    if (!s.bios_path.is_chosen || start.args.bios_chosen) return;
    start.args.bios = anchor_on_exe_dir(start.argv[0], s.bios_path).string();
    start.args.bios_chosen = true;
}

// Replaces the title's discs with the images that the player chose for them.
static void find_images(const UserSettings& s, Start& start) {
    std::vector<fs::path>& discs = start.title.discs;
    for (size_t i = 0; i < discs.size() && i < std::size(s.disc_images); i++) {
        const fs::path image = resolve_persisted_disc_path(s.disc_images[i], exe_dir_from_argv(start.argv[0]));
        if (can_be_reached(image)) discs[i] = image;
    }
}

void take_player_settings(Start& start) {
    const PSXTovelV4::GameConfig& title = start.title;
    UserSettings& s = start.settings;
    find_images(s, start);
    if (!title.config_path.empty() && title.players < 2) s.device[1].value.clear();
    if (title.runtime.lock_mode && title.runtime.p1_mode == PLAYER_DIGITAL && title.runtime.p2_mode == PLAYER_DIGITAL) {
        s.pad_mode[0].value = s.pad_mode[1].value = PLAYER_DIGITAL; // the title supports no other pads
        s.multitap_analog.value = false;
    }
    for (PSXTovelV4::Setting<fs::path>* file : {&s.memcard_dir, &s.memcard_card1, &s.memcard_card2})
        file->value = anchor_on_exe_dir(start.argv[0], *file);
    if (s.disc_selected.is_chosen && title.discs.size() > 1)
        start.choices.disc = normalize_disc_path_for_launch(
            resolve_selected_disc(title, std::clamp(s.disc_selected.value, 1, int(title.discs.size())), start.choices.disc));
    prefer_fast_renderer(start);
}

// --- Settings that only mods control on this console ---

static void leave_to_mods(const UserSettings& s, const PSXTovelV4::RuntimeConfig& title) {
    if (s.auto_skip_fmv) log_info("Skip FMVs is mod-owned on PSX; ignoring the legacy Settings value");
    if (s.turbo_loads)
        log_info("settings.toml [video] turbo_loads = true is DEPRECATED and ignored; enable the \"Fast "
                 "Loading (host pacing)\" mod instead. The stale key is dropped on the next settings save.");
    if (title.turbo_loads) log_info("Turbo loads is mod-owned on PSX; ignoring the legacy value");
    if (s.frame_interpolation || s.frame_interpolation_fps)
        log_info("Frame interpolation is mod-owned for this title; ignoring the legacy Settings value");
    const auto [width, height] = s.aspect_ratio.value;
    if (width * 3 != height * 4)
        log_info("widescreen is mod-owned on PSX; clamping display aspect %d:%d -> 4:3", width, height);
}

int read_player_settings(Start& start) {
    if (const char* disc = env_text("PSX_DISC"); *disc) start.args.disc = disc;
    unsetenv("PSX_DISC"); // a restarted program must not use this disc again
    start.usual = start.settings;
    start.settings = read_settings_file(exe_dir_from_argv(start.argv[0]) / "settings.toml", start.usual);
    // If the launcher opens, there is no need to wait for drives. It shows what isn't there yet.
    drives_may_sleep(skips_launcher(start));
    find_remembered_disc(start);
    take_game_settings(start, chosen_disc(start));
    refuse_nonsense(start.usual, start.title.runtime, start.settings);
    find_disc(start.settings, start);
    find_bios(start.settings, start);
    take_player_settings(start);
    leave_to_mods(start.settings, start.title.runtime);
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

bool second_player_joins(const Start& start) {
    return start.title.players > 1 && !start.title.runtime.has_p2_device && !start.settings.device[1].is_chosen;
}

static void describe_players(const UserSettings& s, const PSXTovelV4::RuntimeConfig& title, InputOptions& input) {
    for (const int i : {0, 1}) {
        InputPlayer& player = input.players[i];
        player.device = s.device[i];
        player.mode = s.pad_mode[i];
        if (s.deadzone[i].is_chosen || title.has_deadzone) player.deadzone = s.deadzone[i];
    }
    input.anti_deadzone = int(title.anti_deadzone);
    input.low_latency = env_number("PSX_LOW_LATENCY_INPUT", s.low_latency_input) != 0;
}

static PresentSettings describe_presentation(const UserSettings& s, const PSXTovelV4::GameConfig& title) {
    PresentSettings present;
    present.vsync = env_number("PSX_VSYNC", s.vsync);
    present.depth24_trailing_margin = int(title.runtime.depth24_trailing_margin);
    present.smooth_60fps = env_number("PSX_SMOOTH_60FPS", 0) != 0;
    present.interpolation = env_number("PSX_FRAME_INTERPOLATION", 0) != 0;
    constexpr int SLOWEST = 90;
    if (const int fps = env_number("PSX_FRAME_INTERPOLATION_FPS", 0); fps >= SLOWEST) present.interpolation_fps = fps;
    return present;
}

static HotkeySettings describe_hotkeys(const UserSettings& s) {
    HotkeySettings hotkeys;
    for (const ShortcutSetting& shortcut : SHORTCUT_SETTINGS) hotkeys.pads[shortcut.number] = s.*shortcut.pad;
    hotkeys.fast_forward_speed = s.fast_forward_speed;
    hotkeys.fast_forward_toggles = s.fast_forward_mode;
    return hotkeys;
}

// Passes the settings to the modules that use them. Environment variables override them.
int apply_choices(Start& start) {
    UserSettings& s = start.settings;
    SessionOptions& session = start.choices.session;
    session.window.width = s.window_width ? s.window_width : int(start.title.runtime.window_width);
    session.fullscreen = env_number("PSX_FULLSCREEN", s.fullscreen, FULLSCREEN_OFF, FULLSCREEN_EXCLUSIVE);
    unsetenv("PSX_FULLSCREEN"); // a restarted program must not use this value again
    session.audio_buffer_ms = int(start.title.runtime.buffer_ms);
    describe_players(s, start.title.runtime, session.input);
    session.input.second_joins = second_player_joins(start);
    s.fov_scale.value = fov_scale_from_environment(s.fov_scale);
    present_configure(describe_presentation(s, start.title));
    hotkeys_configure(describe_hotkeys(s));
    each_shared_setting([&](const auto& row) {
        if (row.apply) row.apply(s.*row.setting);
    });
    if (s.jogcon_force_feedback.is_chosen) psx_jogcon_ffb_set_player_enabled(s.jogcon_force_feedback);
    return GO_ON;
}
