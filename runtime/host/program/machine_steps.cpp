// Powers on the console, with its BIOS and renderer.
#include "runtime/host/program/start_steps.h"

#include "common/log.h"
#include "config/names.h"
#include "openbios_symbols.h"
#include "platform/environment.h"
#include "platform/native_stack.h"
#include "runtime/audio/audio.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/run_loop.h"
#include "runtime/core/traps.h"
#include "runtime/disc/disc_identity.h"
#include "runtime/disc/exe_file.h"
#include "runtime/gpu/gpu.h"
#include "runtime/hooks/bios_hle.h"
#include "runtime/host/machine.h"
#include "runtime/host/run_exit.h"
#include "runtime/media/bios_choice.h"
#include "runtime/media/boot_program.h"
#include "runtime/media/disc_choice.h"
#include "runtime/mods/mod_runtime.h"
#include "runtime/mods/mod_video.h"
#include "runtime/render/backend.h"
#include "runtime/render/features.h"
#include "runtime/reports/freeze_watch.h"
#include "runtime/reports/kernel_fault.h"
#include "runtime/reports/quit.h"
#include "runtime/window/message_boxes.h"

#include <cstring>
#include <unistd.h>

int register_bios_images(Start& start) {
    // This comes first, because the tables name the BIOS image that they were made for.
    psx_use_code_tables(start.code);
    register_known_bios_images();
    return GO_ON;
}

static bool is_pal_disc(const Start& start) {
    if (start.disc.empty()) return false;
    const PSXTovelV4::DiscIdentity disc = PSXTovelV4::identify_disc(start.disc);
    if (!disc.region.empty()) log_info("disc region %s (serial %s)", disc.region.c_str(), disc.serial.c_str());
    return disc.region == "PAL";
}

static const Start* s_start;

// The message for each HaltCause.
static constexpr const char* WHY_IT_ENDED[] = {
    "The game has crashed. It would probably have crashed on a console, too.",
    "The game ended on its own.",
    "The game has crashed, possibly because of a mod. Turn mods off in the launcher, under Mods, and try again.",
    "The game can't continue, because it did something that this program doesn't support.",
    "The game can't continue. Either this computer is out of memory, or the program has a bug.",
};

// Tells the player why the game has ended, instead of just closing the window.
static void explain_end(HaltCause cause) {
    if (session_quit_requested()) return; // the player asked for it
    freeze_heartbeat_set_paused(true);
    audio_pause();
    // In fullscreen, the window would cover the text. Only the main thread can hide it.
    if (current_thread_id() == getpid()) window_hide();
    if (cause == HALT_GAME_CRASHED && PSXTovelV4::mod_runtime_changes_game()) cause = HALT_MOD_FAILED;
    std::string text = WHY_IT_ENDED[cause];
    if (cause != HALT_PROGRAM_FAILED && disc_is_damaged()) {
        const std::string cut = PSXTovelV4::identify_disc(s_start->disc).cut;
        text = "The game can't continue, because parts of its disc image can't be read." + (cut.empty() ? "" : "\n" + cut);
    }
    if (g_psx_fatal_reason) text += "\n\nDetails:\n" + std::string(g_psx_fatal_reason, strcspn(g_psx_fatal_reason, "\n"));
    launcher_warning("The Game Has Stopped", text);
    if (session_quit_requested()) return; // the message was closed because the computer shuts down
    // Opens the launcher for players who always skip it. Otherwise, they couldn't turn off a mod or choose another disc if the
    // game always stops soon after its start.
    if (cause == HALT_PROGRAM_FAILED || current_thread_id() != getpid() || !has_skipped_launcher(*s_start)) return;
    shutdown_runtime();
    restart_program(true);
}

static void program_has_ended(CPUState* cpu, void*) {
    kernel_fault_report(cpu);
    explain_end(HALT_GAME_ENDED);
    psx_stop_guest();
}

