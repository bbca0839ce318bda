// Runs the host's long operations, one at a time, on a thread of their own. A start function fills in the job, and the thread
// then calls the host. In every frame, launcher_model_poll_prepare_disc shows the progress. At the end, it applies the result.
#include "launcher/model/model_local.h"
#include "platform/threads.h"

#include <algorithm>
#include <atomic>
#include <mutex>

namespace {

enum JobKind { PREPARE_DISC, REBUILD, TOOLCHAIN, PGO_OPTIMIZE, FMV_TIMING, BIOS_PREPARE, CONVERT_DUMP };
enum ToolchainMode { INSTALL_ARCHIVE, DOWNLOAD, DOWNLOAD_UPDATE };

struct LauncherPrepJob {
    // These fields are written before the thread starts.
    JobKind kind;
    ToolchainMode mode;
    std::string input, archive;
    TovelLauncherCGameInfo host;

    // These fields are written by the thread, and can be read once `done` is set.
    char output[512];
    char error[256];
    bool ok;

    // These fields are guarded by s_progress_lock.
    float progress;
    std::string status;
    bool has_news;

    std::atomic<bool> done;
    std::thread thread;
} s_job;
std::mutex s_progress_lock;

void take_progress(void*, float fraction, const char* text) {
    const std::lock_guard lock(s_progress_lock);
    if (fraction >= 0) s_job.progress = fraction;
    if (has_text(text)) s_job.status = text;
    s_job.has_news = true;
}

// --- On the job's thread ---

bool miss(const char* what) {
    copy_text(s_job.error, what);
    return false;
}

bool make(LauncherMakeFn callback, const char* missing) {
    LauncherPrepJob& job = s_job;
    if (!callback) return miss(missing);
    return callback(job.input.c_str(), job.output, sizeof job.output, job.error, sizeof job.error, take_progress, nullptr);
}

bool call_host() {
    LauncherPrepJob& job = s_job;
    const TovelLauncherCGameInfo& host = job.host;
    switch (job.kind) {
    case PREPARE_DISC:
        if (host.prepare_disc_with_progress || !host.prepare_disc)
            return make(host.prepare_disc_with_progress, "No prepare callback.");
        [[fallthrough]];
    case CONVERT_DUMP: return host.prepare_disc(job.input.c_str(), job.output, sizeof job.output, job.error, sizeof job.error);
    case REBUILD: return make(host.rebuild, "No rebuild callback.");
    case PGO_OPTIMIZE: return make(host.pgo_optimize, "No PGO optimize callback.");
    case FMV_TIMING: return make(host.fmv_timing, "No FMV timing optimize callback.");
    case TOOLCHAIN:
        if (!host.ensure_toolchain_with_progress) return miss("No toolchain ensure callback.");
        return host.ensure_toolchain_with_progress(job.mode, job.archive.empty() ? nullptr : job.archive.c_str(), job.error,
                                                   sizeof job.error, take_progress, nullptr);
    case BIOS_PREPARE:
        if (!host.bios_prepare) return miss("No BIOS prepare callback.");
        return host.bios_prepare(job.input.c_str(), job.error, sizeof job.error, take_progress, nullptr);
    }
    return false;
}

void job_thread() {
    s_job.ok = call_host();
    s_job.done = true;
}

// --- Starting ---

struct JobTexts {
    const char *title, *status;
};

void start(LauncherModel* model, JobKind kind, const std::string& input, JobTexts texts, ToolchainMode mode = DOWNLOAD,
           const std::string& archive = "") {
    LauncherPrepJob& job = s_job;
    if (job.thread.joinable()) job.thread.join();
    job.kind = kind;
    job.mode = mode;
    job.input = input;
    job.archive = archive;
    job.host = model->info;
    job.output[0] = job.error[0] = 0;
    job.ok = job.done = job.has_news = false;
    job.progress = -1;
    job.status.clear();
    model->error.clear();
    model->status = texts.status;
    model->job.title = texts.title;
    model->job.progress = -1;
    model->job.running = start_thread(job.thread, job_thread);
    if (model->job.running) return;
    model->status.clear();
    model->error = "Failed to start prepare thread.";
}

} // namespace

