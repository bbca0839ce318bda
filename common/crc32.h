/* CRC-32 as zlib, PNG and Ethernet use it. Valid C; safe on any thread. */
#ifndef COMMON_CRC32_H
#define COMMON_CRC32_H

#include "common/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* The CRC of one buffer; an empty buffer gives 0. */
u32 crc32_compute(const void* data, u64 length);

/* For data that comes in pieces: start with 0xFFFFFFFF, complement the last result. Nothing is inverted here. */
u32 crc32_update(u32 running, const void* data, u64 length);

#ifdef __cplusplus
}
#endif

#endif
