#include "common/crc32.h"

#include <zlib.h>

// Undoes zlib's inversions before and after. Empty data isn't passed on: with a null buffer, zlib would start over.
u32 crc32_update(u32 running, const void* data, u64 length) {
    return length ? ~u32(crc32_z(~running, static_cast<const Bytef*>(data), length)) : running;
}

u32 crc32_compute(const void* data, u64 length) { return ~crc32_update(0xFFFFFFFFu, data, length); }
