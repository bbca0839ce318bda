// Translated functions for guest code that comes and goes in memory: those compiled into the program, and those of libraries
// that were made while it ran (runtime/overlay/overlay.h). The dispatcher looks for both in the same way: by address, and by
// the code that is in memory now.
#pragma once

#include "runtime/core/code_tables.h"

// The compiled-in tables, ending with a null; null for none. They replace those from before.
void overlay_code_use_built_in(const PsxOverlayTables* const* overlays);

// The function that the guest can enter at this address, made from exactly the code that memory holds. May load the library
// that has it. From now on a change of that code forbids translated code (runtime/core/translated_code.h).
FoundCode overlay_code_find(u32 address);

// Whether a function that can run now was made from the code at this address, in its middle or anywhere.
bool overlay_code_covers(u32 address);

// The guest came to an address whose translated code may not run. Counts those that somebody has blocked; answers false.
bool overlay_code_refused(u32 address);

// All addresses that overlay_code_find may have an answer for. Tells the dispatcher by itself when they change
// (code_tables_renew).
void overlay_code_for_each_address(void (*visit)(u32 address));
