#include "runtime/host/program/start_steps.h"

#include "common/log.h"
#include "common/text.h"
#include "config/host_paths.h"
#include "config/names.h"
#include "launcher/launcher.h"
#include "openbios_symbols.h"
#include "platform/environment.h"
#include "platform/files.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/run_loop.h"
#include "runtime/debug_server/debug_server.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/diagnostics/crash_report.h"
#include "runtime/diagnostics/freeze_watch.h"
#include "runtime/disc/disc_identity.h"
#include "runtime/frame/mod_video.h"
#include "runtime/gpu/gpu.h"
#include "runtime/hooks/bios_hle.h"
#include "runtime/host/bios_choice.h"
#include "runtime/host/boot_program.h"
#include "runtime/host/disc_choice.h"
#include "runtime/host/file_hash.h"
#include "runtime/host/kernel_fault.h"
#include "runtime/host/machine.h"
#include "runtime/host/messages.h"
#include "runtime/host/regional.h"
#include "runtime/host/run_exit.h"
#include "runtime/host/session.h"
#include "runtime/memory/memory.h"
#include "runtime/menu/menu.h"
#include "runtime/netplay/session.h"
#include "runtime/openxr/ready_file.h"
#include "runtime/render/backend.h"
#include "runtime/state/rewind.h"
#include "runtime/state/savestate.h"
#include "runtime/state/self_check.h"
#include "runtime/widescreen/widescreen.h"

#include <SDL3/SDL.h>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <sstream>

namespace fs = std::filesystem;

// Translated code of our BIOS and of the title.
extern "C" const PsxCodeTables g_translated_code;

// --- The process ---

// Tells builds of the program apart, in reports and between players.
static void log_identity() {
    static char s_build[64];
    u8 digest[32] = {};
    psx_sha256_file(program_path(), digest);
    const std::string identity = hex_text(digest);
    snprintf(s_build, sizeof s_build, "%.12s (" __DATE__ " " __TIME__ ")", identity.c_str());
    g_psx_build = s_build;
    log_error("execution=%s identity=%s", "ENHANCED", identity.c_str());
}

// Variables that shall hold for every run, a line each: NAME=value. What the environment has itself wins.
int read_environment_file(Start&) {
    constexpr u64 LONGEST = 1 << 16;
    std::string text;
    if (read_text_file(program_folder() + "/.psxtovel.env", text, LONGEST) != FileRead::ok) return GO_ON;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
        const size_t sign = line.find('=');
        if (sign == line.npos || line[0] == '#') continue;
        setenv(trimmed(line.substr(0, sign)).c_str(), trimmed(line.substr(sign + 1)).c_str(), 0);
    }
    return GO_ON;
}

int begin_log(Start&) {
    signal(SIGPIPE, SIG_IGN); // a log that nobody reads any more ends no game
    constexpr size_t LINE = 512;
    setvbuf(stdout, nullptr, _IOLBF, LINE);
    setvbuf(stderr, nullptr, _IOLBF, LINE);
    log_error("main() entered");
    log_identity();
    launcher_boot_timing_mark("host:main_enter");
    return GO_ON;
}

int watch_for_freezes(Start&) {
    g_freeze_dump_rings = debug_server_dump_rings;
    freeze_heartbeat_start("psx-runtime");
    return GO_ON;
}

int report_crashes(Start&) {
    psx_crash_trace_install_handlers();
    launcher_boot_timing_mark("host:crash_handlers");
    return GO_ON;
}

int read_arguments(Start& start) {
    start.args = read_start_args(start.argc, start.argv);
    if (start.args.help) {
        fputs(START_HELP, stdout);
        return EXIT_SUCCESS;
    }
    host_messages_unattended(start.args.headless || start.args.hidden_window);
    if (start.args.disc.empty()) start.args.disc = PSXTovelV4::regional::selected_disc();
    return GO_ON;
}

// --- The machine ---

int register_bios_images(Start&) {
    psx_use_code_tables(&g_translated_code); // they bring the BIOS that they belong to
    register_known_bios_images();
    return GO_ON;
}