void launcher_model_start_prepare_disc(LauncherModel* model, const char* path) {
    const TovelLauncherCGameInfo& info = model->info;
    if (model->job.running || !has_text(path) || (!info.prepare_disc && !info.prepare_disc_with_progress)) return;
    if (model->game.path != path) {
        launcher_model_set_rom(model, path);
        remember_setup(model);
    }
    start(model, PREPARE_DISC, path, {"", text_or(info.prepare_status, "Preparing disc image…")});
}

void launcher_model_start_convert_dump(LauncherModel* model, const char* path) {
    if (model->job.running || !has_text(path) || !model->info.prepare_disc) return;
    start(model, CONVERT_DUMP, path, {"Convert 2448-byte dump", "Preparing disc image…"});
}

static bool has_game(LauncherModel* model, const char* otherwise) {
    if (model->game.path.empty()) model->error = otherwise;
    return !model->game.path.empty();
}

void launcher_model_start_rebuild(LauncherModel* model) {
    if (model->job.running || !model->info.rebuild || !has_game(model, "Select a ROM before rebuilding.")) return;
    start(model, REBUILD, model->game.path, {"", text_or(model->info.rebuild_status, "Building game…")});
}

void launcher_model_begin_bios_prepare(LauncherModel* model) {
    const TovelLauncherCGameInfo& info = model->info;
    if (model->job.running || !info.bios_prepare || !has_text(model->settings.bios_path)) return;
    start(
        model, BIOS_PREPARE, model->settings.bios_path,
        {launcher_model_bios_prepare_title(model), text_or(info.bios_prepare_progress, "Compiling your BIOS for this build…")});
}

void launcher_model_request_pgo_optimize(LauncherModel* model) {
    if (!model->job.running && model->info.pgo_optimize) model->confirm_pgo = true;
}

void launcher_model_pgo_confirm_cancel(LauncherModel* model) { model->confirm_pgo = false; }

void launcher_model_pgo_confirm_accept(LauncherModel* model) {
    model->confirm_pgo = false;
    if (model->job.running || !model->info.pgo_optimize) return;
    if (!has_game(model, "Select a disc image before optimizing FMV.")) return;
    start(model, PGO_OPTIMIZE, model->game.path,
          {"Optimize FMV Playback", text_or(model->info.pgo_status, "Optimizing FMV (instrument → train → rebuild)…")});
}

void launcher_model_request_fmv_timing_optimize(LauncherModel* model) {
    if (!model->job.running && model->info.fmv_timing) model->confirm_fmv_timing = true;
}

void launcher_model_fmv_timing_confirm_cancel(LauncherModel* model) { model->confirm_fmv_timing = false; }

void launcher_model_fmv_timing_confirm_accept(LauncherModel* model) {
    model->confirm_fmv_timing = false;
    if (model->job.running || !model->info.fmv_timing) return;
    if (!has_game(model, "Select a disc image before applying FMV timing.")) return;
    start(model, FMV_TIMING, model->game.path,
          {"Apply FMV Timing Opt", text_or(model->info.fmv_timing_status, "Regenerating sources and rebuilding…")});
}

void launcher_model_start_ensure_toolchain(LauncherModel* model) {
    LauncherSetup& setup = model->setup;
    const TovelLauncherCGameInfo& info = model->info;
    if (model->job.running) return;
    if (!info.toolchain_step) {
        setup.toolchain_ready = setup.media_step = true;
        return;
    }
    const bool update = setup.update_available && !setup.keep_current;
    model->error.clear();
    if ((setup.toolchain_ready || check_toolchain(model)) && !update) {
        setup.toolchain_ready = setup.media_step = true;
        model->status = "Using existing portable toolchain.";
    } else if (!info.ensure_toolchain_with_progress) {
        model->error = "Toolchain install is not available in this build.";
    } else if (setup.automatic_download) {
        start(model, TOOLCHAIN, "",
              update ? JobTexts{"Updating build tools…", "Downloading toolchain update…"}
                     : JobTexts{"Installing build tools…", "Downloading portable cmake/clang…"},
              update ? DOWNLOAD_UPDATE : DOWNLOAD);
    } else if (!setup.archive.empty()) {
        start(model, TOOLCHAIN, "", {"Installing build tools…", "Installing toolchain from zip…"}, INSTALL_ARCHIVE,
              setup.archive);
    } else if (info.toolchain_update_available) {
        model->error = "Select a cmake-clang-v1 toolchain zip, or enable automatic download.";
    } else if (model->error.empty()) {
        model->error = "No working build tools found. Install cmake and a C++ compiler, or select a cmake-clang-v1 "
                       "toolchain zip.";
    }
}

