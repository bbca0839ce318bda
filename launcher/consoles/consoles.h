// Features that only other consoles' launchers offer, such as cartridges in a controller's pak, battery saves, passwords and
// patches. A function has no effect on a game that doesn't offer its feature. Disc consoles offer none of them.
#pragma once

#include "launcher/model/model.h"

// --- Paks of the controllers: ports from 0 ---
int launcher_model_pak_ports(const LauncherModel* model);
bool launcher_model_tpak_enabled(const LauncherModel* model, int port);
void launcher_model_toggle_tpak(LauncherModel* model, int port);
void launcher_model_set_tpak_rom(LauncherModel* model, int port, const char* path);
void launcher_model_set_tpak_save(LauncherModel* model, int port, const char* path);
void launcher_model_clear_tpak(LauncherModel* model, int port);
void lm_inspect_tpak(LauncherModel* model, int port); // reads the cartridge's title and owner

// --- Saves ---
// Replaces the battery save with the file `from`. The previous save is kept as .bak.
void launcher_model_import_sram(LauncherModel* model, const char* from);
void launcher_model_clear_sram(LauncherModel* model);
void launcher_model_password_reload(LauncherModel* model);
void launcher_model_password_commit(LauncherModel* model, const char* text);

// --- Patches ---
void launcher_model_set_rom_patch(LauncherModel* model, const char* path);
void launcher_model_clear_rom_patch(LauncherModel* model);
void launcher_model_toggle_rom_patch(LauncherModel* model);
// Call before a launch. Returns false if the game couldn't be patched, with the reason in rom_patch_status.
bool launcher_model_prepare_rom_patch(LauncherModel* model);
void launcher_model_toggle_msu1(LauncherModel* model);
void launcher_model_set_msu1_dir(LauncherModel* model, const char* folder);
void launcher_model_apply_msu1_patch(LauncherModel* model); // patches a copy of the game
void launcher_model_skip_msu1_patch(LauncherModel* model);
void lm_persist_cart_rom(const LauncherModel* model); // remembers which file was played

// --- Sensors, guns, pens ---
void launcher_model_set_solar_zip(LauncherModel* model, const char* text);
void launcher_model_set_solar_country(LauncherModel* model, const char* text);
void launcher_model_set_solar_source(LauncherModel* model, int source);
void launcher_model_set_solar_manual_step(LauncherModel* model, int step);
void launcher_model_set_solar_full_sun(LauncherModel* model, int watts);
bool launcher_model_virtual_stylus_available(const LauncherModel* model);
bool launcher_model_virtual_stylus_enabled(const LauncherModel* model);
void launcher_model_toggle_virtual_stylus(LauncherModel* model);
void launcher_model_toggle_zapper_mouse(LauncherModel* model);
void launcher_model_toggle_zapper_crosshair(LauncherModel* model);
void launcher_model_begin_camera_capture(LauncherModel* model, u32 action);
void launcher_model_cancel_camera_capture(LauncherModel* model);

// --- Picture ---
void launcher_model_toggle_integer_scale(LauncherModel* model);
void launcher_model_toggle_hdpack(LauncherModel* model);
void launcher_model_set_hdpack_dir(LauncherModel* model, const char* folder);
