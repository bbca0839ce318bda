#include "launcher/model/model.h"

#include "launcher/consoles/consoles.h"
#include "launcher/model/input.h"
#include "launcher/model/model_local.h"
#include "launcher/model/settings.h"

#include <algorithm>

// --- The host's record, with defaults filled in ---

static int disc_slots_in(const TovelLauncherCGameInfo& info) {
    if (!info.disc_roster) return 0;
    int count = 0;
    while (count < std::min<int>(info.disc_roster_count, LAUNCHER_DISCS) && has_text(info.disc_roster[count].default_path))
        count++;
    return count;
}

static void check_choices(TovelLauncherCChoices& choices, bool needs_values = false) {
    if (!choices.labels || choices.count < 1 || (needs_values && !choices.values)) choices = {};
}

static void fill_gaps(TovelLauncherCGameInfo& info) {
    info.title = text_or(info.title, "Unknown Game");
    info.media_noun = text_or(info.media_noun, "ROM");
    for (const char** text : {&info.region_label, &info.system_name, &info.system_id}) *text = text_or(*text, "");
    info.players = info.players == 0 ? 2 : std::clamp<int>(info.players, 1, LAUNCHER_PLAYERS);
    info.pad_kind = std::clamp(info.pad_kind, 0, 2);
    info.host_shortcut_count = info.host_shortcut_labels ? std::clamp<int>(info.host_shortcut_count, 0, LAUNCHER_SHORTCUTS) : 0;
    if (info.fast_forward_speed < 1) info.fast_forward_speed = 2;
    info.fast_forward_max = std::max(info.fast_forward_max, info.fast_forward_speed);
    if (info.fast_forward_scale < 1 || info.fast_forward_scale > 1000) info.fast_forward_scale = 1;
    if (!info.known_dumps || info.known_dump_count < 1) info.known_dumps = nullptr, info.known_dump_count = 0;
    if (!info.known_sha256) info.known_sha256_count = 0;
    if (!info.known_sha1) info.known_sha1_count = 0;
    if (!info.renderer_labels || info.renderer_count < 1) info.renderer_labels = nullptr, info.renderer_count = 0;
    info.renderer_count = std::min(info.renderer_count, 8);
    info.disc_roster_count = disc_slots_in(info);
    info.pak_ports = std::clamp<int>(info.pak_ports, 0, LAUNCHER_PAK_PORTS);
    for (TovelLauncherCChoices* choices : {&info.screen_kinds, &info.languages, &info.display_layouts, &info.aspects})
        check_choices(*choices);
    check_choices(info.internal_resolutions, true);
    check_choices(info.texture_filters, true);
}

// --- The player's settings, limited to what the game offers ---

// Terminates all strings, because the host's fields may lack a NUL.
static void end_texts(TovelLauncherCSettings& s) {
    const auto end = [](auto&... fields) { ((fields[sizeof fields - 1] = 0), ...); };
    end(s.msu1_dir, s.bios_path, s.memcard_path[0], s.memcard_path[1], s.audio_device, s.hdpack_dir, s.player_name, s.solar_zip,
        s.solar_country, s.shader_path, s.rom_patch_path, s.rom_patch_source, s.rom_patch_sha1, s.rom_patch_crc32, s.renderer);
    for (int i = 0; i < LAUNCHER_PLAYERS; i++) end(s.guid[i], s.pad_name[i]);
    for (int i = 0; i < LAUNCHER_PAK_PORTS; i++) end(s.tpak_rom[i], s.tpak_save[i]);
}

void normalize_settings(LauncherModel* model) {
    TovelLauncherCSettings& s = model->settings;
    const TovelLauncherCGameInfo& info = model->info;
    const auto one_of = [](i32 value, std::initializer_list<i32> known, i32 otherwise) {
        return std::find(known.begin(), known.end(), value) != known.end() ? value : otherwise;
    };
    s.rewind_depth = one_of(s.rewind_depth, {50, 100, 150, 200}, 50);
    s.rewind_interval = one_of(s.rewind_interval, {1, 4, 8, 12, 15}, 15);
    if (info.run_ahead_offered) s.run_ahead = std::clamp(s.run_ahead, 0, 4);
    if (info.frame_blend_offered) s.frame_blend = s.frame_blend != 0;
    if (info.scaling_filter_offered) {
        s.linear_filtering = s.linear_filtering != 0;
        if (s.linear_filtering) s.sharp_scaling = 0;
    }
    s.fast_forward_speed = s.fast_forward_speed < 1
                               ? info.fast_forward_speed
                               : std::clamp(s.fast_forward_speed, info.fast_forward_speed, info.fast_forward_max);
    if (info.light_gun_in_settings) { // otherwise, these settings are in the file with the bindings
        model->zapper_mouse = s.zapper_mouse >= 0;
        model->zapper_crosshair = s.zapper_crosshair >= 0;
    }
}

static int slot_of_disc_number(const LauncherModel* model, int number) {
    const int count = launcher_model_disc_count(model);
    for (int slot = 0; slot < count; slot++)
        if (launcher_model_disc_number(model, slot) == number) return slot;
    return count ? std::clamp(number - 1, 0, count - 1) : -1;
}

// --- Which console ---

static const LauncherProfile* choose_profile(const TovelLauncherCGameInfo& info) {
    if (const LauncherProfile* profile = launcher_profile_by_name(info.system_name)) return profile;
    const bool sounds_like_playstation = info.pad_modes_offered || info.display_extras_offered || info.renderer_offered ||
                                         info.internal_resolution_offered || info.bios_applies;
    return !has_text(info.system_name) && sounds_like_playstation ? launcher_profile_by_name("PLAYSTATION")
                                                                  : &launcher_default_profile();
}