static bool is_pal_disc(Start& start) {
    if (start.disc.empty()) return false;
    const PSXTovelV4::DiscIdentity disc = PSXTovelV4::identify_disc(start.disc);
    start.disc_serial = disc.serial;
    if (!disc.region.empty()) log_info("disc region %s (serial %s)", disc.region.c_str(), disc.serial.c_str());
    return disc.region == "PAL";
}

static void program_has_ended(CPUState* cpu, void*) {
    kernel_fault_report(cpu);
    psx_stop_guest(); // a console would hang
}

static void watch_own_kernel() {
    psx_set_stop_address(0, OPENBIOS_program_ended, program_has_ended, nullptr);
    kernel_fault_watch(OPENBIOS_system_error);
}

static void choose_renderer(const Start& start) {
    const StartArgs& args = start.args;
    int wanted = args.renderer < 0 ? start.choices.video.renderer : args.renderer;
    const char* where = "";
    if (args.headless) {
        where = args.headless_opengl ? " (hidden context)" : wanted != GR_SOFTWARE ? " (headless)" : "";
        wanted = args.headless_opengl ? GR_OPENGL : GR_SOFTWARE;
    } else if (args.netplay.enabled) {
        where = " (netplay: CPU-authoritative VRAM)";
        wanted = GR_SOFTWARE; // the only one that leaves the same VRAM on every machine
    } else if (g_mods_want_opengl && args.renderer < 0 && wanted != GR_OPENGL) {
        where = " (for a mod)";
        wanted = GR_OPENGL;
    }
    log_info("renderer backend requested: %s%s", RENDERER_NAMES[wanted], where);
    gr_set_backend(wanted);
}

int power_on(Start& start) {
    log_plain_info("psxtovel runtime: loading BIOS from %s", start.bios.c_str());
    choose_renderer(start);
    gpu_set_power_on_video_mode(is_pal_disc(start));
    start.cpu = machine_init(start.bios.c_str(), &g_translated_code);
    if (psx_bios_active == psx_bios_bundled()) watch_own_kernel();
    return GO_ON;
}

// --- The session ---

std::string window_title(const Start& start, const fs::path& disc) {
    if (!start.args.window_title.empty()) return start.args.window_title;
    if (!start.choices.window_title.empty()) return start.choices.window_title;
    if (disc.empty()) return "Halvering PAL Toveliled";
    const std::string volume = PSXTovelV4::identify_disc(disc).volume_id;
    return volume.empty() ? disc.stem().string() : volume;
}

int open_session(Start& start) {
    SessionOptions& options = start.choices.session;
    start.choices.window_title = window_title(start, start.disc);
    options.window.title = start.choices.window_title.c_str();
    options.window.hidden = start.args.hidden_window || start.args.headless;
    if (start.fullscreen) options.fullscreen = FULLSCREEN_DESKTOP;
    options.headless = start.args.headless;
    options.draws_hidden = start.args.headless_opengl;
    return session_start(options) ? GO_ON : EXIT_FAILURE;
}

int attach_menu(Start& start) {
    MenuOptions options;
    options.folder = exe_dir_from_argv(start.argv[0]);
    options.settings_file = options.folder + "/settings.toml";
    options.video = start.choices.video;
    options.video.fullscreen = start.choices.session.fullscreen;
    tovel_overlay_setup(options);
    return GO_ON;
}

// Of two players side by side each sees his half alone, as wide as the whole picture.
static void show_own_half(const PSXTovelV4::GameConfig& title) {
    const std::string& aspect = title.local_viewport_aspect;
    if (title.local_viewport != "vertical_split" || aspect.empty()) return;
    gpu_ws_set_netplay_local_viewport(1, psx_netplay_local_port());
    int width = 0, height = 0;
    if (g_sdl_window) SDL_GetWindowSize(g_sdl_window, &width, &height);
    const bool window_is_wider = aspect == "fixed" && height && width * 9 >= height * 21;
    psx_mod_set_fixed_display_aspect(aspect == "21:9" || window_is_wider ? 21 : 16, 9);
    if (aspect == "adaptive") psx_mod_set_adaptive_display_aspect(21, 9);
}

