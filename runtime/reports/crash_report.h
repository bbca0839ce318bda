// How a run ended. Every run leaves psx_last_run_report.json in the working folder: why it ended, the guest's processor,
// the latest guest calls, and the host's stack.
#pragma once

#include "runtime/include/cpu_state.h"

struct CrashInfo;

// --- Start-up ---
// After this call, host faults, aborts, Ctrl-C, SIGTERM and ordinary exits are reported. Call once, on the main thread.
void psx_crash_trace_install_handlers();
extern const char* g_psx_build; // which build of the program this is; stays valid

// --- How a run ends ---
// Reports a guest that can't go on; called by psx_fatal_halt (runtime/core/traps.h).
void psx_crash_trace_halt(const char* reason);
// Called after that report, if set: answers questions about the halted machine.
extern void (*g_psx_post_mortem)(const char* reason);
// `origin` says why the process is about to exit, and must stay valid.
void psx_crash_trace_set_exit_origin(const char* origin);

// True after Ctrl-C or SIGTERM, which ask for an orderly exit. If the frame loop doesn't call this within two seconds, it
// counts as hanging: the process writes a report and exits.
bool psx_exit_requested();
// Call when the program begins to exit, for whatever reason: from then on, no timeout cuts the exit short.
void psx_exit_begins();
// Call when all files have been written. If a sound server or a display doesn't answer, the process exits after five seconds.
void psx_exit_needs_only_devices();

// --- The report alone ---
// Writes the report. Allocates nothing and takes no locks: the program may be dying. `crash`: the host fault; else null.
void psx_crash_trace_dump(const char* reason, const CrashInfo* crash = nullptr);
