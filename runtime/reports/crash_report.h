// Reports how a run ended. Every run leaves psx_last_run_report.json in the working folder. The file contains the reason for
// the end, the guest's processor, the latest guest calls, and the host's stack.
#pragma once

#include "runtime/include/cpu_state.h"

struct CrashInfo;

// --- Start-up ---
// Installs the handlers that report host faults, aborts, Ctrl-C, SIGTERM and ordinary exits. Must be called once, on the main
// thread.
void psx_crash_trace_install_handlers();
extern const char* g_psx_build; // name of this build of the program; must stay valid

// --- How a run ends ---
// Reports that the guest can't go on. Called by psx_fatal_halt (runtime/core/traps.h).
void psx_crash_trace_halt(const char* reason);
// Called after that report to answer questions about the halted machine. May be null.
extern void (*g_psx_post_mortem)(const char* reason);
// Sets the reason why the process is about to exit. `origin` must stay valid.
void psx_crash_trace_set_exit_origin(const char* origin);

// Returns true after Ctrl-C or SIGTERM, which request an orderly exit. If the frame loop doesn't call this within two seconds
// of the request, the process assumes that the loop hangs, writes a report and exits.
bool psx_exit_requested();
// Must be called when the program begins to exit, for whatever reason. From then on, no timeout cuts the exit short until
// psx_exit_needs_only_devices() is called.
void psx_exit_begins();
// Must be called when all files have been written. From then on, the process exits after five seconds at the latest, even if a
// sound server or a display doesn't answer.
void psx_exit_needs_only_devices();

// --- The report alone ---
// Writes the report. Allocates no memory and takes no locks, because the program may be dying. `crash` describes the host
// fault, or is null if there was none.
void psx_crash_trace_dump(const char* reason, const CrashInfo* crash = nullptr);
