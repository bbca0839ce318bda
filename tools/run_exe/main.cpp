// Runs a PS-X EXE or a disc as the program does, and passes on the guest's console output and exit code.
#include "runtime/core/events.h"
#include "runtime/debug_server/debug_server.h"
#include "runtime/devices/memcard/memcard.h"
#include "runtime/devices/sio/pads.h"
#include "runtime/diagnostics/guest_tty.h"
#include "runtime/frame/frame.h"
#include "runtime/gpu/gpu.h"
#include "runtime/mods/mod_video.h"
#include "runtime/render/backend.h"
#include "runtime/widescreen/backdrops.h"
#include "runtime/widescreen/primitives.h"
#include "runtime/widescreen/widescreen.h"
#include "runtime/window/picture.h"
#include "tools/run_exe/pad_script.h"
#include "tools/run_exe/run_exe.h"

#include <unistd.h>

FILE* g_output;

int separate_outputs(Start&) {
    g_output = fdopen(dup(STDOUT_FILENO), "w");
    if (!g_output) refuse("no standard output", nullptr);
    dup2(STDERR_FILENO, STDOUT_FILENO);
    for (FILE* file : {stdout, g_output}) // so that a pipe gets each line at once
        setvbuf(file, nullptr, _IOLBF, 0);
    psx_guest_tty_redirect(g_output);
    return GO_ON;
}

// --- Setting up the console ---

int use_renderer(Start&) {
    gr_set_backend(g_options.renderer);
    return GO_ON;
}

// Turns on widescreen rules that work without knowing the title.
int widen_picture(Start&) {
    if (g_options.wide == WS_OFF) return GO_ON;
    gpu_ws_set_gte_game_mode(1);
    gpu_ws_set_auto_ui_squash(1);
    gpu_ws_set_nw_hud_corners(1);
    gpu_ws_set_nw_phase_backdrop(1);
    g_video_aspect_num = 16, g_video_aspect_den = 9;
    psx_ws_set_native_wide(g_options.wide == WS_NATIVE_WIDE);
    return GO_ON;
}

int check_cards(Start& start) {
    for (const int slot : {0, 1})
        if ((slot ? start.settings.memcard_enable2 : start.settings.memcard_enable1) && !memcard_is_present(slot))
            refuse("cannot use memory card", card_file(start, slot).c_str());
    return GO_ON;
}

// If a renderer isn't available, the program uses the software renderer instead. Here that is an error, because the user has
// asked for this renderer.
int check_renderer(Start&) {
    if (gr_backend() != g_options.renderer) refuse("cannot use that renderer", nullptr);
    return GO_ON;
}

// --- Frames ---

static std::vector<PadScriptEntry> s_pad_script;

void press_buttons() {
    if (!s_pad_script.empty()) sio_set_pad_state_slot(0, pad_script_buttons(s_pad_script, interrupts_vblank_count()));
}

static void serve_frame() {
    sdl_vblank_present();
    press_buttons();
    translate_overlays();
    debug_server_end_frame();
    warn_about_hanging_guest();
    end_when_time_is_up();
}

int serve_frames(Start&) {
    std::string error;
    if (g_options.pad && !read_pad_script(g_options.pad, s_pad_script, error)) refuse("pad script", error.c_str());
    press_buttons();
    gpu_set_vblank_callback(serve_frame);
    return g_options.debug_port < 0 || debug_server_init(g_options.debug_port) ? int(GO_ON) : EXIT_FAILURE;
}

// --- All of it ---

// The start-up steps. Their order matters.
static constexpr StartStep STEPS[] = {
    read_options,
    separate_outputs,
    warn_of_unknown_variables,
    read_program,
    read_mods,
    choose_disc,
    activate_mods,
    leave_out_overlays,
    use_renderer,
    power_on,
    start_translation,
    insert_disc,
    expect_disc_program,
    widen_picture,
    set_up_disc_mods,
    plug_in_pads_and_cards,
    check_cards,
    choose_resolution,
    open_session,
    check_renderer,
    apply_look,
    start_recording,
    serve_frames,
    reach_program,
};

int main(int argc, char** argv) {
    Start start;
    start.argc = argc;
    start.argv = argv;
    start.code = &g_translated_tests;
    if (const int end = run_steps(start, STEPS); end != GO_ON) return end == EXIT_SUCCESS ? end : int(EXIT_BAD_INPUT);
    const int exit_code = run_guest(start);
    debug_server_shutdown();
    end_translation();
    write_vram(); // must come before the session ends, which also ends the renderer
    session_end();
    end_recording();
    return report_run(start, exit_code);
}