// --- Results ---

static void finish_wizard(LauncherModel* model) {
    if (launcher_model_can_finish_setup(model)) model->setup.open = false;
    model->setup.media_ready = true;
    remember_setup(model);
}

static void fail(LauncherModel* model, const char* usual_error) {
    model->status.clear();
    model->error = text_or(s_job.error, usual_error);
    if (s_job.kind == TOOLCHAIN) return;
    launcher_model_refresh_bios_status(model);
    if (model->setup.open) remember_setup(model);
}

static void apply_build(LauncherModel* model, const char* done, const char* restarting) {
    model->relaunch_path = s_job.output;
    finish_wizard(model);
    model->status = model->info.rebuild_relaunches ? restarting : done;
    if (model->info.rebuild_relaunches) model->action = ACTION_RELAUNCH;
}

static void apply_disc(LauncherModel* model) {
    const TovelLauncherCGameInfo& info = model->info;
    launcher_model_set_rom(model, s_job.output);
    if (info.generates_before_build && info.rebuild) {
        launcher_model_start_rebuild(model);
        if (model->job.running) model->status = text_or(info.prepare_done, "Sources ready — starting build…");
        return;
    }
    finish_wizard(model);
    model->status = text_or(info.prepare_done, "Disc ready.");
}

static void apply_result(LauncherModel* model) {
    const TovelLauncherCGameInfo& info = model->info;
    static constexpr const char* usual_errors[] = {
        "Disc prepare failed.",     "Rebuild failed.",      "Toolchain install failed.", "FMV optimize failed.",
        "FMV timing apply failed.", "BIOS prepare failed.", "Disc prepare failed."};
    const bool makes_file = s_job.kind != TOOLCHAIN && s_job.kind != BIOS_PREPARE;
    if (!s_job.ok || (makes_file && !s_job.output[0])) return fail(model, usual_errors[s_job.kind]);
    switch (s_job.kind) {
    case PREPARE_DISC: return apply_disc(model);
    case CONVERT_DUMP:
        launcher_model_set_rom(model, s_job.output);
        model->status = "Disc ready.";
        return;
    case REBUILD: return apply_build(model, text_or(info.rebuild_done, "Build complete."), "Build complete — restarting…");
    case PGO_OPTIMIZE:
        return apply_build(model, text_or(info.pgo_done, "FMV optimize complete."), "FMV optimize complete — restarting…");
    case FMV_TIMING:
        return apply_build(model, text_or(info.fmv_timing_done, "FMV timing applied."), "FMV timing applied — restarting…");
    case TOOLCHAIN:
        model->setup.toolchain_ready = model->setup.media_step = true;
        model->setup.keep_current = model->setup.update_available = false;
        model->status = "Build tools ready — continue with BIOS and disc.";
        return;
    case BIOS_PREPARE:
        launcher_model_refresh_bios_status(model);
        if (model->setup.open) finish_wizard(model);
        model->status = text_or(info.bios_prepare_done, "BIOS ready.");
        return;
    }
}

void launcher_model_poll_prepare_disc(LauncherModel* model) {
    LauncherJobView& view = model->job;
    if (!view.running) return;
    view.pulse = view.pulse + 0.02f > 1 ? 0 : view.pulse + 0.02f;
    const bool done = s_job.done; // read before the progress, because the last update could be missed otherwise
    {
        const std::lock_guard lock(s_progress_lock);
        if (s_job.has_news && s_job.progress >= 0) view.progress = std::min(s_job.progress, 1.f);
        if (s_job.has_news && !s_job.status.empty()) model->status = s_job.status;
        s_job.has_news = false;
    }
    if (!done) return;
    s_job.thread.join();
    s_job.output[sizeof s_job.output - 1] = s_job.error[sizeof s_job.error - 1] = 0;
    view = {};
    model->error.clear();
    apply_result(model);
}

void launcher_jobs_finish() {
    if (s_job.thread.joinable()) s_job.thread.join();
}
