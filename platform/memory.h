// Returns memory to the system.
#pragma once

#include "common/types.h"

#include <cstdlib>
#include <cstring>
#ifdef __GLIBC__
#include <malloc.h>
#endif
#ifdef __linux__
#include <sys/mman.h>
#include <unistd.h>
#endif

// Returns freed memory to the system, which takes some milliseconds. Otherwise the allocator keeps it for the rest of the run.
inline void give_memory_back() {
#ifdef __GLIBC__
    malloc_trim(0);
#endif
}

// Sets a large static array to 0 without touching it: the system supplies empty pages on the next access.
template <typename T, size_t COUNT> void clear_pages(T (&array)[COUNT]) {
#ifdef __linux__
    const uintptr_t page = (uintptr_t)sysconf(_SC_PAGESIZE);
    u8 *begin = (u8*)array, *end = begin + sizeof array;
    u8 *first = begin + -(uintptr_t)begin % page, *last = end - (uintptr_t)end % page;
    if (first < last && madvise(first, size_t(last - first), MADV_DONTNEED) == 0) {
        memset(begin, 0, size_t(first - begin));
        memset(last, 0, size_t(end - last));
        return;
    }
#endif
    memset(array, 0, sizeof array);
}