static void set_up_players(LauncherModel* model) {
    model->info.players = std::min(model->info.players, model->profile->players);
    if (!model->info.pad_modes_offered || !model->profile->pad_type_count) return;
    for (int player = 0; player < model->info.players; player++) {
        i32& type = model->settings.pad_type[player];
        if (type <= 0) type = model->profile->pad_types[0].type;
    }
}

// --- What to play ---

static void choose_first_game(LauncherModel* model, const char* rom_path) {
    // Only the host knows whether the last disc belongs to this game.
    const bool host_decides = model->info.disc_selection_locked || model->profile->disc_media;
    if (host_decides || (has_text(rom_path) && file_opens(rom_path))) return launcher_model_set_rom(model, rom_path);
    const std::string last = remembered_game(model);
    // If there is no last game either, the page says that `rom_path` can't be opened.
    launcher_model_set_rom(model, last.empty() ? rom_path : last.c_str());
}

static void begin_setup(LauncherModel* model) {
    LauncherSetup& setup = model->setup;
    setup.open = model->info.setup_required;
    setup.automatic_download = model->info.toolchain_update_available;
    if (!model->info.toolchain_step || !setup.open) return;
    char installed[64] = "", latest[64] = "";
    if (!check_toolchain(model) || !model->info.toolchain_update_available) return;
    setup.update_available = model->info.toolchain_update_available(installed, latest, sizeof installed);
    setup.installed_version = installed;
    setup.latest_version = latest;
}

// --- Start and end ---

void launcher_model_init(LauncherModel* model, const TovelLauncherCSettings* settings, const TovelLauncherCGameInfo* info,
                         const char* rom_path) {
    *model = {};
    if (info) model->info = *info;
    fill_gaps(model->info);
    if (settings) model->settings = *settings;
    end_texts(model->settings);
    model->disc_slot = slot_of_disc_number(model, model->settings.disc_selected);
    model->direct_shortcut =
        model->info.direct_shortcut <= model->info.host_shortcut_count ? std::max(model->info.direct_shortcut, 0) - 1 : -1;
    normalize_settings(model);
    model->profile = choose_profile(model->info);
    set_up_players(model);
    begin_setup(model);

    choose_first_game(model, rom_path);
    launcher_model_refresh_bios_status(model);
    for (int slot = 0; slot < 2; slot++) launcher_model_set_memcard_path(model, slot, model->settings.memcard_path[slot]);
    launcher_model_apply_renderer_settings(model);
    for (int port = 0; port < LAUNCHER_PAK_PORTS; port++) lm_inspect_tpak(model, port);
    launcher_model_password_reload(model);
    if (has_text(model->info.mods_error)) {
        launcher_model_set_view(model, VIEW_MODS);
        model->mods.error = model->info.mods_error;
    }
    if (!has_text(model->info.match_end) || !launcher_model_netplay_available(model)) return;
    launcher_model_set_view(model, VIEW_NETPLAY_MODE);
    model->netplay.status = std::string("The match is over: ") + model->info.match_end;
    if (!model->netplay.status.ends_with('.')) model->netplay.status += '.';
}

void launcher_model_commit(const LauncherModel* model, TovelLauncherCSettings* out) {
    if (out) *out = model->settings;
    lm_persist_cart_rom(model);
    pass_on_discs(model);
}

void launcher_model_set_view(LauncherModel* model, int view) {
    if (view < 0 || view >= LAUNCHER_VIEWS) return;
    LauncherNetplayPages& netplay = model->netplay;
    if ((model->view == VIEW_NETPLAY || model->view == VIEW_NETPLAY_MODE) && view != model->view)
        netplay.list_requested = false, netplay.status.clear();
    const bool enters = is_netplay_view(view) && launcher_model_netplay_available(model) && !netplay.active;
    const bool leaves = view == VIEW_DASHBOARD && netplay.active;
    if (model->view == VIEW_SETTINGS && view != VIEW_SETTINGS) model->error.clear(); // the dashboard would show the error again
    model->view = view;
    if (!enters && !leaves) return;
    netplay.active = enters;
    if (model->info.view_changed) model->info.view_changed(enters, view);
}

void launcher_model_open_config(LauncherModel* model, int player) {
    model->config_player = std::clamp(player, 0, LAUNCHER_PLAYERS - 1);
    launcher_model_set_view(model, VIEW_CONTROLLER);
}

// --- Questions ---

bool launcher_model_can_restore_defaults(const LauncherModel* model) { return model && model->info.defaults; }

void launcher_model_request_restore_defaults(LauncherModel* model) {
    if (launcher_model_can_restore_defaults(model)) model->confirm_restore_defaults = true;
}

void launcher_model_restore_defaults(LauncherModel* model) {
    if (!launcher_model_can_restore_defaults(model)) return;
    model->settings = *model->info.defaults;
    end_texts(model->settings);
    normalize_settings(model);
    store_disc_number(model);
    launcher_model_refresh_bios_status(model);
    for (int slot = 0; slot < 2; slot++) launcher_model_set_memcard_path(model, slot, model->settings.memcard_path[slot]);
    launcher_model_apply_renderer_settings(model);
    model->confirm_restore_defaults = false;
}

void launcher_model_cancel_restore_defaults(LauncherModel* model) {
    if (model) model->confirm_restore_defaults = false;
}

void launcher_model_request_skip_toggle(LauncherModel* model) {
    if (model->settings.skip_launcher)
        model->settings.skip_launcher = 0;
    else
        model->confirm_skip_launcher = true;
}

void launcher_model_skip_confirm(LauncherModel* model) {
    model->settings.skip_launcher = 1;
    model->confirm_skip_launcher = false;
}

void launcher_model_skip_cancel(LauncherModel* model) { model->confirm_skip_launcher = false; }
