// Finds translated functions for guest code that comes and goes in memory. Some of them are compiled into the program. Others
// are in libraries that were made while the program ran (runtime/overlay/overlay.h). The dispatcher looks for both in the same
// way: by address, and by the code that is in memory now.
#pragma once

#include "runtime/core/code_tables.h"

// Sets the compiled-in tables, as a null-terminated list or null for none. They replace the previous ones.
void overlay_code_use_built_in(const PsxOverlayTables* const* overlays);

// Returns the function that the guest can enter at this address, if it was made from exactly the code that is in memory. May
// load its library. From then on, a change of that code disables translated code (runtime/core/translated_code.h).
FoundCode overlay_code_find(u32 address);

// Returns whether a function that can run now was made from the code at this address, even if the function can't be entered
// there.
bool overlay_code_covers(u32 address);

// Call when the guest reaches an address whose translated code may not run. Counts the visits to blocked functions. Always
// returns false.
bool overlay_code_refused(u32 address);

// Visits all addresses for which overlay_code_find may return a function. Changes are reported to the dispatcher
// (code_tables_renew).
void overlay_code_for_each_address(void (*visit)(u32 address));
