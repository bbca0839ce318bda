#include "runtime/core/cycle_scale.h"

#include "platform/environment.h"
#include "runtime/core/cycles.h"
#include "runtime/memory/memory.h"

#include <algorithm>

enum : u32 { MAX_SCALE = 64, MAX_CONDITIONS = 8 };

u32 g_psx_gcs_recip_q16 = CONSOLE_SPEED;
u64 g_psx_stretch_start;
static u32 s_fraction; // time that was charged but not yet counted, in 1/65536 cycles
static CPUState* s_cpu;

struct RamCondition {
    u32 address, size, mask, value;
};
static RamCondition s_conditions[MAX_CONDITIONS];
static u32 s_condition_count;
static u32 s_configured = 1, s_live = 1;
static bool s_gated, s_mod_gate_open, s_ram_gate_open;

u32 psx_cycle_fraction() { return s_fraction; }

void psx_charge_fractions(u64 fractions) {
    fractions += s_fraction;
    s_fraction = fractions & 0xFFFF;
    psx_cycle_count += fractions >> 16;
}

// Returns the counter's value after `cycles` more plain cycles.
static u64 counter_after(u64 cycles) { return psx_cycle_count + ((cycles * g_psx_gcs_recip_q16 + s_fraction) >> 16); }

// Returns the new value of a ready time when `cycles` plain cycles pass. A time in the future stays as many plain cycles away
// as before, less these cycles.
static u64 ready_after(u64 ready, u32 cycles) {
    if (ready <= psx_cycle_count) return ready;
    u64 wait = ready - psx_cycle_count;
    return wait <= cycles ? counter_after(wait) : counter_after(cycles) + wait - cycles;
}

void psx_cyc_charge_scaled(u32 cycles) {
    s_cpu->muldiv_ready_cycle = ready_after(s_cpu->muldiv_ready_cycle, cycles);
    s_cpu->gte_ready_cycle = ready_after(s_cpu->gte_ready_cycle, cycles);
    psx_charge_fractions((u64)cycles * g_psx_gcs_recip_q16);
}

u64 psx_plain_cycle_slow(u64 cycle) {
    if (cycle <= g_psx_stretch_start) return cycle;
    u64 fractions = ((cycle - g_psx_stretch_start) << 16) - s_fraction;
    return g_psx_stretch_start + (fractions + g_psx_gcs_recip_q16 - 1) / g_psx_gcs_recip_q16;
}

u64 psx_real_cycle_slow(u64 plain) {
    return g_psx_stretch_start + (((plain - g_psx_stretch_start) * g_psx_gcs_recip_q16 + s_fraction) >> 16);
}

static void apply_gates() {
    bool closed = (s_gated && !s_mod_gate_open) || (s_condition_count && !s_ram_gate_open);
    u32 scale = closed ? 1 : s_configured;
    if (scale == s_live) return;
    s_live = scale;
    s_fraction = 0;
    g_psx_gcs_recip_q16 = (scale / 2 + CONSOLE_SPEED) / scale;
}

void psx_guest_cycle_scale_set(u32 scale) {
    s_configured = std::clamp<u32>(scale, 1, MAX_SCALE);
    apply_gates();
}
void psx_guest_cycle_scale_init(CPUState* cpu) {
    s_cpu = cpu;
    s_fraction = 0;
    psx_guest_cycle_scale_set((u32)env_number("PSX_GUEST_CYCLE_SCALE", 1, 1, MAX_SCALE));
}
u32 psx_guest_cycle_scale() { return s_live; }
u32 psx_guest_cycle_scale_config() { return s_configured; }

void psx_guest_cycle_scale_set_gated(int gated) {
    s_gated = gated;
    apply_gates();
}
void psx_guest_cycle_scale_gate_open(int open) {
    s_mod_gate_open = open;
    apply_gates();
}

int psx_guest_cycle_scale_ram_gate_add(u32 address, u32 size, u32 mask, u32 value) {
    address = physical_address(address);
    bool fits = (size == 1 || size == 2 || size == 4) && address % size == 0;
    if (!fits || (address & NOT_MAIN_RAM) || s_condition_count == MAX_CONDITIONS) return 0;
    if (size < 4) mask &= (1u << 8 * size) - 1;
    s_conditions[s_condition_count++] = {address, size, mask, value & mask};
    s_ram_gate_open = false;
    apply_gates();
    return 1;
}

void psx_guest_cycle_scale_ram_gate_clear() {
    s_condition_count = 0;
    s_ram_gate_open = false;
    apply_gates();
}

static bool holds(const RamCondition& c) {
    u32 now = c.size == 4   ? psx_guest_read_word(c.address)
              : c.size == 2 ? psx_guest_read_half(c.address)
                            : psx_guest_read_byte(c.address);
    return (now & c.mask) == c.value;
}

void psx_guest_cycle_scale_vblank() {
    if (!s_condition_count) return;
    s_ram_gate_open = std::all_of(s_conditions, s_conditions + s_condition_count, holds);
    apply_gates();
}

CycleScaleSnapshot psx_guest_cycle_scale_snapshot() { return {s_fraction, s_mod_gate_open, s_ram_gate_open}; }

void psx_guest_cycle_scale_restore(const CycleScaleSnapshot& in) {
    s_mod_gate_open = in.mod_gate_open;
    s_ram_gate_open = in.ram_gate_open;
    apply_gates();
    s_fraction = s_live == 1 ? 0 : in.fraction & 0xFFFF;
}
