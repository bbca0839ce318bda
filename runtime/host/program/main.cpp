// The program that players start.
#include "common/log.h"
#include "runtime/host/program/start_steps.h"

static int open_no_port(Start& start) {
    if (start.args.debug_port)
        log_warn("--debug-port %d is ignored: only psxtovel_debug has a debug server", start.args.debug_port);
    return GO_ON;
}

int main(int argc, char** argv) { return run_program(argc, argv, open_no_port); }
