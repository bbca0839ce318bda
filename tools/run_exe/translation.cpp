// Translates code while the guest runs: code that it loads, and any BIOS except our own.
#include "common/crc32.h"
#include "platform/clock.h"
#include "runtime/core/dispatch.h"
#include "runtime/memory/memory.h"
#include "runtime/overlay/bios_module.h"
#include "runtime/overlay/overlay.h"
#include "tools/run_exe/run_exe.h"

int leave_out_overlays(Start& start) {
    if (!g_options.overlays || !start.code) return GO_ON;
    static PsxCodeTables s_tables = *start.code;
    s_tables.overlays = nullptr;
    start.code = &s_tables;
    return GO_ON;
}

// Translates a BIOS with the same layout as our own. Our own was translated together with the program.
static void translate_another_bios(const Start& start) {
    PsxBiosImage image = *psx_bios_active->image;
    image.crc32 = crc32_compute(memory_get_bios_ptr(), BIOS_ROM_BYTES);
    std::string error;
    const PsxBiosBackend* backend = psx_bios_module_acquire({start.bios, &image, g_options.overlays}, error);
    if (!backend) refuse("cannot translate the BIOS", error.c_str());
    psx_bios_activate(backend);
}

int start_translation(Start& start) {
    if (!g_options.overlays) return GO_ON;
    const char* game = !start.disc.empty() ? start.disc.c_str() : g_options.program ? g_options.program : g_options.load;
    OverlayOptions options;
    options.cache_root = g_options.overlays;
    options.game_id = std::filesystem::path(game).stem();
    native_overlays_start(options);
    if (start.bios != OWN_BIOS) translate_another_bios(start);
    return GO_ON;
}

void translate_overlays() {
    while (native_overlays_are_busy()) {
        sleep_ns(1'000'000);
        native_overlays_capture();
        native_overlays_compile();
    }
}

void end_translation() {
    if (!g_options.overlays) return;
    native_overlays_end();
    const OverlayCounters functions = overlay_loader_get_counters();
    fprintf(stderr, "overlays: %u of %u libraries loaded, %llu of %llu functions; %s\n", overlay_loader_library_count(true),
            overlay_loader_library_count(false), (unsigned long long)functions.loaded, (unsigned long long)functions.functions,
            overlay_loader_last_msg());
    if (!psx_bios_active->image->bundled)
        fprintf(stderr, "bios: %llu calls of its translated code\n", (unsigned long long)g_dispatch_static_hits);
}