int watch_own_kernel(Start& start) {
    s_start = &start;
    g_psx_show_halt = explain_end;
    if (psx_bios_active != psx_bios_bundled()) return GO_ON;
    psx_set_stop_address(0, OPENBIOS_program_ended, program_has_ended, nullptr);
    kernel_fault_watch(OPENBIOS_system_error);
    return GO_ON;
}

int announce_bios(Start& start) {
    log_plain_info("psxtovel runtime: loading BIOS from %s", start.bios.c_str());
    return GO_ON;
}

int choose_renderer(Start& start) {
    const StartArgs& args = start.args;
    int wanted = args.renderer < 0 ? start.settings.renderer : args.renderer;
    const char* where = "";
    if (args.headless) {
        where = args.headless_opengl ? " (hidden context)" : wanted != GR_SOFTWARE ? " (headless)" : "";
        wanted = args.headless_opengl ? GR_OPENGL : GR_SOFTWARE;
    } else if (g_mods_want_opengl && args.renderer < 0 && wanted != GR_OPENGL) {
        where = " (for a mod)";
        wanted = GR_OPENGL;
    }
    if (args.netplay.enabled) { // all machines must have the same VRAM
        where = " (netplay: CPU-authoritative VRAM)";
        if (const auto set_exact_vram = gr_features_of(wanted).set_exact_vram)
            set_exact_vram(1);
        else
            wanted = GR_SOFTWARE;
    }
    log_info("renderer backend requested: %s%s", RENDERER_NAMES[wanted], where);
    gr_set_backend(wanted);
    return GO_ON;
}

int power_on(Start& start) {
    gpu_set_power_on_video_mode(is_pal_disc(start));
    start.cpu = machine_init(start.bios.c_str(), start.code);
    return GO_ON;
}

int plan_bios_calls(Start& start) {
    BiosHleRequest request = {};
    request.calls_wanted = start.guest_settings().bios_hle || env_on("PSX_BIOS_HLE");
    request.calls_forbidden = !env_on("PSX_BIOS_HLE", true);
    request.fast_boot_wanted = start.guest_settings().fast_boot;
    request.fast_boot_forbidden = start.title.runtime.bios_hle_keep_intro || env_on("PSX_BIOS_HLE_KEEP_INTRO");
    const BiosHlePlan plan = psx_bios_hle_plan(request);
    if (plan.call_hle_refused || plan.boot_skip_refused)
        log_info("settings overridden by game.toml or the environment:%s%s", plan.call_hle_refused ? " bios_hle" : "",
                 plan.boot_skip_refused ? " fast_boot" : "");
    if (plan.boot_skip && !psx_bios_image.shell_entry_phys)
        log_info("BIOS boot-skip unavailable on %s (no shell entry anchor); playing the real intro", psx_bios_image.image_id);
    psx_bios_hle_configure(plan.call_hle, plan.boot_skip);
    log_info("bios_backend=%s  bios_boot=%s  image=%s", psx_bios_hle_backend_name(),
             psx_bios_hle_boot_skip_enabled() ? "HLE (shell skipped)" : "LLE (real intro)", psx_bios_image.image_id);
    return GO_ON;
}

// Logs whether the game's code is translated. This tells its developers whether it was translated after their last change.
static void log_native_code() {
    const BootProgram& game = boot_program();
    const std::vector<u8> file = read_boot_program(game);
    if (file.empty()) return;
    const bool is_translated =
        psx_program_is_translated(game.load_address, file.data() + EXE_HEADER_BYTES, u32(file.size()) - EXE_HEADER_BYTES);
    log_info("built %s native code for %s", is_translated ? "with" : "without", game.file.c_str());
}

int announce_run(Start& start) {
    log_native_code();
    log_plain_info("psxtovel runtime: executing from PC=0x%08X", start.cpu->pc);
    log_info("thread scheduler = %s (PSX_HLE_SCHEDULER)",
             psx_hle_scheduler_enabled() ? "HLE (deterministic TCB)" : "LLE (host fibers)");
    return GO_ON;
}
