// How a run ended. Every run leaves psx_last_run_report.json in the working folder: why it ended, the guest's processor,
// the latest guest calls, and the host's stack.
#pragma once

#include "runtime/include/cpu_state.h"

struct CrashInfo;

// --- Start-up ---
// Host faults, aborts, Ctrl-C, SIGTERM and ordinary exits are reported from now on. Once, on the main thread.
void psx_crash_trace_install_handlers();
extern const char* g_psx_build; // which build of the program this is; stays valid

// --- Ends ---
// A guest that can't go on: what psx_fatal_halt reports (runtime/core/traps.h).
void psx_crash_trace_halt(const char* reason);
// Then, if set: answers questions about the halted machine.
extern void (*g_psx_post_mortem)(const char* reason);
// Why the process is about to exit; a string that stays valid.
void psx_crash_trace_set_exit_origin(const char* origin);

// Ctrl-C or SIGTERM asks for an orderly end. The frame loop looks here; if it doesn't within two seconds, it hangs, and
// the process ends with a report without it.
bool psx_exit_requested();
// The end has begun, whoever wished it: from now on nothing cuts it short.
void psx_exit_begins();
// But this: all files are written, and a sound server or a display that doesn't answer is waited for no longer than five seconds.
void psx_exit_needs_only_devices();

// --- The report alone ---
// Allocates nothing and takes no locks: the program may be dying. `crash`: of a host fault, else null.
void psx_crash_trace_dump(const char* reason, const CrashInfo* crash = nullptr);
