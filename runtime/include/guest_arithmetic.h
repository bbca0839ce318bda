/* Arithmetic shared by translated code and the interpreter. Valid C. */
#ifndef RUNTIME_GUEST_ARITHMETIC_H
#define RUNTIME_GUEST_ARITHMETIC_H

#include "common/types.h"

/* LWL, LWR, SWL and SWR merge a register with the aligned word that contains the address. */
static inline u32 psx_lwl(u32 reg, u32 word, u32 address) {
    u32 shift = 24 - 8 * (address & 3);
    return (reg & ((1u << shift) - 1)) | word << shift;
}
static inline u32 psx_lwr(u32 reg, u32 word, u32 address) {
    u32 shift = 8 * (address & 3);
    return (reg & ~(0xFFFFFFFFu >> shift)) | word >> shift;
}
static inline u32 psx_swl(u32 word, u32 reg, u32 address) {
    u32 shift = 24 - 8 * (address & 3);
    return (word & ~(0xFFFFFFFFu >> shift)) | reg >> shift;
}
static inline u32 psx_swr(u32 word, u32 reg, u32 address) {
    u32 shift = 8 * (address & 3);
    return (word & ((1u << shift) - 1)) | reg << shift;
}

static inline void psx_divide(u32 a, u32 b, u32* lo, u32* hi) {
    if (__builtin_expect(b == 0, 0)) {
        *lo = (i32)a < 0 ? 1 : ~0u;
        *hi = a;
    } else if (__builtin_expect(b == ~0u, 0)) {
        *lo = 0 - a;
        *hi = 0;
    } else {
        *lo = (u32)((i32)a / (i32)b);
        *hi = (u32)((i32)a % (i32)b);
    }
}

static inline void psx_divide_unsigned(u32 a, u32 b, u32* lo, u32* hi) {
    *lo = __builtin_expect(b == 0, 0) ? ~0u : a / b;
    *hi = __builtin_expect(b == 0, 0) ? a : a % b;
}

/* Returns the number of cycles until a product is ready. A small first factor takes fewer cycles. */
static inline u32 psx_mult_latency_u(u32 rs) { return 7 + (rs >= 1 << 11) * 3 + (rs >= 1 << 20) * 4; }
static inline u32 psx_mult_latency_s(i32 rs) { return psx_mult_latency_u((u32)(rs ^ rs >> 31)); }
enum { DIVIDE_LATENCY = 37 };

#endif
