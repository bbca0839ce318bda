#include "runtime/diagnostics/crash_report.h"

#include <cstdio>
#include <cstdlib>

const char* g_psx_fatal_reason;

void psx_crash_trace_dump(const char* reason) { fprintf(stderr, "psxtovel: %s\n", reason); }
void psx_crash_trace_set_exit_origin(const char*) {}

void psx_fatal_halt(const char* message) {
    if (!g_psx_fatal_reason) {
        g_psx_fatal_reason = message ? message : "(fatal)";
        psx_crash_trace_dump(g_psx_fatal_reason);
    }
    exit(1);
}
