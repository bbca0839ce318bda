// Reads and writes the device registers between 0x1F801000 and 0x1F803FFF, and brings the devices up to
// date with guest time first.
#include "runtime/core/cycles.h"
#include "runtime/core/devices.h"
#include "runtime/diagnostics/access_trace.h"
#include "runtime/memory/memory_local.h"

u32 i_stat, i_mask;
MemoryControl g_memory_control;
u64 g_mmio_access_count, g_io_openbus_reads, g_io_openbus_writes, g_vblank_ack_count;

static bool changes_every_cycle(const RegisterPort& port) { return port.change.every_cycle && port.change.every_cycle(); }

static u32 read(const RegisterPort& port, u32 p, u32 size) { return port.widths[size / 2].read(p) & ~0u >> (32 - 8 * size); }

u32 io_read(u32 p, u32 size) {
    const RegisterPort& port = g_register_map[p];
    if (changes_every_cycle(port)) {
        psx_devices_mmio_sync();
        g_mmio_access_count++;
    } else {
        psx_devices_take_events();
        g_mmio_access_count += !port.change.at_events;
    }
    const u32 value = read(port, p, size);
    if (g_register_trace) register_trace_note(p, size, value, false);
    return value;
}

int io_read_quietly(u32 p, u32 size, u32* value) {
    const RegisterPort& port = g_register_map[p];
    if (g_register_trace || psx_cycle_count >= g_psx_next_device_event || changes_every_cycle(port)) return 0;
    *value = read(port, p, size);
    return 1;
}

void io_write(u32 p, u32 size, u32 value) {
    const RegisterPort& port = g_register_map[p];
    if (g_register_trace) register_trace_note(p, size, value, true);
    if (port.draws) {
        psx_devices_take_events();
    } else {
        psx_devices_mmio_sync();
    }
    g_mmio_access_count++;
    port.widths[size / 2].write(p, value);
    if (!port.draws) psx_devices_changed();
}