int start_netplay(Start& start) {
    const PsxNetplayConfig& net = start.args.netplay;
    if (!net.enabled) return GO_ON;
    const int failure = psx_netplay_start(&net);
    if (failure == 0) {
        show_own_half(start.title);
        g_present_vsync_disabled = true; // while the picture waits for the display, nothing is heard of the others
        if (g_sdl_window) refresh_host_display_cadence(true);
        return GO_ON;
    }
    netplay_start_failure(failure, net);
    if (net.via_lobby) { // back to the launcher, as from a session that ends
        netplay_soft_exit("netplay_start_failed");
        return GO_ON;
    }
    shutdown_runtime();
    return EXIT_FAILURE;
}

int plan_bios_calls(Start& start) {
    const bool decided = *env_text("PSX_BIOS_HLE");
    BiosHleRequest request = {};
    request.calls_wanted = decided || start.choices.bios_calls;
    request.calls_forbidden = !env_on("PSX_BIOS_HLE", true);
    request.fast_boot_wanted = start.choices.fast_boot;
    request.fast_boot_forbidden = start.choices.keep_intro || env_on("PSX_BIOS_HLE_KEEP_INTRO");
    const BiosHlePlan plan = psx_bios_hle_plan(request);
    if (plan.boot_skip && !psx_bios_image.shell_entry_phys)
        log_info("BIOS boot-skip unavailable on %s (no shell entry anchor); playing the real intro", psx_bios_image.image_id);
    psx_bios_hle_configure(plan.call_hle, plan.boot_skip);
    log_info("bios_backend=%s  bios_boot=%s  image=%s", psx_bios_hle_backend_name(),
             psx_bios_hle_boot_skip_enabled() ? "HLE (shell skipped)" : "LLE (real intro)", psx_bios_image.image_id);
    return GO_ON;
}

static bool is_disc_of_title(const Start& start) {
    const std::string expected = expected_serial_for_disc(start.disc, start.title.id);
    if (expected.empty()) return !start.title.config_path.empty() && start.title.id.empty() && start.title.disc_serials.empty();
    return same_in_any_case(start.disc_serial, expected) ||
           (start.disc_serial.empty() && PSXTovelV4::identify_disc(start.disc, expected).serial_match);
}

// The folder of a game's savestates among those of others; "" for the title that this program comes with.
static std::string name_for_states(const Start& start) {
    if (start.disc.empty() || boot_program_is_own_title()) return "";
    if (is_disc_of_title(start)) {
        std::error_code error;
        const fs::path own_title = resolve_existing_runtime_path("game.toml", start.argv[0]);
        if (fs::equivalent(start.title.config_path, own_title, error)) return "";
        if (!start.title.id.empty()) return uppered(start.title.id); // one for all of its discs
    }
    if (!start.disc_serial.empty()) return start.disc_serial;
    const std::string program = boot_program_fingerprint();
    return program.empty() ? PSXTovelV4::identify_disc(start.disc).toc_fingerprint.substr(0, 16) : program;
}

// PSX_LOAD_SLOT=N continues from a slot.
int prepare_savestates(Start& start) {
    const u32 bios = memory_get_bios_checksum();
    const std::string name = lowered(std::string(psx_bios_image.image_id));
    savestate_set_disc_scope(cdrom_disc_selected());
    savestate_set_program(strtoull(boot_program_fingerprint().c_str(), nullptr, 16));
    savestate_configure(start.state_folder / "savestates", bios, start.game_entry, name,
                        psx_bios_bundled()->image->image_wordsum, name_for_states(start));
    psx_rewind_configure(bios, start.game_entry);
    psx_selfcheck_init();
    const char* slot = env_text("PSX_LOAD_SLOT");
    if (!*slot) return GO_ON;
    char* end;
    const long number = strtol(slot, &end, 10);
    const char* error = nullptr;
    if (*end || number < 0 || number >= STATE_SLOTS)
        error = "state_load_request_invalid";
    else if (!savestate_request_load(int(number)))
        error = "state_load_refused";
    openxr_ready_record_load_request(int(number), error);
    if (error) log_error("PSX_LOAD_SLOT=%s names no slot that could be loaded", slot);
    return GO_ON;
}

int announce_run(Start& start) {
    log_plain_info("psxtovel runtime: executing from PC=0x%08X", start.cpu->pc);
    log_info("thread scheduler = %s (PSX_HLE_SCHEDULER)",
             psx_hle_scheduler_enabled() ? "HLE (deterministic TCB)" : "LLE (host fibers)");
    return GO_ON;
}
