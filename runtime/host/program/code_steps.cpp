// Sets up native code that isn't built in: libraries for the code that the title loads, and the code generator.
#include "runtime/host/program/start_steps.h"

#include "common/log.h"
#include "config/host_paths.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "runtime/codegen_host/codegen_host.h"
#include "runtime/media/bios_choice.h"
#include "runtime/overlay/overlay.h"
#include "runtime/window/message_boxes.h"

namespace fs = std::filesystem;

int check_code_generator(Start& start) {
    psx_game_codegen_forward_if_built(start.argc, start.argv);
    return GO_ON;
}

// Returns whether a game's description came with the program. Only then may it contain a command to run: players share
// descriptions, and don't expect them to run commands.
static bool came_with_program(const fs::path& description) {
    const fs::path folder = program_folder();
    std::error_code ignored;
    return fs::equivalent(description.parent_path(), folder, ignored) ||
           fs::equivalent(description.parent_path(), folder / "disc", ignored);
}

static std::string compile_command(const Start& start, const std::string& usual) {
    const char* command = env_text("PSX_OVERLAY_AUTOCOMPILE_CMD");
    if (*command || usual.empty() || came_with_program(start.title.config_path)) return *command ? command : usual;
    log_warn("%s didn't come with the program, so its compile command isn't used: %s", start.title.config_path.c_str(),
             usual.c_str());
    return "";
}

int translate_bios(Start& start) {
    const PsxBiosImage* image = psx_bios_active->image;
    if (psx_bios_active->tables) return GO_ON;
    const BiosModuleSource source = bios_module_source(start.bios, psx_bios_active, start.argv[0]);
    if (psx_bios_module_supported() && !psx_bios_module_is_cached(source))
        launcher_information("Preparing your BIOS",
                             std::string(image->image_id) +
                                 " is not part of this build, so it will be compiled from your own image now. This happens "
                                 "once and can take a minute; the game starts when it finishes.");
    std::string error;
    if (const PsxBiosBackend* backend = psx_bios_module_acquire(source, error))
        psx_bios_activate(backend);
    else
        log_warn("%s runs interpreted: %s", image->image_id, error.c_str());
    return GO_ON;
}

static std::string captures_file(const std::string& game) {
    const fs::path file = env_text("PSX_OVERLAY_CAPTURES"), root = env_text("PSX_OVERLAY_CAPTURE_ROOT");
    return file.empty() && !root.empty() ? root / game / "overlay_captures.json" : file;
}

int start_overlays(Start& start) {
    const PSXTovelV4::RuntimeConfig& title = start.title.runtime;
    if (!title.overlay_cache) return GO_ON;
    OverlayOptions options;
    options.cache_root = anchor_on_exe_dir(start.argv[0], "overlay_cache");
    options.game_id = owner_path(start.owner, options.cache_root, "").filename();
    options.config_hash = overlay_codegen_config_hash(start.title);
    options.captures = captures_file(options.game_id);
    options.compile_command = compile_command(start, title.overlay_autocompile_cmd);
    options.compile_command_tcc = compile_command(start, title.overlay_autocompile_cmd_tcc);
    options.backend = title.overlay_backend;
    options.compile_folder = env_text("PSX_OVERLAY_AUTOCOMPILE_CWD");
    options.compiles = !env_on("PSX_OVERLAY_AUTOCOMPILE_OFF");
    options.keeps_history = title.overlay_capture_history;
    if (!title.overlay_capture_persist_dir.empty())
        options.history_folder =
            PSXTovelV4::host_resolve(start.title.config_path.parent_path(), title.overlay_capture_persist_dir);
    options.interpreted = title.overlay_native_block;
    native_overlays_start(options);
    return GO_ON;
}
