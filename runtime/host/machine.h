// The console as a whole. Every program starts it here, with or without picture and sound.
#pragma once

#include "runtime/include/cpu_state.h"
#include "runtime/include/dispatch_tables.h"

// Powers the machine on: memory and BIOS image, devices, and the processor at the reset vector. If `tables` is null, everything
// is interpreted. Returns the context of the guest's processor, of which there is only one.
CPUState* machine_init(const char* bios_path, const PsxCodeTables* tables);
