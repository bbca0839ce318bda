// The host's side of the menu. The menu's requests are stored here. Once per frame, the emulation thread carries them out.
#include "runtime/menu/menu.h"

#include "common/log.h"
#include "config/host_keymap.h"
#include "launcher/shell/shell.h"
#include "platform/environment.h"
#include "runtime/input/input.h"
#include "runtime/input/input_guard.h"
#include "runtime/input/players.h"
#include "runtime/menu/disc_menu.h"
#include "runtime/menu/disc_tray.h"
#include "runtime/menu/game_menu.h"
#include "runtime/menu/shared_settings.h"
#include "runtime/menu/video_settings.h"
#include "runtime/mods/launcher_provider.h"
#include "runtime/mods/options.h"
#include "runtime/netplay/netplay.h"
#include "runtime/render/features.h"
#include "runtime/reports/quit.h"
#include "runtime/window/message_boxes.h"
#include "runtime/window/osd.h"
#include "runtime/window/window.h"

#include <SDL3/SDL.h>
#include <cstdlib>
#include <fmt/format.h>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

// The requests since the last frame. A later request replaces an earlier one of the same kind, except for changes of mods,
// which are all kept. Never call the provider while this lock is held, because the provider has a lock of its own.
static struct {
    std::mutex mutex;
    PsxHostVideoSettings video; // settings that were in effect at the last frame
    bool netplay;
    std::optional<PsxHostVideoSettings> wanted_video;
    std::optional<int> exit;
    struct ModChange {
        // If `option` is empty, this turns the whole feature on or off. It is turned on if `value` is "true".
        std::string package, feature, option, value;
    };
    std::vector<ModChange> mods;
    int disc; // 0 if no disc was requested
    bool reload_bindings;
    bool pause;
} s_posts;

static const PsxMenuProvider* s_attached;
static std::string s_folder, s_assets;
static bool s_holds_guest; // the menu has called psx_host_pause_push()

template <typename Value> static Value take(Value& from, Value empty) {
    std::lock_guard lock(s_posts.mutex);
    return std::exchange(from, empty);
}

// --- The provider's operations ---

static int mh_set_paused(int paused) {
    std::lock_guard lock(s_posts.mutex);
    if (paused && s_posts.netplay) return 0;
    s_posts.pause = paused != 0;
    return 1;
}

static int mh_netplay_active() {
    std::lock_guard lock(s_posts.mutex);
    return s_posts.netplay;
}

static void mh_video_get(PsxHostVideoSettings* out) {
    if (!out) return;
    std::lock_guard lock(s_posts.mutex);
    *out = s_posts.video;
}

static u32 mh_video_apply(const PsxHostVideoSettings* requested) {
    if (!requested) return 0;
    std::lock_guard lock(s_posts.mutex);
    s_posts.wanted_video = *requested;
    u32 bits = video_restart_bits_for(*requested);
    if (s_posts.netplay && psx_host_video_live_changes(&s_posts.video, requested) & ~u32(VIDEO_LIVE_FULLSCREEN))
        bits |= VIDEO_AFTER_MATCH;
    return bits;
}

static int mh_mod_set(const char* package, const char* feature, const char* option, const char* value) {
    if (!package || !feature || !value) return 0;
    if (psx_netplay_active() && (!option || !psx_mod_option_live_host_only(package, feature))) return 0;
    std::lock_guard lock(s_posts.mutex);
    s_posts.mods.push_back({package, feature, option ? option : "", value});
    return option && psx_mod_option_live_capable(package, feature);
}

static void mh_reload_bindings() {
    std::lock_guard lock(s_posts.mutex);
    s_posts.reload_bindings = true;
}

static void mh_request_exit(int kind) {
    std::lock_guard lock(s_posts.mutex);
    s_posts.exit = kind;
}

static int mh_disc_insert(int disc) {
    if (disc < 1 || disc > psx_disc_tray_disc_count()) return -1;
    std::lock_guard lock(s_posts.mutex);
    if (s_posts.netplay) return DISC_TRAY_NETPLAY;
    s_posts.disc = disc;
    return 0;
}

// --- For providers with the launcher's pages: the parts of its records that matter in a running game ---

static void mh_launcher_game_info(TovelLauncherCGameInfo* out) {
    static constexpr const char* RENDERERS[] = {"Software", "OpenGL"};
    static const std::string s_config = s_folder + "/config.ini", s_binds = s_folder + "/keybinds.ini";
    if (!out) return;
    *out = {};
    out->title = g_title_name;
    out->system_name = "PLAYSTATION";
    out->system_id = "psx";
    out->media_noun = "Disc";
    out->config_ini_path = s_config.c_str();
    out->binds_path = s_binds.c_str();
    out->renderer_labels = RENDERERS;
    out->renderer_count = int(std::size(RENDERERS));
    out->mod_provider = PSXTovelV4::mod_runtime_launcher_provider();
    out->renderer_offered = out->render_pipeline_offered = out->pad_modes_offered = 1;
    out->renderers_with_threads = gr_renderers_with(&GpuFeatures::threads);
    out->resume_mode = 1;
}

