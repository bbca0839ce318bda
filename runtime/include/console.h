/* The console's own numbers, which hold whatever game runs. Valid C. */
#ifndef RUNTIME_CONSOLE_H
#define RUNTIME_CONSOLE_H

#include "common/types.h"

/* The processor sees the same memory in several segments: an address without its segment. */
static inline u32 physical_address(u32 address) { return address & 0x1FFFFFFF; }

#endif
