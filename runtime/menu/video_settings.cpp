#include "runtime/menu/video_settings.h"

#include "common/log.h"
#include "runtime/audio/audio.h"
#include "runtime/menu/game_menu.h"
#include "runtime/menu/shared_settings.h"
#include "runtime/netplay/netplay.h"
#include "runtime/render/features.h"
#include "runtime/resolution/resolution.h"
#include "runtime/window/cadence.h"
#include "runtime/window/osd.h"
#include "runtime/window/window.h"

using PSXTovelV4::UserSettings;

static PsxHostVideoSettings s_running; // settings in effect, without the fullscreen mode and the resolution
static PsxHostVideoSettings s_chosen;  // the settings that take effect after a restart
static PSXTovelV4::SettingsFiles s_files;
static int s_kept_volume, s_kept_fullscreen, s_kept_width;
static bool s_kept_pause_in_menu;
static int s_fullscreen_mode = FULLSCREEN_DESKTOP; // the fullscreen mode that the player last used

void video_settings_start(const PsxHostVideoSettings& running, const PSXTovelV4::SettingsFiles& files) {
    s_running = s_chosen = running;
    s_files = files;
    s_kept_volume = host_volume_get();
    s_kept_fullscreen = g_window_fullscreen.mode;
    s_kept_width = window_width();
    s_kept_pause_in_menu = g_pause_in_menu;
    if (running.fullscreen) s_fullscreen_mode = running.fullscreen;
}

void psx_video_current(PsxHostVideoSettings* out) {
    if (!out) return;
    *out = s_running;
    out->fullscreen = g_window_fullscreen.mode;
    out->resolution = resolution_wanted();
    out->supersample = resolution_supersample();
}

u32 video_restart_bits_for(const PsxHostVideoSettings& requested) {
    PsxHostVideoSettings running;
    psx_video_current(&running);
    return psx_host_video_restart_bits_backend(&running, &requested, resolution_can_change());
}

static bool set_fullscreen(int mode) {
    if (psx_window_fullscreen_set(g_sdl_window, &g_window_fullscreen, mode) != 0) return false;
    if (mode) s_fullscreen_mode = mode;
    refresh_host_display_cadence(true);
    apply_present_cadence();
    log_present_cadence();
    return true;
}

bool video_toggle_fullscreen(bool* is_fullscreen) {
    *is_fullscreen = g_window_fullscreen.mode == FULLSCREEN_OFF;
    return set_fullscreen(*is_fullscreen ? s_fullscreen_mode : int(FULLSCREEN_OFF));
}

// --- Saving ---

void warn_unsaved(const std::string& why) {
    log_warn("a change can't be saved and applies to this run only: %s", why.c_str());
    // Leaves out the path at the beginning, which is too long for the screen.
    const size_t reason = why.rfind(": ");
    host_osd_warn(
        ("This change can't be saved and applies to this run only:\n" + why.substr(reason == why.npos ? 0 : reason + 2))
            .c_str(),
        6000);
    tovel_ui_psx_menu_show_status("Not saved"); // the menu has just said "Saved"
}

static void keep(const std::function<void(UserSettings&)>& change) {
    if (s_files.common.empty()) return;
    const std::string why = change_user_settings(s_files, change);
    if (!why.empty()) warn_unsaved(why);
}

// Saves only the settings that the player has changed. The others may come from the command line, and only apply to this run.
static void keep_video(const PsxHostVideoSettings& before, const PsxHostVideoSettings& now) {
    keep([&](UserSettings& settings) {
        const auto store = [&](i32 old_value, i32 value, auto& setting) {
            if (old_value != value) setting.choose(value);
        };
        store(before.fullscreen, now.fullscreen, settings.fullscreen);
        store(before.resolution, now.resolution, settings.internal_resolution);
        each_shared_setting([&](const auto& row) {
            if (row.menu) store(before.*row.menu, now.*row.menu, settings.*row.setting);
        });
    });
}

void keep_volume() {
    if (host_volume_get() == s_kept_volume) return;
    s_kept_volume = host_volume_get();
    keep([](UserSettings& settings) { settings.volume.choose(s_kept_volume); });
}

void keep_fullscreen() {
    if (g_window_fullscreen.mode == s_kept_fullscreen) return;
    s_kept_fullscreen = g_window_fullscreen.mode;
    keep([](UserSettings& settings) { settings.fullscreen.choose(s_kept_fullscreen); });
}

void keep_window_size() {
    const int width = window_width();
    if (!width || width == s_kept_width) return;
    s_kept_width = width;
    keep([](UserSettings& settings) { settings.window_width.choose(s_kept_width); });
}

void keep_pause_in_menu() {
    if (g_pause_in_menu == s_kept_pause_in_menu) return;
    s_kept_pause_in_menu = g_pause_in_menu;
    keep([](UserSettings& settings) { settings.pause_in_menu.choose(s_kept_pause_in_menu); });
}

void keep_disc(int disc, const char* path) {
    if (!path) return;
    keep([&](UserSettings& settings) {
        settings.disc_selected.choose(disc);
        settings.disc_path.choose(path);
    });
}

// --- Changing ---

u32 psx_video_apply_live(const PsxHostVideoSettings* requested) {
    if (!requested) return 0;
    PsxHostVideoSettings before;
    psx_video_current(&before);
    const u32 changes = psx_host_video_live_changes(&before, requested);
    const bool playing_over_net = psx_netplay_active() != 0;
    PsxHostVideoSettings now = *requested;
    if (changes & VIDEO_LIVE_FULLSCREEN && !set_fullscreen(requested->fullscreen)) now.fullscreen = before.fullscreen;
    if (changes & VIDEO_LIVE_FRAME_GENERATION && !playing_over_net) {
        if (const GpuFrameGeneration* generation = gr_features().frame_generation) generation->set(requested->frame_generation);
        s_running.frame_generation = requested->frame_generation;
    }
    if (changes & VIDEO_LIVE_RESOLUTION && !playing_over_net) {
        const bool stays = requested->resolution == before.resolution; // only the supersampling changes
        video_resolution_apply_live(requested->resolution, stays && resolution_is_dynamic(), requested->supersample);
    }
    s_chosen.fullscreen = before.fullscreen;
    keep_video(s_chosen, now);
    if (now.fullscreen != before.fullscreen) s_kept_fullscreen = now.fullscreen;
    s_chosen = now;
    const bool refused = playing_over_net && changes & ~u32(VIDEO_LIVE_FULLSCREEN);
    return video_restart_bits_for(*requested) | (refused ? u32(VIDEO_REFUSED_LIVE) : 0);
}
