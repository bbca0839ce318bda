// Mods from the folder "mods" beside the program. Without it none of this does anything.
#include "runtime/host/program/start_steps.h"

#include "common/log.h"
#include "runtime/devices/spu/spu_shadow.h"
#include "runtime/hooks/overrides.h"
#include "runtime/host/host_paths.h"
#include "runtime/mods/enhancements.h"
#include "runtime/mods/mod_runtime.h"
#include "runtime/mods/speed.h"
#include "runtime/state/rewind.h"
#include "runtime/state/savestate.h"

#include <cstdlib>

namespace fs = std::filesystem;

int read_mods(Start& start) {
    const fs::path folder = exe_dir_from_argv(start.argv[0]) / "mods";
    std::error_code ignored;
    if (!fs::is_directory(folder, ignored)) return GO_ON;
    PSXTovelV4::register_builtin_plugins();
    std::string error;
    start.has_mods = PSXTovelV4::mod_runtime_initialize(folder, start.title.id, start.title.entry_pc,
                                                        start.title.exe_path, &error);
    if (!start.has_mods) log_error("mods unavailable: %s", error.c_str());
    return GO_ON;
}

// What the program's own mods want of it. The picture's part: apply_look.
static void grant_requests() {
    PsxHostEnhRequests asked;
    psx_host_enh_requests(&asked);
    if (asked.audio) spu_shadow_set_enabled(true);
    psx_rewind_set_enabled(asked.rewind);
    if (asked.rewind) {
        psx_rewind_set_depth(asked.rewind_depth);
        psx_rewind_set_interval(asked.rewind_interval);
    }
    if (asked.crt || asked.image || asked.audio || asked.rewind)
        log_info("host enhancements:%s%s%s%s", asked.crt ? " CRT Filter" : "",
                 asked.image ? " Image Filtering" : "", asked.audio ? " Enhanced Audio" : "",
                 asked.rewind ? " Rewind" : "");
}

int activate_mods(Start& start) {
    if (!start.has_mods) return GO_ON;
    std::string error;
    if (!PSXTovelV4::mod_runtime_commit(start.disc, &error, true)) {
        log_error("cannot launch with selected mods: %s", error.c_str());
        return EXIT_FAILURE;
    }
    PSXTovelV4::mod_runtime_activate_plugins();
    if (const char* fault = PSXTovelV4::mod_runtime_activation_error()) {
        log_error("%s", fault);
        return EXIT_FAILURE;
    }
    func_override_install();
    grant_requests();
    const fs::path changed = PSXTovelV4::mod_runtime_effective_disc_path();
    if (changed.empty()) return GO_ON;
    log_info("stock disc remains %s; mounting private mod cache %s", start.disc.c_str(), changed.c_str());
    start.disc = changed;
    return GO_ON;
}

int bring_mods_to_the_disc(Start& start) {
    if (!start.has_mods) return GO_ON;
    psx_mod_apply_disc_speed();
    PSXTovelV4::mod_runtime_set_apply_address(start.game_entry);
    PSXTovelV4::mod_runtime_enable_disc_patches();
    std::string scope, why;
    const bool known = PSXTovelV4::mod_runtime_savestate_scope(scope, &why);
    if (!known) log_error("savestates are off: %s", why.c_str());
    savestate_set_content_scope(known ? scope : "unknown");
    return GO_ON;
}
