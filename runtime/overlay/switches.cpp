// What the environment says about native code.
#include "platform/environment.h"
#include "runtime/overlay/overlay_local.h"
#include "runtime/overlay/shadow.h"

#include <algorithm>
#include <cstdlib>

static void read_blocked_addresses() {
    const char* text = env_text("PSX_NATIVE_BLOCK");
    int count = 0;
    for (const char* at = text; *at;) {
        char* end;
        const u32 address = (u32)strtoul(at, &end, 16);
        if (address) count = std::max(count, overlay_loader_native_block_add(address));
        at = end + (end == at || *end);
    }
    if (count)
        set_loader_message("PSX_NATIVE_BLOCK seeded %d native-block entr%s from '%s'", count, count == 1 ? "y" : "ies", text);
}

static void read_interrupt_switches() {
    const char *rate = env_text("PSX_OVERLAY_IRQ_RATELIMIT"), *budget = env_text("PSX_OVERLAY_IRQ_BUDGET");
    if (env_on("PSX_OVERLAY_IRQ_SUPPRESS")) {
        overlay_loader_set_irq_suppress(1, 0);
        set_loader_message("PSX_OVERLAY_IRQ_SUPPRESS set: native overlay IRQ checks suppressed from boot");
    } else if (*rate) {
        const u32 calls = std::max(1u, (u32)strtoul(rate, nullptr, 0));
        overlay_loader_set_irq_suppress(1, calls);
        set_loader_message("PSX_OVERLAY_IRQ_RATELIMIT set: native overlay IRQ checks every %u call(s)", calls);
    }
    if (*budget) {
        const u32 cycles = (u32)strtoul(budget, nullptr, 0);
        overlay_loader_set_irq_budget(cycles);
        set_loader_message("PSX_OVERLAY_IRQ_BUDGET set: native overlay IRQ checks every %u guest cycle(s)", cycles);
    }
    if (env_on("PSX_OVERLAY_IRQ_NO_CDROM")) {
        overlay_loader_ignore_cdrom_irq(true);
        set_loader_message("PSX_OVERLAY_IRQ_NO_CDROM set: native overlay CDROM-only IRQ checks suppressed");
    }
}

static void read_diff_switches() {
    const char* address = env_text("PSX_OVERLAY_DIFF_ADDR");
    if (env_on("PSX_OVERLAY_DIFF")) {
        overlay_loader_set_diff_mode(1);
        set_loader_message("PSX_OVERLAY_DIFF set: native/interp shadow diff ON from boot");
    }
    if (*address) {
        overlay_loader_set_diff_address((u32)strtoul(address, nullptr, 16));
        set_loader_message("PSX_OVERLAY_DIFF_ADDR set: shadow diff restricted to 0x%08X", (u32)strtoul(address, nullptr, 16));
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
