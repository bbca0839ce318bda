// Handles the choice of a BIOS. The host says whether an image can be used at once, only after it was built into the program,
// or not at all. The empty path stands for the built-in BIOS.
#include "launcher/model/model_local.h"

#include <filesystem>

namespace fs = std::filesystem;

bool launcher_model_bios_applies(const LauncherModel* model) { return model->info.bios_applies && !model->bios.overridden; }

bool launcher_model_bios_missing(const LauncherModel* model) {
    return launcher_model_bios_applies(model) && !model->bios.accepted;
}

// --- Asking the host ---

static LauncherBios verify_bios(const LauncherModel* model, const std::string& path) {
    const TovelLauncherCGameInfo& info = model->info;
    LauncherBios bios;
    if (!info.bios_verify && !info.bios_verify_for) {
        bios.accepted = path.empty() || file_opens(path);
        bios.message = path.empty() ? "Using OpenBIOS." : bios.accepted ? "" : "BIOS file not found.";
        return bios;
    }
    TovelLauncherCBiosVerify result = {};
    const int answered = info.bios_verify_for
                             ? info.bios_verify_for(info.bios_verify_user, path.c_str(), model->game.path.c_str(), &result)
                             : info.bios_verify(path.c_str(), &result);
    if (!answered && !path.empty()) {
        bios.message = "BIOS verification failed.";
        return bios;
    }
    result.message[sizeof result.message - 1] = 0;
    bios.overridden = result.overridden;
    bios.accepted = result.accepted || result.overridden;
    bios.crc_mismatch = result.crc_mismatch;
    bios.needs_build = result.needs_build && !path.empty();
    bios.message = result.message;
    if (path.empty() && bios.accepted && bios.message.empty() && !info.bios_optional) bios.message = "Using OpenBIOS.";
    return bios;
}

void launcher_model_refresh_bios_status(LauncherModel* model) {
    LauncherBios bios;
    if (model->info.bios_applies)
        bios = verify_bios(model, model->settings.bios_path);
    else
        bios.accepted = true;
    bios.change_pending = model->bios.change_pending;
    bios.previous_path = model->bios.previous_path;
    bios.play_prompt = model->bios.play_prompt;
    model->bios = bios;
}

// --- Choosing ---

static std::string full_path(const char* path) {
    if (!has_text(path)) return "";
    std::error_code error;
    const std::string full = fs::absolute(path, error).lexically_normal().string();
    return error ? path : full;
}

// Returns whether two paths name the same file. Some file systems are case-insensitive.
static bool is_same_file(const std::string& a, const std::string& b) {
    std::error_code error;
    if (!same_in_any_case(a, b)) return false;
    return a == b || !fs::exists(a, error) || !fs::exists(b, error) || fs::equivalent(a, b, error);
}

void launcher_model_set_bios_path(LauncherModel* model, const char* path) {
    copy_text(model->settings.bios_path, full_path(path).c_str());
    launcher_model_refresh_bios_status(model);
}

void launcher_model_request_bios_path(LauncherModel* model, const char* path) {
    const std::string wanted = full_path(path);
    if (is_same_file(wanted, model->settings.bios_path) || !path_fits(wanted.c_str(), model->error)) return;
    const LauncherBios candidate = verify_bios(model, wanted);
    if (wanted.empty() || (candidate.accepted && !candidate.needs_build)) {
        model->bios.change_pending = false;
        model->bios.previous_path.clear();
        launcher_model_set_bios_path(model, wanted.c_str());
        remember_bios(model);
    } else if (!candidate.needs_build) {
        model->error = candidate.message.empty() ? "That file is not a usable BIOS." : candidate.message;
    } else {
        if (!model->bios.change_pending) model->bios.previous_path = model->settings.bios_path;
        model->bios.change_pending = true;
        launcher_model_set_bios_path(model, wanted.c_str());
        if (model->bios.message.empty())
            model->bios.message = "This retail BIOS is not compiled into the current build. Generate & rebuild to add it "
                                  "(or Use OpenBIOS).";
    }
}

// --- Building it into the program ---

bool launcher_model_bios_prepare_available(const LauncherModel* model) {
    return model->info.codegen_present && model->info.bios_prepare;
}

