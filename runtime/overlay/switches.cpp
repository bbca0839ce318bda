// Reads the environment variables for native code.
#include "platform/environment.h"
#include "runtime/overlay/overlay_local.h"
#include "runtime/overlay/shadow.h"

#include <algorithm>
#include <cstdlib>

static void read_blocked_addresses() {
    int count = 0;
    for (const u32 address : env_addresses("PSX_NATIVE_BLOCK"))
        if (address) count = std::max(count, overlay_loader_native_block_add(address));
    if (count)
        set_loader_message("PSX_NATIVE_BLOCK seeded %d native-block entr%s from '%s'", count, count == 1 ? "y" : "ies",
                           env_text("PSX_NATIVE_BLOCK"));
}

static void read_interrupt_switches() {
    if (env_on("PSX_OVERLAY_IRQ_SUPPRESS")) {
        overlay_loader_set_irq_suppress(1, 0);
        set_loader_message("PSX_OVERLAY_IRQ_SUPPRESS set: native overlay IRQ checks suppressed from boot");
    } else if (const u32 calls = u32(env_number("PSX_OVERLAY_IRQ_RATELIMIT", 0, 1))) {
        overlay_loader_set_irq_suppress(1, calls);
        set_loader_message("PSX_OVERLAY_IRQ_RATELIMIT set: native overlay IRQ checks every %u call(s)", calls);
    }
    if (const u32 cycles = u32(env_number("PSX_OVERLAY_IRQ_BUDGET", 0, 0))) {
        overlay_loader_set_irq_budget(cycles);
        set_loader_message("PSX_OVERLAY_IRQ_BUDGET set: native overlay IRQ checks every %u guest cycle(s)", cycles);
    }
    if (env_on("PSX_OVERLAY_IRQ_NO_CDROM")) {
        overlay_loader_ignore_cdrom_irq(true);
        set_loader_message("PSX_OVERLAY_IRQ_NO_CDROM set: native overlay CDROM-only IRQ checks suppressed");
    }
}

static void read_diff_switches() {
    if (env_on("PSX_OVERLAY_DIFF")) {
        overlay_loader_set_diff_mode(1);
        set_loader_message("PSX_OVERLAY_DIFF set: native/interp shadow diff ON from boot");
    }
    if (const u32 address = env_address("PSX_OVERLAY_DIFF_ADDR", 0)) {
        overlay_loader_set_diff_address(address);
        set_loader_message("PSX_OVERLAY_DIFF_ADDR set: shadow diff restricted to 0x%08X", address);
    }
}

void read_overlay_switches() {
    read_blocked_addresses();
    if (env_on("PSX_OVERLAY_NATIVE_OFF")) {
        overlay_loader_set_native_exec(0);
        set_loader_message("PSX_OVERLAY_NATIVE_OFF set: native overlay exec OFF from boot");
    }
    read_interrupt_switches();
    read_diff_switches();
}
