#include "runtime/core/latency.h"

#include "runtime/core/cycle_scale.h"

#include <algorithm>
#include <bit>

// --- Multiplier and divider ------------------------------------------------------------------------------------

u32 psx_mult_latency_u(u32 rs) {
    u32 bits = 32 - (u32)std::countl_zero(rs);
    return bits <= 11 ? 7 : bits <= 20 ? 10 : 14;
}

u32 psx_mult_latency_s(i32 rs) { return psx_mult_latency_u((u32)(rs ^ rs >> 31)); }

void psx_muldiv_set(CPUState* ctx, u32 latency) {
    ctx->muldiv_ready_cycle = psx_cycle_count + psx_scaled_cycles(latency);
}

void psx_muldiv_wait(CPUState* ctx) {
    u64 wait = ctx->muldiv_ready_cycle - psx_cycle_count;
    // the last cycle passes while the result moves to its register
    if (wait == 1) {
        ctx->muldiv_ready_cycle = psx_cycle_count;
        return;
    }
    u8& shadow = ctx->load_ready[ctx->load_cur];
    shadow = (u8)(shadow - std::min<u64>(shadow, wait));
    psx_cycle_count += wait;
}

// --- Geometry engine --------------------------------------------------------------------------------------------

u32 psx_gte_cmd_latency(u32 command) {
    static const u8 latency[64] = {
        14, 14, 0,  0,  0,  0, 7,  0,
        0,  0,  0,  0,  5,  0, 0,  0, // 01 RTPS, 06 NCLIP, 0C OP
        7,  7,  7,  18, 12, 0, 43, 0,
        0,  0,  7,  16, 10, 0, 13, 0, // 10 DPCS INTPL MVMVA NCDS CDP, 16 NCDT, 1B NCCS CC, 1E NCS
        29, 0,  0,  0,  0,  0, 0,  0,
        4,  7,  16, 0,  0,  4, 4,  0, // 20 NCT, 28 SQR DCPL DPCT, 2D AVSZ3 AVSZ4
        22, 0,  0,  0,  0,  0, 0,  0,
        0,  0,  0,  0,  0,  4, 4,  38, // 30 RTPT, 3D GPF GPL NCCT
    };
    return latency[command & 0x3F];
}

void psx_gte_wait(CPUState* ctx) { psx_cycle_count = ctx->gte_ready_cycle; }

void psx_gte_set(CPUState* ctx, u32 latency) {
    psx_gte_stall(ctx);
    ctx->gte_ready_cycle = psx_cycle_count + psx_scaled_cycles(latency);
}

void psx_gte_read(CPUState* ctx, u32 rt) {
    u64 now = psx_cycle_count;
    psx_gte_stall(ctx);
    ctx->load_latency = (u32)(psx_cycle_count - now);
    ctx->load_pending = (u8)rt;
}
