#include "launcher/model/input.h"
#include "launcher/model/model_local.h"
#include "platform/files.h"

#include <filesystem>
#include <fstream>
#include <vector>

namespace fs = std::filesystem;

bool file_opens(const std::string& path) {
    std::error_code error;
    return !path.empty() && !fs::is_directory(path, error) && std::ifstream(path).is_open();
}

std::string file_name_part(const std::string& path) {
    const size_t slash = path.find_last_of("/\\");
    return slash == std::string::npos ? path : path.substr(slash + 1);
}

std::string sidecar_read(const char* name) {
    constexpr u64 LONGEST = 1 << 16;
    for (const std::string& file :
         {std::string(name), (fs::path(program_folder()) / file_name_part(name)).string()}) {
        std::string text;
        if (read_text_file(file, text, LONGEST) != FileRead::ok) continue;
        text.resize(std::min(text.find('\n'), text.size()));
        text.resize(text.find_last_not_of(" \t\r") + 1);
        if (file_opens(text)) return text;
    }
    return "";
}

static void write_into(const fs::path& folder, const std::string& name, const std::string& text) {
    const std::string file = (folder / name).string();
    std::error_code error;
    if (text.empty())
        fs::remove(file, error);
    else
        write_file_atomic(file, text.data(), text.size());
}

static std::vector<fs::path> sidecar_folders(const std::string& built_program) {
    std::error_code error;
    std::vector<fs::path> folders = {fs::current_path(error)};
    const auto add = [&](const fs::path& folder) {
        for (const fs::path& known : folders)
            if (folder.empty() || fs::equivalent(folder, known, error)) return;
        folders.push_back(folder);
    };
    add(program_folder());
    add(fs::path(built_program).parent_path());
    return folders;
}

void sidecar_write(const char* name, const std::string& text) {
    for (const fs::path& folder : sidecar_folders(""))
        write_into(folder, name, text.empty() ? "" : text + "\n");
}

void lm_persist_setup_sidecars(const LauncherModel* model) {
    const int discs = launcher_model_disc_count(model);
    std::vector<const char*> disc_paths;
    for (int i = 0; i < discs; i++)
        if (launcher_model_disc_ready(model, i)) disc_paths.push_back(launcher_model_disc_path(model, i));

    const auto line = [](const std::string& path) { return path.empty() ? "" : path + "\n"; };
    std::string disc_lines;
    for (const char* path : disc_paths) disc_lines += line(path);
    if (discs < 2) disc_lines = line(model->game.path);
    const std::string bios = launcher_model_bios_applies(model) ? line(model->settings.bios_path) : "";

    for (const fs::path& folder : sidecar_folders(model->relaunch_path)) {
        write_into(folder, file_name_part(text_or(model->info.rom_cache_name, "rom.cfg")),
                   line(model->game.path));
        write_into(folder, "disc.cfg", disc_lines);
        write_into(folder, "bios.cfg", bios);
    }
    if (model->info.persist_setup)
        model->info.persist_setup(model->info.persist_setup_user, model->game.path.c_str(),
                                  model->settings.bios_path);
    if (discs > 1 && model->info.persist_setup_discs)
        model->info.persist_setup_discs(disc_paths.data(), int(disc_paths.size()));
}
