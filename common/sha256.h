/* SHA-256 (FIPS 180-4). This header is valid C. The caller owns the contexts. */
#ifndef COMMON_SHA256_H
#define COMMON_SHA256_H

#include "common/types.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct PsxSha256Ctx {
    u32 state[8];
    u64 total; /* bytes absorbed so far */
    u8 buffer[64];
    u64 waiting; /* bytes in buffer, 0..63 between calls */
} PsxSha256Ctx;

/* Computes the digest of one buffer. */
void psx_sha256_compute(const void* data, u64 length, u8 digest[32]);

/* These functions compute the digest of data that comes in pieces. After psx_sha256_final, a
 * context must be initialized again. */
void psx_sha256_init(PsxSha256Ctx* ctx);
void psx_sha256_update(PsxSha256Ctx* ctx, const void* data, u64 length);
void psx_sha256_final(PsxSha256Ctx* ctx, u8 digest[32]);

#ifdef __cplusplus
}
#endif

#endif
