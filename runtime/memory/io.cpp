// The device registers between 0x1F801000 and 0x1F803FFF: which device answers at which offset and width.
#include "runtime/core/cycles.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/timers.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/devices/dma/dma.h"
#include "runtime/devices/mdec/mdec.h"
#include "runtime/devices/sio/sio.h"
#include "runtime/devices/spu/spu.h"
#include "runtime/diagnostics/access_trace.h"
#include "runtime/diagnostics/event_ring.h"
#include "runtime/gpu/gpu.h"
#include "runtime/memory/memory_local.h"

u32 i_stat, i_mask;
MemoryControl g_memory_control;
u64 g_mmio_access_count, g_io_openbus_reads, g_io_openbus_writes, g_vblank_ack_count;

enum : u32 { IO_BASE = 0x1F801000, IRQ_BITS = 0x7FF };

void io_reset() {
    g_memory_control = {};
    i_stat = i_mask = 0;
}

// Registers whose value counts cycles, or words that DMA moves meanwhile. A timer's own count needs no help.
static bool moves_between_events(u32 offset) {
    bool is_transfer_address = offset >= 0x80 && offset < 0xF0 && !(offset & 12);
    bool is_movie_decoder = offset >= 0x820 && offset < 0x828;
    if (is_transfer_address || is_movie_decoder) return dma_transfer_in_progress();
    return offset >= 0x100 && offset < 0x130 && (offset & 12) == 4; // a timer's mode
}

// Registers that read the same again until a device has an event.
static bool is_steady(u32 offset) {
    return offset < 0x40 || (offset >= 0x70 && offset < 0x100) || offset == 0x800 || offset == 0x803 || offset == 0x814;
}

static void begin_read(u32 p) {
    u32 offset = p - IO_BASE;
    if (moves_between_events(offset)) {
        psx_devices_mmio_sync();
    } else {
        psx_devices_take_events();
    }
    g_mmio_access_count += !is_steady(offset);
}

// Drawing takes no time, and nothing in any device depends on it.
static bool is_drawing_port(u32 offset) { return offset >= 0x810 && offset < 0x814; }

static u32 begin_write(u32 p) {
    u32 offset = p - IO_BASE;
    if (is_drawing_port(offset)) {
        psx_devices_take_events();
    } else {
        psx_devices_mmio_sync();
    }
    g_mmio_access_count++;
    return offset;
}

static void end_write(u32 p) {
    if (!is_drawing_port(p - IO_BASE)) psx_devices_changed();
}

static u32 open_bus_read() {
    g_io_openbus_reads++;
    return 0;
}

static bool is_expansion2(u32 offset) { return offset >= 0x1000 && offset < 0x2000; }

static void merge(u32& reg, u32 value, u32 lanes) { reg = (reg & ~lanes) | (value & lanes); }

static u32 read_interrupt_status() {
    sio_tick(0);
    return i_stat;
}

// What is taken out makes room for more.
static u32 read_movie_decoder(u32 p) {
    u32 value = mdec_read(p);
    if (!(p & 4)) psx_devices_changed();
    return value;
}

// A 0 acknowledges, within the bytes written.
static void acknowledge_interrupts(u32 value, u32 lanes) {
    u32 lines = ~value & lanes & IRQ_BITS;
    g_vblank_ack_count += i_stat & lines & 1;
    event_ring_record_aux(EVENT_ISTAT_CHANGE, 0, i_stat);
    psx_irq_acknowledge(lines);
}

static void write_interrupt_mask(u32 value, u32 lanes) {
    u32 old = i_mask;
    merge(i_mask, value, lanes);
    i_mask &= IRQ_BITS;
    sio_card_handoff_on_imask(old, i_mask);
    psx_irq_refresh_cause_ip2();
}

// Registers that every width reaches: the addressed word, or null for the others.
static u32* plain_register(u32 offset) {
    if (offset < 0x40) return &g_memory_control.delays[offset / 4];
    if (offset >= 0x60 && offset < 0x64) return &g_memory_control.ram_size;
    return nullptr;
}

// --- Words ---

static u32 read32(u32 p) {
    u32 offset = p - IO_BASE;
    if (u32* reg = plain_register(offset)) return *reg;
    if (offset >= 0x40 && offset < 0x60) return sio_read(p);
    if (offset == 0x70) return read_interrupt_status();
    if (offset == 0x74) return i_mask;
    if (offset >= 0x80 && offset < 0x100) return dma_read(p);
    if (offset >= 0x100 && offset < 0x130) return timers_read(p);
    if (offset >= 0x800 && offset < 0x804) return cdrom_read(p);
    if (offset == 0x810) return gpu_read_gpuread();
    if (offset == 0x814) return gpu_read_gpustat();
    if (offset == 0x820 || offset == 0x824) return read_movie_decoder(p);
    if (offset >= 0xC00 && offset < 0x1000) return spu_read(p);
    return is_expansion2(offset) ? 0 : open_bus_read();
}

static void write32(u32 p, u32 value) {
    u32 offset = begin_write(p);
    if (u32* reg = plain_register(offset)) {
        *reg = value;
    } else if (offset >= 0x40 && offset < 0x60) {
        sio_write(p, value);
    } else if (offset == 0x70) {
        acknowledge_interrupts(value, ~0u);
    } else if (offset == 0x74) {
        write_interrupt_mask(value, ~0u);
    } else if (offset >= 0x80 && offset < 0x100) {
        dma_write(p, value);
    } else if (offset >= 0x100 && offset < 0x130) {
        timers_write(p, value);
    } else if (offset >= 0x800 && offset < 0x804) {
        cdrom_write(p, value);
    } else if (offset == 0x810) {
        gpu_set_gp0_source(p);
        gpu_write_gp0(value);
    } else if (offset == 0x814) {
        gpu_write_gp1(value);
    } else if (offset == 0x820 || offset == 0x824) {
        mdec_write(p, value);
    } else if (offset >= 0xC00 && offset < 0x1000) {
        spu_write(p, value);
    } else if (!is_expansion2(offset)) {
        g_io_openbus_writes++;
    }
}

