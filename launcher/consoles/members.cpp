#include "launcher/consoles/consoles.h"
#include "launcher/consoles/other_bindings.h"
#include "launcher/model/model.h"
#include "launcher/text.h"

#include <algorithm>
#include <filesystem>

static void flip(i32& flag) { flag = !flag; }

// --- Paks of the controllers ---

int launcher_model_pak_ports(const LauncherModel* model) {
    int players = std::clamp<int>(model->info.players, 1, LAUNCHER_PLAYERS);
    if (model->profile->is_playstation() && !model->settings.multitap) players = std::min(players, 2);
    return std::min<int>(players, model->profile->pak_per_player ? LAUNCHER_PAK_PORTS : model->info.pak_ports);
}

static bool has_port(const LauncherModel* model, int port) { return port >= 0 && port < launcher_model_pak_ports(model); }

bool launcher_model_tpak_enabled(const LauncherModel* model, int port) {
    if (!has_port(model, port)) return false;
    const i32 state = model->settings.tpak_state[port];
    return state ? state > 0 : has_text(model->settings.tpak_rom[port]);
}

void launcher_model_toggle_tpak(LauncherModel* model, int port) {
    if (has_port(model, port)) model->settings.tpak_state[port] = launcher_model_tpak_enabled(model, port) ? -1 : 1;
}

void lm_inspect_tpak(LauncherModel* model, int port) {
    if (port < 0 || port >= LAUNCHER_PAK_PORTS) return;
    const char *rom = model->settings.tpak_rom[port], *save = model->settings.tpak_save[port];
    TovelLauncherCTpakInfo found = {};
    model->tpak_known[port] = has_port(model, port) && model->info.tpak_inspect && has_text(rom) &&
                              model->info.tpak_inspect(rom, has_text(save) ? save : nullptr, &found);
    model->tpak_info[port] = model->tpak_known[port] ? found : TovelLauncherCTpakInfo{};
}

void launcher_model_set_tpak_rom(LauncherModel* model, int port, const char* path) {
    if (!has_port(model, port) || !path_fits(path, model->error)) return;
    copy_text(model->settings.tpak_rom[port], path);
    if (has_text(path)) model->settings.tpak_state[port] = 1;
    lm_inspect_tpak(model, port);
}

void launcher_model_set_tpak_save(LauncherModel* model, int port, const char* path) {
    if (!has_port(model, port) || !path_fits(path, model->error)) return;
    copy_text(model->settings.tpak_save[port], path);
    lm_inspect_tpak(model, port);
}

void launcher_model_clear_tpak(LauncherModel* model, int port) {
    if (!has_port(model, port)) return;
    model->settings.tpak_rom[port][0] = model->settings.tpak_save[port][0] = 0;
    model->settings.tpak_state[port] = 0;
    lm_inspect_tpak(model, port);
}

// --- Sensors, guns, pens ---

void launcher_model_set_solar_zip(LauncherModel* model, const char* text) {
    if (model->info.solar_offered) copy_text(model->settings.solar_zip, trimmed(text_or(text, "")).c_str());
}
void launcher_model_set_solar_country(LauncherModel* model, const char* text) {
    if (model->info.solar_offered) copy_text(model->settings.solar_country, trimmed(text_or(text, "")).c_str());
}
void launcher_model_set_solar_source(LauncherModel* model, int source) {
    if (model->info.solar_offered) model->settings.solar_source = source != 0;
}
void launcher_model_set_solar_manual_step(LauncherModel* model, int step) {
    if (model->info.solar_offered) model->settings.solar_manual_step = std::clamp(step, 0, 8);
}
void launcher_model_set_solar_full_sun(LauncherModel* model, int watts) {
    if (model->info.solar_offered) model->settings.solar_full_sun = std::clamp(watts, 300, 1200);
}

bool launcher_model_virtual_stylus_available(const LauncherModel* model) { return model->info.stylus_offered; }
bool launcher_model_virtual_stylus_enabled(const LauncherModel* model) {
    return model->info.stylus_offered && model->settings.virtual_stylus >= 0;
}
void launcher_model_toggle_virtual_stylus(LauncherModel* model) {
    if (model->info.stylus_offered) model->settings.virtual_stylus = model->settings.virtual_stylus >= 0 ? -1 : 1;
}

static void toggle_zapper(LauncherModel* model, bool& flag) {
    if (!model->info.light_gun_offered) return;
    flag = !flag;
    if (!model->info.light_gun_in_settings)
        return launcher_binds_set_zapper(model, model->zapper_mouse, model->zapper_crosshair);
    model->settings.zapper_mouse = model->zapper_mouse ? 1 : -1;
    model->settings.zapper_crosshair = model->zapper_crosshair ? 1 : -1;
}
void launcher_model_toggle_zapper_mouse(LauncherModel* model) { toggle_zapper(model, model->zapper_mouse); }
void launcher_model_toggle_zapper_crosshair(LauncherModel* model) { toggle_zapper(model, model->zapper_crosshair); }

void launcher_model_begin_camera_capture(LauncherModel* model, u32 action) {
    if (action >= LAUNCHER_CAMERA_KEYS) return;
    model->capture = {};
    model->capture.camera = true;
    model->capture.camera_index = action;
}
void launcher_model_cancel_camera_capture(LauncherModel* model) { model->capture.camera = false; }

// --- Picture ---

void launcher_model_toggle_integer_scale(LauncherModel* model) {
    if (model->info.integer_scale_offered) flip(model->settings.integer_scale);
}
void launcher_model_toggle_hdpack(LauncherModel* model) {
    if (model->info.hdpack_offered) flip(model->settings.hdpack_enabled);
}
void launcher_model_set_hdpack_dir(LauncherModel* model, const char* folder) {
    if (path_fits(folder, model->error)) copy_text(model->settings.hdpack_dir, folder);
}

// --- Which cartridge was played ---

void lm_persist_cart_rom(const LauncherModel* model) {
    if (model->info.codegen_present || launcher_model_disc_count(model) > 1 || model->profile->disc_media) return;
    if (!file_opens(model->game.path)) return;
    if (launcher_model_rom_has_fingerprint(model) && !launcher_model_rom_verified(model)) return;
    std::error_code error;
    const std::string full = std::filesystem::absolute(model->game.path, error).string();
    if (!error) remember_cartridge(model, full);
}
