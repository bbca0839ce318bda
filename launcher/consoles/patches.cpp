// Patches games. The patched copy is kept in a folder of its own, under a name made of both files' checksums. Only the copy for
// MSU-1 is next to the game.
#include "launcher/consoles/rom_patch.h"

#include "common/crc32.h"
#include "common/log.h"
#include "common/sha1.h"
#include "launcher/consoles/consoles.h"
#include "launcher/model/model.h"
#include "launcher/text.h"
#include "platform/files.h"

#include <filesystem>
#include <fmt/core.h>

constexpr u64 LARGEST_FILE = 1 << 30;

static std::string sha1_of(Bytes data) {
    Sha1 sha1;
    sha1.update(data.data(), data.size());
    return hex_text(sha1.finish());
}

static void forget_patched(LauncherModel* model) {
    model->game.prepared_path.clear();
    model->patched_rom_sha1.clear();
}

void launcher_model_set_rom_patch(LauncherModel* model, const char* path) {
    if (!model->info.rom_patch_offered || !path_fits(path, model->error)) return;
    copy_text(model->settings.rom_patch_path, path);
    model->settings.rom_patch_apply = has_text(path);
    forget_patched(model);
    model->rom_patch_status.clear();
}

void launcher_model_clear_rom_patch(LauncherModel* model) {
    TovelLauncherCSettings& s = model->settings;
    s.rom_patch_apply = 0;
    s.rom_patch_path[0] = s.rom_patch_source[0] = s.rom_patch_sha1[0] = s.rom_patch_crc32[0] = 0;
    forget_patched(model);
    model->rom_patch_status.clear();
}

void launcher_model_toggle_rom_patch(LauncherModel* model) {
    if (!model->info.rom_patch_offered) return;
    const bool has_patch = has_text(model->settings.rom_patch_path);
    model->settings.rom_patch_apply = has_patch && !model->settings.rom_patch_apply;
    if (has_patch)
        forget_patched(model);
    else
        model->rom_patch_status = "Select a patch file first.";
}

static std::string extension_of(const std::string& path) {
    const std::string extension = std::filesystem::path(path).extension().string();
    return extension.empty() || extension.size() >= 13 ? ".rom" : extension;
}

// Makes the patched copy of the game. Returns "" if it is ready, or else the reason why it isn't.
static std::string make_patched(LauncherModel* model) {
    TovelLauncherCSettings& s = model->settings;
    const TovelLauncherCGameInfo& info = model->info;
    if (!launcher_model_rom_verified(model) || model->game.sha1.empty())
        return "The source ROM must verify before applying a patch.";
    if (!has_text(s.rom_patch_path) || !has_text(info.rom_patch_cache_dir))
        return "Patch file or cache directory is unavailable.";
    std::vector<u8> source, patch, patched;
    if (read_file(model->game.path, source, LARGEST_FILE) != FileRead::ok ||
        read_file(s.rom_patch_path, patch, LARGEST_FILE) != FileRead::ok)
        return "Could not read the source ROM or patch file.";
    if (!rom_patch_apply(source, patch, patched)) return "Patch rejected: wrong source, invalid data, or checksum failure.";
    const std::string sha1 = sha1_of(patched);
    if (has_text(info.rom_patch_expected_sha1) && !same_text_any_case(info.rom_patch_expected_sha1, sha1.c_str()))
        return "This executable was built for a different patch release.";

    const std::string name = model->game.sha1 + "-" + sha1_of(patch) + extension_of(model->game.path);
    const std::string file = (std::filesystem::path(info.rom_patch_cache_dir) / name).string();
    if (!write_file_atomic(file, patched.data(), patched.size())) return "Could not write the patched-ROM cache.";
    model->game.prepared_path = file;
    model->patched_rom_sha1 = sha1;
    copy_text(s.rom_patch_sha1, sha1.c_str());
    copy_text(s.rom_patch_crc32, fmt::format("{:08x}", crc32_compute(patched.data(), patched.size())).c_str());
    copy_text(s.rom_patch_source, model->game.path.c_str());
    return "";
}

bool launcher_model_prepare_rom_patch(LauncherModel* model) {
    TovelLauncherCSettings& s = model->settings;
    forget_patched(model);
    if (!model->info.rom_patch_offered || !s.rom_patch_apply) {
        copy_text(s.rom_patch_source, model->game.path.c_str());
        s.rom_patch_sha1[0] = s.rom_patch_crc32[0] = 0;
        return true;
    }
    const std::string problem = make_patched(model);
    model->rom_patch_status = problem.empty() ? "Patch prepared and checksum-verified." : problem;
    return problem.empty();
}

// --- MSU-1: a copy beside the game that plays music from a folder ---

void launcher_model_toggle_msu1(LauncherModel* model) {
    if (model->info.msu1_supported) model->settings.msu1_enabled = !model->settings.msu1_enabled;
}

void launcher_model_set_msu1_dir(LauncherModel* model, const char* folder) {
    if (path_fits(folder, model->error)) copy_text(model->settings.msu1_dir, folder);
}

void launcher_model_apply_msu1_patch(LauncherModel* model) {
    if (!model->msu1_patch_offered || !launcher_model_rom_verified(model)) return;
    std::vector<u8> source, patch, patched;
    const char* patch_path = text_or(model->info.msu1_patch_path, "");
    if (read_file(model->game.path, source, LARGEST_FILE) != FileRead::ok ||
        read_file(patch_path, patch, LARGEST_FILE) != FileRead::ok || !ips_apply(source, patch, patched))
        return log_plain_error("launcher: IPS patch failed (%s)", patch_path);
    const std::filesystem::path game = model->game.path;
    const std::string file = (game.parent_path() / (game.stem().string() + ".msu1" + game.extension().string())).string();
    if (!write_file_atomic(file, patched.data(), patched.size()))
        return log_plain_error("launcher: cannot write %s", file.c_str());
    log_plain_error("launcher: wrote MSU-1 patched ROM: %s", file.c_str());
    model->msu1_patch_done = true;
    launcher_model_set_rom(model, file.c_str());
}

void launcher_model_skip_msu1_patch(LauncherModel* model) {
    if (!model->msu1_patch_offered) return;
    model->msu1_patch_offered = false;
    model->msu1_patch_done = true;
}
