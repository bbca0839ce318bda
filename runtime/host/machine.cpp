#include "runtime/host/machine.h"

#include "runtime/core/cycle_scale.h"
#include "runtime/core/cycles.h"
#include "runtime/core/devices.h"
#include "runtime/core/dispatch.h"
#include "runtime/core/icache.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/traps.h"
#include "runtime/diagnostics/dispatch_trace.h"
#include "runtime/diagnostics/guest_tty.h"
#include "runtime/diagnostics/thread_trace.h"
#include "runtime/frame/state_hooks.h"
#include "runtime/gte/gte.h"
#include "runtime/memory/memory.h"
#include "runtime/reports/crash_report.h"

#include <cstring>

enum : u32 { RESET_VECTOR = 0xBFC00000, SR_BOOT_VECTORS = 0x00400000 };

static CPUState s_cpu;

static void reset_processor() {
    memset(&s_cpu, 0, sizeof s_cpu);
    s_cpu.load_pending = NO_LOAD;
    s_cpu.read_word = psx_read_word;
    s_cpu.write_word = psx_write_word;
    s_cpu.read_half = psx_read_half;
    s_cpu.write_half = psx_write_half;
    s_cpu.read_byte = psx_read_byte;
    s_cpu.write_byte = psx_write_byte;
    s_cpu.pc = RESET_VECTOR;
    s_cpu.cop0[COP0_SR] = SR_BOOT_VECTORS;
    s_cpu.cop0[COP0_PRID] = 2; // the processor's kind and revision
    gte_canonicalize_cpu_state(&s_cpu);
    psx_icache_reset();
    psx_guest_cycle_scale_init(&s_cpu);
    memory_set_sr_ptr(&s_cpu.cop0[COP0_SR]);
    psx_irq_set_cause_ptr(&s_cpu.cop0[COP0_CAUSE]);
}

CPUState* machine_init(const char* bios_path, const PsxCodeTables* tables) {
    psx_use_code_tables(tables);
    psx_bios_activate(psx_bios_active ? psx_bios_active : psx_bios_bundled());
    psx_cycles_reset_for_boot();
    memory_init(bios_path);
    devices_power_on();
    reset_processor();
    psx_guest_tty_reset();
    debug_cpu_ptr = &s_cpu;
    g_psx_report_halt = psx_crash_trace_halt;
    fntrace_init();
    parity_trace_init();
    g_state_hooks = &FRONTEND_STATE_HOOKS;
    return &s_cpu;
}
