// Memory that the program no longer uses, back to the system. The allocator keeps it otherwise, for the rest of the run.
#pragma once

#include <cstdlib>
#ifdef __GLIBC__
#include <malloc.h>
#endif

inline void give_memory_back() { // takes some milliseconds
#ifdef __GLIBC__
    malloc_trim(0);
#endif
}
