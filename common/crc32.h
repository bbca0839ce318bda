/* CRC-32 as zlib, PNG and Ethernet use it. This header is valid C, and its functions are safe on any thread. */
#ifndef COMMON_CRC32_H
#define COMMON_CRC32_H

#include "common/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Returns the checksum of one buffer, or 0 if it is empty. */
u32 crc32_compute(const void* data, u64 length);

/* Adds a piece of the data to a running checksum and returns the result. Start with 0xFFFFFFFF, and
 * invert all bits of the last result. */
u32 crc32_update(u32 running, const void* data, u64 length);

#ifdef __cplusplus
}
#endif

#endif