static void mh_launcher_settings_get(TovelLauncherCSettings* out) {
    if (!out) return;
    PsxHostVideoSettings video;
    mh_video_get(&video);
    *out = {};
    out->fullscreen = video.fullscreen;
    each_shared_setting([&](const auto& row) {
        if (row.menu) out->*row.launcher = video.*row.menu;
    });
    for (const int player : {0, 1}) out->source[player] = i32(g_players[player].kind);
    out->enable_audio = out->window_scale = 1;
}

static u32 mh_launcher_settings_apply(const TovelLauncherCSettings* in) {
    if (!in) return 0;
    PsxHostVideoSettings video;
    mh_video_get(&video);
    if (!in->fullscreen || !video.fullscreen) video.fullscreen = in->fullscreen != 0;
    each_shared_setting([&](const auto& row) {
        if (row.menu) video.*row.menu = in->*row.launcher;
    });
    return mh_video_apply(&video);
}

static PsxMenuHost s_menu_host = {
    .version = 1,
    .set_paused = mh_set_paused,
    .netplay_active = mh_netplay_active,
    .video_get = mh_video_get,
    .video_apply = mh_video_apply,
    .mod_set = mh_mod_set,
    .reload_bindings = mh_reload_bindings,
    .request_exit = mh_request_exit,
    .disc_count = psx_disc_tray_disc_count,
    .disc_mounted = psx_disc_tray_mounted_disc,
    .disc_path = psx_disc_tray_disc_path,
    .disc_insert = mh_disc_insert,
    .launcher_game_info = mh_launcher_game_info,
    .launcher_settings_get = mh_launcher_settings_get,
    .launcher_settings_apply = mh_launcher_settings_apply,
    .assets_dir = "",
    .default_selection = 0,
    .reserved = {},
};

// --- Attaching ---

static int ovl_sink(const void* event, void*) { return s_attached->event ? s_attached->event(s_attached->user, event) : 0; }
static void ovl_draw(int width, int height, void*) {
    if (s_attached->draw) s_attached->draw(s_attached->user, width, height);
}
static bool menu_is_open() { return s_attached && s_attached->is_open && s_attached->is_open(s_attached->user); }
static void set_menu_open(bool open) {
    if (s_attached->set_open) s_attached->set_open(s_attached->user, open);
}

static void note_what_runs() {
    std::lock_guard lock(s_posts.mutex);
    psx_video_current(&s_posts.video);
    s_posts.netplay = psx_netplay_active() != 0;
}

static void disc_was_changed(void*, int disc, const char* path, int) {
    char text[32];
    snprintf(text, sizeof text, "Disc %d inserted", disc);
    host_osd_push(text, 2500);
    keep_disc(disc, path);
    if (path) g_restart_disc = path;
}

static bool refuses_pause(const char*) { return psx_netplay_active() != 0; }

void tovel_overlay_setup(const MenuOptions& options) {
    s_folder = options.folder;
    s_assets = options.folder + "/assets";
    video_settings_start(options.video, options.settings);
    host_keymap_load(s_folder + "/config.ini");
    psx_host_pause_set_refuse_probe(refuses_pause);
    psx_disc_tray_set_host_hook(disc_was_changed, nullptr);
    psx_runtime_menu_init();
    if (s_attached || !g_sdl_window || !env_on("PSX_OVERLAY", true)) return;

    const PsxMenuProvider* provider = psx_menu_provider() ? psx_menu_provider() : tovel_ui_psx_menu_provider();
    s_menu_host.assets_dir = s_assets.c_str();
    note_what_runs();
    if (!provider->attach || !provider->attach(provider->user, g_sdl_window, SDL_GL_GetCurrentContext(), &s_menu_host)) return;
    s_attached = provider;
    psx_host_set_input_sink(ovl_sink, nullptr);
    psx_host_overlay_set_draw_cb(ovl_draw, nullptr);
    psx_runtime_menu_set_fallback_enabled(false);
    log_info("in-game menu ready (%s)", provider->name ? provider->name : "provider");
}

static void release_guest() {
    if (s_holds_guest) psx_host_pause_pop();
    s_holds_guest = false;
}

