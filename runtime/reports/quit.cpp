#include "runtime/reports/quit.h"

#include "runtime/reports/crash_report.h"

std::string g_restart_disc;
static bool s_quit;
static AfterSession s_next;

void session_quit(const char* origin, AfterSession next) {
    psx_crash_trace_set_exit_origin(origin);
    s_quit = true;
    s_next = next;
}

bool session_quit_requested() { return psx_exit_requested() || s_quit; }
AfterSession session_next() { return psx_exit_requested() ? AFTER_SESSION_EXIT : s_next; }

void session_quit_reset() {
    s_quit = false;
    s_next = AFTER_SESSION_EXIT;
}
