// Decides which actions are possible now, and ends the first-run setup.
#include "launcher/model/model_local.h"

static bool bios_is_ready(const LauncherModel* model) { return !model->info.bios_applies || model->bios.accepted; }

bool launcher_model_can_launch(const LauncherModel* model) {
    if (!model || model->job.running || !game_is_identified(model) || !bios_is_ready(model)) return false;
    if (model->profile->disc_media) return disc_is_accepted(model);
    // A cartridge doesn't need its patched copy yet, because that is made when PLAY is pressed.
    return !launcher_model_rom_has_fingerprint(model) || launcher_model_rom_verified(model);
}

bool launcher_model_can_finish_setup(const LauncherModel* model) {
    if (!model || model->job.running || !game_is_identified(model) || !bios_is_ready(model) || !disc_is_accepted(model))
        return false;
    const int discs = launcher_model_disc_count(model);
    if (discs > 1 && launcher_model_discs_ready_count(model) < discs) return false;
    return !model->info.toolchain_step || model->setup.toolchain_ready;
}

void launcher_model_finish_setup(LauncherModel* model) {
    if (!launcher_model_can_finish_setup(model)) return;
    remember_setup(model);
    model->setup.open = false;
    model->status.clear();
    model->error.clear();
}

bool launcher_model_can_open_mods(const LauncherModel* model) {
    if (!model || model->netplay.active || model->job.running) return false;
    return !model->profile->disc_media || launcher_model_rom_verified(model);
}

bool launcher_model_netplay_available(const LauncherModel* model) {
    return model && model->info.netplay_offered && model->info.netplay;
}

bool launcher_model_netplay_disc_ok(const LauncherModel* model) {
    if (!launcher_model_netplay_available(model)) return false;
    return !model->profile->disc_media ||
           (launcher_model_rom_verified(model) && model->disc.fingerprint_ok && has_text(model->disc.fingerprint));
}

// --- Build tools ---

bool check_toolchain(LauncherModel* model) {
    const TovelLauncherCGameInfo& info = model->info;
    model->setup.toolchain_ready = info.toolchain_is_ready && info.toolchain_is_ready();
    const char* repaired = info.toolchain_repair_note ? info.toolchain_repair_note() : nullptr;
    if (has_text(repaired)) model->error = repaired;
    return model->setup.toolchain_ready;
}

static bool update_is_pending(const LauncherModel* model) {
    return model->setup.update_available && !model->setup.keep_current;
}

bool launcher_model_can_advance_toolchain(const LauncherModel* model) {
    if (!model || model->job.running) return model && !model->info.toolchain_step;
    const LauncherSetup& setup = model->setup;
    return !model->info.toolchain_step || (setup.toolchain_ready && !update_is_pending(model)) || setup.media_step ||
           setup.automatic_download || !setup.archive.empty() ||
           !model->info.toolchain_update_available; // "Next" then checks again, in case the player has installed the tools
}

void launcher_model_skip_toolchain_update(LauncherModel* model) {
    LauncherSetup& setup = model->setup;
    if (!model->info.toolchain_step || !setup.toolchain_ready || !setup.update_available) return;
    setup.keep_current = setup.media_step = true;
    model->status = "Keeping current toolchain — continue with BIOS and disc.";
}