const char* launcher_model_bios_prepare_title(const LauncherModel* model) {
    return text_or(model->info.bios_prepare_title, "Prepare this BIOS");
}

const char* launcher_model_bios_prepare_note(const LauncherModel* model) {
    return text_or(model->info.bios_prepare_note,
                   "This BIOS is not part of the build yet. Preparing it compiles a backend from your own image on this "
                   "machine, once; no disc or rebuild is needed. Or switch back to OpenBIOS to play now.");
}

const char* launcher_model_bios_prepare_button(const LauncherModel* model) {
    return text_or(model->info.bios_prepare_button, "Prepare BIOS");
}

static bool can_prepare_disc(const LauncherModel* model) {
    return model->info.prepare_disc || model->info.prepare_disc_with_progress;
}

static void build_bios_in(LauncherModel* model) {
    launcher_model_refresh_bios_status(model);
    if (model->job.running) return;
    if (launcher_model_bios_prepare_available(model) && has_text(model->settings.bios_path))
        return launcher_model_begin_bios_prepare(model);
    // If the build tools are missing, the setup wizard opens at the step that installs them.
    if (model->info.toolchain_step && !model->setup.toolchain_ready && !check_toolchain(model)) {
        model->setup.open = true;
        model->setup.media_step = false;
        return;
    }
    remember_setup(model);
    if (!model->game.path.empty() && can_prepare_disc(model))
        launcher_model_start_prepare_disc(model, std::string(model->game.path).c_str());
}

void launcher_model_bios_confirm_accept(LauncherModel* model) {
    model->bios.change_pending = false;
    model->bios.previous_path.clear();
    build_bios_in(model);
}

void launcher_model_bios_confirm_cancel(LauncherModel* model) {
    if (!model->bios.change_pending) return;
    const std::string previous = model->bios.previous_path;
    model->bios.change_pending = false;
    model->bios.previous_path.clear();
    copy_text(model->settings.bios_path, previous.c_str());
    launcher_model_refresh_bios_status(model);
}

// --- PLAY with a BIOS that can't be used yet ---

bool launcher_model_bios_blocks_play(const LauncherModel* model) {
    return launcher_model_bios_applies(model) && !model->job.running && game_is_identified(model) && disc_is_accepted(model) &&
           has_text(model->settings.bios_path) &&
           (model->bios.needs_build || (!model->info.bios_optional && !model->bios.accepted));
}

void launcher_model_bios_play_prompt(LauncherModel* model) { model->bios.play_prompt = true; }
void launcher_model_bios_play_cancel(LauncherModel* model) { model->bios.play_prompt = false; }

void launcher_model_bios_play_use_openbios(LauncherModel* model) {
    model->bios.play_prompt = false;
    launcher_model_request_bios_path(model, "");
}

void launcher_model_bios_play_generate(LauncherModel* model) {
    model->bios.play_prompt = false;
    build_bios_in(model);
}

// --- The setup wizard's step ---

bool launcher_model_setup_media_confirm_only(const LauncherModel* model) {
    return model->info.codegen_present && !model->info.toolchain_step && can_prepare_disc(model);
}

bool launcher_model_setup_needs_bios_regen(const LauncherModel* model) {
    return model->info.codegen_present && launcher_model_bios_applies(model) && has_text(model->settings.bios_path) &&
           model->bios.needs_build;
}

const char* launcher_model_setup_bios_regen_blocker(const LauncherModel* model) {
    if (!launcher_model_setup_needs_bios_regen(model)) return nullptr;
    if (model->job.running) return "Wait for the current job to finish";
    if (model->info.bios_prepare) return nullptr;
    if (!can_prepare_disc(model)) return "Generate is unavailable (project/SDK not found)";
    if (!game_is_identified(model)) return "Select a disc image first";
    if (launcher_model_discs_ready_count(model) < launcher_model_disc_count(model)) return "Locate every disc of the set first";
    return disc_is_accepted(model) ? nullptr : "Disc image not accepted";
}

bool launcher_model_can_start_bios_regen(const LauncherModel* model) {
    return launcher_model_setup_needs_bios_regen(model) && !launcher_model_setup_bios_regen_blocker(model);
}

void launcher_model_setup_start_bios_regen(LauncherModel* model) {
    if (launcher_model_can_start_bios_regen(model)) build_bios_in(model);
}
