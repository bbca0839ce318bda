#include "common/crc32.h"

#include <zlib.h>

// zlib inverts the checksum before and after its work, and this undoes both. Empty data isn't passed to zlib, which would start
// a new checksum if the buffer is null.
u32 crc32_update(u32 running, const void* data, u64 length) {
    return length ? ~u32(crc32_z(~running, static_cast<const Bytef*>(data), length)) : running;
}

u32 crc32_compute(const void* data, u64 length) { return ~crc32_update(0xFFFFFFFFu, data, length); }