// --- Half-words and bytes: most devices see the aligned word and the lanes written ---

struct Lane {
    u32 aligned; // address of the word
    u32 shift;   // of the value within it
    u32 mask;
};

static Lane lane_of(u32 p, u32 size) {
    u32 shift = 8 * (p & (size == 2 ? 2 : 3));
    return {p & ~3u, shift, (size == 2 ? 0xFFFFu : 0xFFu) << shift};
}

// What half-words and bytes have in common; false when the width has a rule of its own.
static bool read_lane(u32 offset, const Lane& lane, u32* value) {
    if (u32* reg = plain_register(offset)) {
        *value = *reg >> lane.shift;
    } else if (offset >= 0x70 && offset < 0x74) {
        *value = read_interrupt_status() >> lane.shift;
    } else if (offset >= 0x74 && offset < 0x78) {
        *value = i_mask >> lane.shift;
    } else if (offset >= 0x80 && offset < 0x100) {
        *value = dma_read(lane.aligned) >> lane.shift;
    } else if (offset >= 0x820 && offset < 0x828) {
        *value = read_movie_decoder(lane.aligned) >> lane.shift;
    } else {
        return false;
    }
    return true;
}

static bool write_lane(u32 offset, const Lane& lane, u32 value) {
    u32 shifted = value << lane.shift;
    if (u32* reg = plain_register(offset)) {
        merge(*reg, shifted, lane.mask);
    } else if (offset >= 0x70 && offset < 0x74) {
        acknowledge_interrupts(shifted, lane.mask);
    } else if (offset >= 0x74 && offset < 0x78) {
        write_interrupt_mask(shifted, lane.mask);
    } else if (offset >= 0x80 && offset < 0x100) {
        dma_write_masked(lane.aligned, shifted, lane.mask);
    } else if (offset >= 0x820 && offset < 0x828) {
        mdec_write(lane.aligned, (mdec_read(lane.aligned) & ~lane.mask) | shifted);
    } else {
        return false;
    }
    return true;
}

static u32 read16(u32 p) {
    u32 offset = p - IO_BASE, value;
    if (read_lane(offset, lane_of(p, 2), &value)) return value & 0xFFFF;
    if (offset >= 0x40 && offset < 0x60) return sio_read(p) & 0xFFFF;
    if (offset >= 0x100 && offset < 0x130) return timers_read(p) & 0xFFFF;
    if (offset >= 0xC00 && offset < 0x1000) return spu_read(p) & 0xFFFF;
    return open_bus_read();
}

static void write16(u32 p, u32 value) {
    u32 offset = begin_write(p);
    if (write_lane(offset, lane_of(p, 2), value)) return;
    if (offset >= 0x40 && offset < 0x60) {
        sio_write(p, value);
    } else if (offset >= 0x100 && offset < 0x130) {
        timers_write(p, value);
    } else if (offset >= 0xC00 && offset < 0x1000) {
        spu_write(p, value);
    } else {
        g_io_openbus_writes++;
    }
}

static u32 read8(u32 p) {
    u32 offset = p - IO_BASE, value;
    if (read_lane(offset, lane_of(p, 1), &value)) return value & 0xFF;
    if (offset >= 0x40 && offset < 0x50) return sio_read(p & ~3u) & 0xFF;
    if (offset >= 0x800 && offset < 0x804) return cdrom_read(p) & 0xFF;
    return is_expansion2(offset) ? 0 : open_bus_read();
}

int io_read_quietly(u32 p, u32 size, u32* value) {
    if (g_register_trace || psx_cycle_count >= g_psx_next_device_event || moves_between_events(p - IO_BASE)) return 0;
    *value = size == 4 ? read32(p) : size == 2 ? read16(p) : read8(p);
    return 1;
}

static void write8(u32 p, u32 value) {
    u32 offset = begin_write(p);
    Lane lane = lane_of(p, 1);
    if (write_lane(offset, lane, value)) return;
    if (offset >= 0x40 && offset < 0x60) {
        sio_write(lane.aligned, value);
    } else if (offset >= 0x100 && offset < 0x130) {
        timers_write(lane.aligned, (timers_read(lane.aligned) & ~lane.mask) | value << lane.shift);
    } else if (offset >= 0x800 && offset < 0x804) {
        cdrom_write(p, value);
    } else if (!is_expansion2(offset)) {
        g_io_openbus_writes++;
    }
}

// --- From the bus ---

static u32 tell_read(u32 p, u32 size, u32 value) {
    if (g_register_trace) register_trace_note(p, size, value, false);
    return value;
}
static void tell_write(u32 p, u32 size, u32 value) {
    if (g_register_trace) register_trace_note(p, size, value, true);
}

u32 io_read32(u32 p) {
    begin_read(p);
    return tell_read(p, 4, read32(p));
}
u32 io_read16(u32 p) {
    begin_read(p);
    return tell_read(p, 2, read16(p));
}
u32 io_read8(u32 p) {
    begin_read(p);
    return tell_read(p, 1, read8(p));
}

void io_write32(u32 p, u32 value) {
    tell_write(p, 4, value);
    write32(p, value);
    end_write(p);
}
void io_write16(u32 p, u32 value) {
    tell_write(p, 2, value);
    write16(p, value);
    end_write(p);
}
void io_write8(u32 p, u32 value) {
    tell_write(p, 1, value);
    write8(p, value);
    end_write(p);
}
