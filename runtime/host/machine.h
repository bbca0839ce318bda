// The console as a whole. Every program starts it here, with or without picture and sound.
#pragma once

#include "runtime/include/cpu_state.h"
#include "runtime/include/dispatch_tables.h"

// Powers the machine on: memory and BIOS image, devices, and the processor at the reset vector. Tables may be null:
// everything is interpreted then. Returns the one processor context.
CPUState* machine_init(const char* bios_path, const PsxCodeTables* tables);
