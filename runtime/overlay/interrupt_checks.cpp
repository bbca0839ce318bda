// Handles the block ends of library functions in the common form (overlay_library.h). For experiments, their interrupt checks
// can be left out. The interpreter makes up for them when it runs next. Devices are not affected.
#include "runtime/core/cycles.h"
#include "runtime/core/interrupts.h"
#include "runtime/memory/memory.h"
#include "runtime/overlay/overlay_local.h"

static struct {
    bool suppressed, ignores_cdrom;
    u32 rate; // while checks are suppressed, only every `rate`th one is made; none if `rate` is 0
    u32 budget;
    u64 calls, left_out;
    u64 last_cycle;
} s_checks;

static bool is_left_out() {
    if (s_checks.suppressed && (!s_checks.rate || ++s_checks.calls % s_checks.rate)) return true;
    if (s_checks.ignores_cdrom && (i_stat & i_mask) == 1u << IRQ_CDROM) return true;
    if (s_checks.budget && psx_cycle_count - s_checks.last_cycle < s_checks.budget) return true;
    s_checks.last_cycle = psx_cycle_count;
    return false;
}

void overlay_block_end(CPUState* ctx, u32 next) {
    const bool has_switches = s_checks.suppressed || s_checks.ignores_cdrom || s_checks.budget;
    if (!has_switches || !is_left_out()) return psx_block_end(ctx, next);
    s_checks.left_out++;
    if (psx_cycle_count >= g_psx_next_device_event) psx_devices_service_to_now();
}

void overlay_loader_set_irq_suppress(int on, u32 rate) {
    s_checks.suppressed = on != 0;
    s_checks.rate = rate;
    s_checks.calls = s_checks.left_out = 0;
}
u64 overlay_loader_irq_checks_left_out() { return s_checks.left_out; }
void overlay_loader_set_irq_budget(u32 cycles) { s_checks.budget = cycles; }
void overlay_loader_ignore_cdrom_irq(bool on) { s_checks.ignores_cdrom = on; }
