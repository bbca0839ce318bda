#include "runtime/core/latency.h"

#include "platform/environment.h"

#include <algorithm>
#include <cstring>

// --- Loads ---

static bool s_charge_loads;
static u32 s_extra_ram_cycles;

u8 g_psx_register_latency[0x400][3];

static const struct {
    u32 first, last; // offsets from 0x1F801000
    u8 latency[3];   // for bytes, half-words and words
} s_devices[] = {
    {0x000, 0x023, {3, 3, 3}},    // memory control
    {0x040, 0x05F, {3, 3, 3}},    // serial ports
    {0x070, 0x077, {3, 3, 3}},    // interrupts
    {0x080, 0x13F, {3, 3, 3}},    // DMA, timers
    {0x800, 0x80F, {8, 14, 26}},  // CD-ROM
    {0x810, 0x817, {3, 3, 3}},    // GPU
    {0x820, 0x827, {3, 3, 3}},    // MDEC
    {0xC00, 0xFFF, {18, 18, 38}}, // SPU
};

static bool is_ram(u32 address) { return !(address & NOT_MAIN_RAM) && address < 0xC0000000; }
static bool is_scratchpad(u32 physical) { return physical >= 0x1F800000 && physical < 0x1F800400; }

static u32 latency_of(u32 address, u32 size) { return is_ram(address) ? (u32)RAM_LATENCY : psx_load_latency(address, size); }

void psx_charge_load(CPUState* ctx, u32 address, u32 rt, u32 size) {
    if (!s_charge_loads) return;
    if (is_scratchpad(physical_address(address))) {
        u32 bus = ctx->load_pending == NO_LOAD ? 2 : 0; // cycles to get the bus, which the scratchpad doesn't need
        return psx_cyc_charge(psx_load_cost(ctx, rt, 0) - bus);
    }
    psx_cyc_charge(psx_load_cost(ctx, rt, latency_of(address, size)));
    if (is_ram(address)) psx_cyc_charge(s_extra_ram_cycles);
}

u32 psx_cyc_load_word_slow(CPUState* ctx, u32 address, u32 rt) {
    psx_charge_load(ctx, address, rt, 4);
    return ctx->read_word(address);
}
u32 psx_cyc_load_half_slow(CPUState* ctx, u32 address, u32 rt) {
    psx_charge_load(ctx, address, rt, 2);
    return ctx->read_half(address);
}
u32 psx_cyc_load_byte_slow(CPUState* ctx, u32 address, u32 rt) {
    psx_charge_load(ctx, address, rt, 1);
    return ctx->read_byte(address);
}

void psx_charge_lwc2(CPUState* ctx, u32 address) {
    ctx->load_ready[ctx->load_cur] = 0;
    ctx->load_cur = 0;
    ctx->load_pending = NO_LOAD;
    ctx->load_latency = 0;
    if (is_scratchpad(physical_address(address))) return;
    // A load into the geometry engine takes a cycle less than a load into a general register.
    ctx->load_latency = latency_of(address, 4) - 1u;
    psx_cyc_charge(ctx->load_latency + (ctx->load_last == NO_LOAD ? 2 : 0));
    if (is_ram(address)) psx_cyc_charge(s_extra_ram_cycles);
}
u32 psx_cyc_lwc2_read(CPUState* ctx, u32 address) {
    psx_charge_lwc2(ctx, address);
    return ctx->read_word(address);
}

static void set_register_latencies() {
    memset(g_psx_register_latency, 2, sizeof g_psx_register_latency);
    if (!env_on("PSX_MMIO_WAIT", true)) return;
    for (const auto& device : s_devices)
        for (u32 word = device.first / 4; word <= device.last / 4; word++)
            memcpy(g_psx_register_latency[word], device.latency, 3);
}

void psx_latency_init() {
    set_register_latencies();
    s_charge_loads = env_on("PSX_LOAD_DELAY", true);
    s_extra_ram_cycles = (u32)env_number("PSX_POLL_PROOF", 0, 0, 1 << 20);
    // In these cases, the inline path would charge loads from RAM wrongly.
    if (!s_charge_loads || s_extra_ram_cycles) {
        g_psx_slow_access |= SLOW_LOAD_TIMING;
    } else {
        g_psx_slow_access &= ~SLOW_LOAD_TIMING;
    }
}

// --- Multiplier and divider ---

void psx_muldiv_set(CPUState* ctx, u32 latency) { ctx->muldiv_ready_cycle = psx_cycle_count + latency; }

void psx_muldiv_wait(CPUState* ctx) {
    u64 wait = ctx->muldiv_ready_cycle - psx_cycle_count;
    // The last cycle passes while the result moves to its register.
    if (wait == 1) {
        ctx->muldiv_ready_cycle = psx_cycle_count;
        return;
    }
    u8& shadow = ctx->load_ready[ctx->load_cur];
    shadow = (u8)(shadow - std::min<u64>(shadow, wait));
    psx_cyc_charge((u32)wait);
}

// --- Geometry engine ---

u32 psx_gte_cmd_latency(u32 command) {
    static const u8 latency[64] = {
        14, 14, 0, 0,  0,  0, 7,  0, 0, 0, 0,  0,  5,  0, 0,  0,  // 01 RTPS, 06 NCLIP, 0C OP
        7,  7,  7, 18, 12, 0, 43, 0, 0, 0, 7,  16, 10, 0, 13, 0,  // 10 DPCS INTPL MVMVA NCDS CDP, 16 NCDT, 1B NCCS CC, 1E NCS
        29, 0,  0, 0,  0,  0, 0,  0, 4, 7, 16, 0,  0,  4, 4,  0,  // 20 NCT, 28 SQR DCPL DPCT, 2D AVSZ3 AVSZ4
        22, 0,  0, 0,  0,  0, 0,  0, 0, 0, 0,  0,  0,  4, 4,  38, // 30 RTPT, 3D GPF GPL NCCT
    };
    return latency[command & 0x3F];
}

void psx_gte_wait(CPUState* ctx) { psx_cyc_charge((u32)(ctx->gte_ready_cycle - psx_cycle_count)); }

void psx_gte_set(CPUState* ctx, u32 latency) {
    psx_gte_stall(ctx);
    ctx->gte_ready_cycle = psx_cycle_count + latency;
}

void psx_gte_read(CPUState* ctx, u32 rt) {
    ctx->load_latency = (u32)(std::max(ctx->gte_ready_cycle, psx_cycle_count) - psx_cycle_count);
    psx_gte_stall(ctx);
    ctx->load_pending = (u8)rt;
}