void menu_detach() {
    if (!s_attached) return;
    keep_volume();
    keep_fullscreen();
    keep_window_size();
    psx_host_overlay_set_draw_cb(nullptr, nullptr);
    psx_host_set_input_sink(nullptr, nullptr);
    psx_host_set_ui_capture(false);
    release_guest();
    take(s_posts.pause, false);
    if (s_attached->detach) s_attached->detach(s_attached->user);
    s_attached = nullptr;
    psx_runtime_menu_set_fallback_enabled(true);
}

// --- Once a frame ---

static void change_disc() {
    const int disc = take(s_posts.disc, 0);
    if (!disc) return;
    const int result = psx_disc_tray_cycle(disc, DISC_TRAY_MENU);
    log_info("in-game menu disc %d -> %d", disc, result);
    if (result == DISC_TRAY_OK) return;
    host_osd_push("Disc unavailable. Check files and choose again.", 5000);
    set_menu_open(true);
}

// Saves the changed options for the next start. If possible, they also take effect at once.
static void change_mods() {
    const auto changes = take(s_posts.mods, {});
    for (const auto& change : changes) {
        const char *package = change.package.c_str(), *feature = change.feature.c_str();
        const char *option = change.option.c_str(), *value = change.value.c_str();
        if (!*option) {
            psx_mod_feature_enable(package, feature, change.value == "true");
        } else {
            psx_mod_feature_set_option(package, feature, option, value);
            psx_mod_set_option_live(package, feature, option, value);
        }
    }
    if (!changes.empty()) psx_mod_save_selection();
}

// Opens the menu when the window is minimized or the player switches to another desktop, because the
// player is busy elsewhere then.
static void open_menu_when_minimized() {
    static bool s_was_minimized;
    const bool is_minimized = g_sdl_window && SDL_GetWindowFlags(g_sdl_window) & SDL_WINDOW_MINIMIZED;
    if (!std::exchange(s_was_minimized, is_minimized) && is_minimized && !menu_is_open()) set_menu_open(true);
}

static void hold_or_release_guest() {
    bool wanted;
    {
        std::lock_guard lock(s_posts.mutex);
        wanted = s_posts.pause;
    }
    if (!wanted || !menu_is_open())
        release_guest();
    else if (!s_holds_guest)
        s_holds_guest = psx_host_pause_push("overlay");
}

static void leave() {
    const std::optional<int> kind = take(s_posts.exit, {});
    if (!kind) return;
    if (*kind == MENU_EXIT_FRONT_END) {
        if (!launcher_platform_can_open()) // without the launcher, the game would just restart
            return host_osd_warn("The launcher needs OpenGL 3.3,\nwhich isn't available.", 5000);
        log_info("in-game menu -> frontend loop");
        session_quit("menu_to_frontend", AFTER_SESSION_LAUNCHER);
    } else if (*kind == MENU_EXIT_RELAUNCH) {
        log_info("in-game menu -> relaunch for restart-only settings");
        // Keeps the current fullscreen mode, which a hotkey may have changed since the program was started.
        setenv("PSX_FULLSCREEN", std::to_string(g_window_fullscreen.mode).c_str(), 1);
        session_quit("menu_relaunch", AFTER_SESSION_RESTART);
    } else {
        session_quit("menu_quit");
    }
}

void host_pause_service() {
    if (!s_attached) return;
    note_what_runs();
    change_disc();
    change_mods();
    open_menu_when_minimized();
    const bool open = menu_is_open();
    if (!open && psx_host_ui_capture_active()) input_guard_open();
    psx_host_set_ui_capture(open);
    hold_or_release_guest();
    keep_pause_in_menu();
    if (const auto video = take(s_posts.wanted_video, {})) psx_video_apply_live(&*video);
    if (take(s_posts.reload_bindings, false)) {
        load_input_config(s_folder);
        host_keymap_load(s_folder + "/config.ini");
    }
    note_what_runs();
    leave();
}

// --- For debuggers ---

std::string psx_debug_menu_host_json() {
    const PsxMenuProvider* provider = s_attached ? s_attached : psx_menu_provider();
    PsxHostVideoSettings video;
    psx_video_current(&video);
    return fmt::format(R"("provider":"{}","attached":{:d},"default_selection":{},"open":{:d},"paused":{:d},)"
                       R"("pause_depth":{},"ui_capture":{:d},"netplay":{},"internal_resolution":{},"fullscreen":{},)"
                       R"("render_thread":{},"frame_generation":{},"disc_count":{},"disc_mounted":{})",
                       provider && provider->name ? provider->name : "", s_attached != nullptr, s_menu_host.default_selection,
                       menu_is_open(), s_holds_guest, psx_host_pause_depth(), psx_host_ui_capture_active(),
                       psx_netplay_active(), video.resolution, video.fullscreen, video.render_thread, video.frame_generation,
                       psx_disc_tray_disc_count(), psx_disc_tray_mounted_disc());
}
