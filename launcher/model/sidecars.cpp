// Remembers the game, its discs and the BIOS in the files that config/remembered.h describes.
#include "config/remembered.h"
#include "launcher/model/input.h"
#include "launcher/model/model_local.h"
#include "platform/drives.h"
#include "platform/files.h"

#include <filesystem>
#include <fstream>
#include <vector>

namespace fs = std::filesystem;

bool file_opens(const std::string& path) {
    return drive_answers(path) && is_file_or_drive(path) && std::ifstream(path).is_open();
}

std::string file_name_part(const std::string& path) {
    const size_t slash = path.find_last_of("/\\");
    return slash == std::string::npos ? path : path.substr(slash + 1);
}

bool path_fits(const char* path, std::string& error) {
    const bool fits = strlen(text_or(path, "")) < sizeof TovelLauncherCSettings::bios_path; // all path fields have this size
    error = fits ? "" : "That path is too long: " + std::string(path);
    return fits;
}

static const char* game_file(const LauncherModel* model) { return text_or(model->info.rom_cache_name, "rom.cfg"); }

std::string remembered_game(const LauncherModel* model) {
    for (const char* name : {game_file(model), "rom.cfg"})
        for (const fs::path& folder : setup_folders())
            if (const std::string path = remembered_path(name, folder); file_opens(path)) return path;
    return "";
}

static void remember(const fs::path& name, std::vector<fs::path> paths, const LauncherModel* model) {
    std::erase(paths, fs::path());
    for (const fs::path& folder : setup_folders(model->relaunch_path)) remember_paths(name, paths, folder);
}

static void remember_bios_file(const LauncherModel* model) {
    remember("bios.cfg", {launcher_model_bios_applies(model) ? model->settings.bios_path : ""}, model);
}

void remember_cartridge(const LauncherModel* model, const std::string& path) { remember(game_file(model), {path}, model); }

void remember_bios(const LauncherModel* model) {
    remember_bios_file(model);
    if (model->info.persist_setup) model->info.persist_setup(model->info.persist_setup_user, "", model->settings.bios_path);
}

void pass_on_discs(const LauncherModel* model) {
    std::vector<const char*> paths;
    for (int i = 0; i < launcher_model_disc_count(model); i++)
        paths.push_back(launcher_model_disc_ready(model, i) ? launcher_model_disc_path(model, i) : "");
    if (paths.size() > 1 && model->info.persist_setup_discs) model->info.persist_setup_discs(paths.data(), int(paths.size()));
}

void remember_setup(const LauncherModel* model) {
    const int discs = launcher_model_disc_count(model);
    std::vector<const char*> ready;
    for (int i = 0; i < discs; i++)
        if (launcher_model_disc_ready(model, i)) ready.push_back(launcher_model_disc_path(model, i));
    if (discs < 2) ready = {model->game.path.c_str()};

    remember(file_name_part(game_file(model)), {model->game.path}, model);
    remember("disc.cfg", {ready.begin(), ready.end()}, model);
    remember_bios_file(model);
    if (model->info.persist_setup)
        model->info.persist_setup(model->info.persist_setup_user, model->game.path.c_str(), model->settings.bios_path);
    pass_on_discs(model);
}
