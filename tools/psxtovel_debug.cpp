// The program as players have it, with the debug server. Helps to examine what run_exe lacks, such as the launcher, menus and
// settings. Takes the program's options, and --debug-port N, where 0 stands for port 4370.
#include "runtime/debug_server/debug_server.h"
#include "runtime/frame/frame.h"
#include "runtime/frame/pause.h"
#include "runtime/gpu/gpu.h"
#include "runtime/host/program/start_steps.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <string_view>

static void show_frame() {
    sdl_vblank_present();
    debug_server_end_frame();
}

static int open_debug_server(Start& start) {
    if (!debug_server_init(start.args.debug_port)) return EXIT_FAILURE;
    gpu_set_vblank_callback(show_frame);
    g_host_pause_round = debug_server_serve_held;
    return GO_ON;
}

int main(int argc, char** argv) {
    if (std::find(argv, argv + argc, std::string_view("--help")) != argv + argc)
        puts("psxtovel_debug --debug-port N [options]: lets tools/debug_client.py inspect and control the game; 0 is port "
             "4370.\n"
             "All other options are the same:");
    const int exit_code = run_program(argc, argv, open_debug_server);
    debug_server_shutdown();
    return exit_code;
}
