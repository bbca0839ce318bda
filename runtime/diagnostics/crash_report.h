// How a run ended: the reasons, and the way out for conditions the guest can't survive.
#pragma once

#include "common/types.h"

extern const char* g_psx_fatal_reason; // the first fatal event; null while the run is healthy

// Reports the reason and ends the process with exit code 1.
[[noreturn]] void psx_fatal_halt(const char* message);
// Writes the report alone.
void psx_crash_trace_dump(const char* reason);
// Why the process is about to exit; a string that stays valid.
void psx_crash_trace_set_exit_origin(const char* origin);
