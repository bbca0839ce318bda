// Starts and ends the use of overlay libraries in a run, and does the work of each frame.
#include "common/host_spans.h"
#include "common/log.h"
#include "platform/environment.h"
#include "runtime/hooks/data_shards.h"
#include "runtime/overlay/capture.h"
#include "runtime/overlay/compiler.h"
#include "runtime/overlay/overlay_local.h"

#include <cstring>
#include <filesystem>

static bool s_compiles, s_has_request;

// Returns whether earlier runs left captures. These may not have been compiled yet, or only for an older version of the
// program.
static bool has_captures(const std::string& captures) {
    std::error_code error;
    return std::filesystem::exists(captures + ".d", error);
}

static void warm_images() {
    // Libraries are only read in advance after this time, because start-up itself keeps the disk busy.
    enum : u32 { DELAY_MS = 5000 };
    const char value = *env_text("PSX_OVERLAY_IMAGE_WARM");
    if (!value || !strchr("0Nn", value)) image_warm_start(overlay_library_paths(), DELAY_MS);
}

void native_overlays_start(const OverlayOptions& options) {
    const std::string captures =
        options.captures.empty() ? options.cache_root + "/" + options.game_id + "/overlay_captures.json" : options.captures;
    for (const u32 address : options.interpreted) overlay_loader_native_block_add(address);
    overlay_loader_init(options.cache_root.c_str(), options.game_id.c_str(), options.config_hash);
    ds_init(options.cache_root.c_str(), options.game_id.c_str());
    warm_images();
    s_compiles = false;
    if (!options.compiles) return;
    autocompile_set_cache_paths(options.cache_root, captures);
    const bool is_tcc = overlay_backend_resolve(options.backend, autocompile_toolchain_available()) == BACKEND_TCC;
    autocompile_configure(is_tcc ? options.compile_command_tcc : options.compile_command, options.compile_folder);
    if (!overlay_backend_is_available())
        log_info("no %s on this machine: code that the game loads is interpreted",
                 autocompile_toolchain_available() ? overlay_backend_name(overlay_backend_active()) : "compiler");
    // If the guest crashes, nothing else calls native_overlays_end, but threads mustn't outlive the program.
    [[maybe_unused]] static const int s_at_exit = atexit(native_overlays_end);
    s_compiles = autocompile_configured() && overlay_backend_is_available() && overlay_capture_set_path(captures);
    if (!s_compiles) return;
    std::error_code error;
    std::filesystem::create_directories(std::filesystem::path(captures).parent_path(), error);
    overlay_capture_configure_history(options.keeps_history, options.history_folder, options.game_id);
    overlay_capture_set_enabled(true);
    s_has_request = has_captures(captures);
}

void native_overlays_capture() {
    if (!s_compiles) return;
    const u64 start = host_span_begin();
    if (overlay_autocapture_tick()) s_has_request = true;
    host_span_end(SPAN_AUTOCAPTURE_TICK, start, 0);
}

void native_overlays_compile() {
    if (!s_compiles) return;
    const u64 start = host_span_begin();
    if (s_has_request && autocompile_request()) s_has_request = false;
    if (autocompile_poll_main()) s_has_request = true;
    host_span_end(SPAN_PROVIDER_POLL, start, 0);
}

bool native_overlays_are_busy() { return s_compiles && (overlay_capture_is_writing() || autocompile_busy() || s_has_request); }

void native_overlays_end() {
    image_warm_end();
    if (!s_compiles) return;
    autocompile_shutdown();
    overlay_capture_write_json();
    overlay_capture_wait_pending();
    overlay_capture_set_enabled(false);
    s_compiles = false;
}
