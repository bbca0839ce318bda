#include "launcher/pages/mod_commit.h"

#include "launcher/text.h"
#include "platform/clock.h"
#include "platform/threads.h"

static constexpr char USUAL_ERROR[] = "The mod operation failed.";

LauncherModPreparation* s_launch_commit;

static std::string last_error(const TovelLauncherCModProvider* mods) {
    return text_or(mods && mods->error ? mods->error(mods->user_data) : nullptr, USUAL_ERROR);
}

void mod_note_error(LauncherModel* model) {
    if (model) model->mods.error = last_error(model->info.mod_provider);
}

bool mod_commit_launch(LauncherModel* model) {
    if (!model) return true;
    const TovelLauncherCModProvider* mods = model->info.mod_provider;
    if (mods && mods->commit && !mods->commit(mods->user_data, launcher_model_effective_rom_path(model))) {
        mod_note_error(model);
        return false;
    }
    if (!model->info.bios_applies) return true;
    launcher_model_refresh_bios_status(model);
    if (!model->bios.accepted) model->error = model->bios.message;
    return model->bios.accepted;
}

// --- On a thread ---

void LauncherModCommitJob::arm(const TovelLauncherCModProvider* mods, const char* game) {
    provider = mods;
    path = text_or(game, "");
    error_text.clear();
    ok = done = false;
    running = start_pending = true;
}

void LauncherModCommitJob::start() {
    start_pending = false;
    const auto commit = [this] {
        try {
            ok = provider->commit(provider->user_data, path.c_str());
            if (!ok) error_text = last_error(provider);
        } catch (const std::exception& error) {
            ok = false;
            error_text = text_or(error.what(), USUAL_ERROR);
        } catch (...) {
            ok = false;
            error_text = "The mod operation raised an exception.";
        }
        done = true;
    };
    if (!start_thread(thread, commit)) {
        error_text = USUAL_ERROR;
        done = true;
    }
    // Waiting for a moment is usually enough for the commit to finish, so that no progress message flashes by.
    constexpr u32 MOMENT_MS = 200, STEP_MS = 5;
    for (u32 waited_ms = 0; !done && waited_ms < MOMENT_MS; waited_ms += STEP_MS) psx_host_sleep_ms(STEP_MS);
}

// --- Before PLAY ---

static constexpr char RAISED[] = "The mod preparation callback raised an exception.";

bool LauncherModPreparation::read_revision(const TovelLauncherCModProvider* mods, u64& out) {
    try {
        out = mods->prepare_revision(mods->user_data);
        return true;
    } catch (const std::exception& error) {
        error_text = text_or(error.what(), USUAL_ERROR);
    } catch (...) {
        error_text = RAISED;
    }
    failed = true;
    return false;
}

void LauncherModPreparation::observe(const TovelLauncherCModProvider* mods, const char* game, u64 new_revision) {
    provider = mods;
    path = text_or(game, "");
    revision = new_revision;
    observing = true;
    failed = false;
}

LauncherModPreparation::Answer LauncherModPreparation::request(const TovelLauncherCModProvider* mods, const char* game,
                                                               bool launch) {
    int answer = 0;
    error_text.clear();
    try {
        answer = mods->prepare(mods->user_data, game, game, launch);
        if (answer == 1) return READY;
        if (answer != 0) error_text = last_error(mods);
    } catch (const std::exception& error) {
        error_text = text_or(error.what(), USUAL_ERROR);
        failed = true;
    } catch (...) {
        error_text = RAISED;
        failed = true;
    }
    if (!error_text.empty()) return FAILED;
    launch_after_commit = launch;
    if (job.running || !mods->commit) return FAILED;
    job.arm(mods, game);
    return QUEUED;
}

static void show_error(LauncherModel* model, const LauncherModPreparation& preparation) {
    model->mods.error = preparation.error_text.empty() ? preparation.job.error_text : preparation.error_text;
    launcher_model_set_view(model, VIEW_MODS);
}

void mod_play(LauncherModel* model) {
    LauncherModPreparation* preparation = s_launch_commit;
    if (!preparation) {
        if (mod_commit_launch(model)) model->action = ACTION_PLAY;
        return;
    }
    if (preparation->job.running) return;
    preparation->failed = false;
    preparation->error_text.clear();
    const TovelLauncherCModProvider* mods = model->info.mod_provider;
    const char* game = launcher_model_effective_rom_path(model);
    auto answer = LauncherModPreparation::READY;
    if (mods && mods->commit && (model->info.resume_mode || !mods->prepare_supported)) {
        if (!mods->commit(mods->user_data, game)) {
            preparation->error_text = last_error(mods);
            answer = LauncherModPreparation::FAILED;
        }
    } else if (mods && mods->commit && mods->prepare && mods->prepare_revision) {
        u64 revision;
        answer = LauncherModPreparation::FAILED;
        if (preparation->read_revision(mods, revision)) {
            preparation->observe(mods, game, revision);
            answer = preparation->request(mods, game, true);
        }
    } else if (mods && mods->commit) {
        preparation->launch_after_commit = true;
        preparation->job.arm(mods, game);
        answer = LauncherModPreparation::QUEUED;
    }
    if (answer == LauncherModPreparation::FAILED) return show_error(model, *preparation);
    if (answer == LauncherModPreparation::QUEUED) return;
    model->mods.error.clear();
    model->action = ACTION_PLAY;
}

void mod_prepare_in_background(LauncherModel* model) {
    LauncherModPreparation* preparation = s_launch_commit;
    const TovelLauncherCModProvider* mods = model->info.mod_provider;
    const std::string game = launcher_model_effective_rom_path(model);
    if (!preparation || preparation->job.running || model->info.resume_mode || game.empty()) return;
    if (!mods || !mods->prepare_supported || !mods->commit || !mods->prepare || !mods->prepare_revision) return;
    const bool same_game = preparation->observing && preparation->provider == mods && preparation->path == game;
    if (same_game && preparation->failed) return;
    u64 revision;
    if (!preparation->read_revision(mods, revision)) {
        preparation->observe(mods, game.c_str(), 0);
        preparation->failed = true;
        return show_error(model, *preparation);
    }
    if (same_game && preparation->revision == revision) return;
    preparation->observe(mods, game.c_str(), revision);
    const auto answer = preparation->request(mods, game.c_str(), false);
    if (answer == LauncherModPreparation::FAILED) show_error(model, *preparation);
    if (answer == LauncherModPreparation::READY) model->mods.error.clear();
}
