// The table of all devices, with the addresses of their registers.
#include "runtime/core/devices.h"
#include "runtime/board/vblank.h"
#include "runtime/core/cycles.h"
#include "runtime/core/interrupts.h"
#include "runtime/core/timers.h"
#include "runtime/devices/cdrom/cdrom.h"
#include "runtime/devices/dma/dma.h"
#include "runtime/devices/mdec/mdec.h"
#include "runtime/devices/sio/sio.h"
#include "runtime/devices/spu/spu.h"
#include "runtime/diagnostics/event_ring.h"
#include "runtime/gpu/gpu.h"
#include "runtime/memory/compat_guards.h"
#include "runtime/memory/memory.h"

#include <algorithm>

namespace {

// --- Widths ---

struct Widths {
    RegisterAccess byte = {}, half = {}, word = {}; // null if no device answers, so that the bus is open
};

enum : u32 { BYTE = 0xFF, HALF = 0xFFFF, WORD = ~0u };

u32 shift_of(u32 address) { return 8 * (address & 3); }

// Narrow accesses to a device with 32-bit registers. A write passes the value and a mask of the bits that it replaces.
template <auto READ, auto WRITE, u32 WIDTH>
constexpr RegisterAccess NARROW = {
    [](u32 address) { return READ(address & ~3u) >> shift_of(address); },
    [](u32 address, u32 value) { WRITE(address & ~3u, value << shift_of(address), WIDTH << shift_of(address)); }};

template <auto READ, auto WRITE>
constexpr Widths IN_WORDS = {
    NARROW<READ, WRITE, BYTE>, NARROW<READ, WRITE, HALF>, {READ, [](u32 address, u32 value) { WRITE(address, value, WORD); }}};

void merge(u32& reg, u32 value, u32 bits) { reg = (reg & ~bits) | (value & bits); }

// --- The board's own registers, and accesses that affect other devices ---

u32& control(u32 address) { return address & 0x40 ? g_memory_control.ram_size : g_memory_control.delays[address / 4 % 16]; }
u32 read_control(u32 address) { return control(address); }
void write_control(u32 address, u32 value, u32 bits) { merge(control(address), value, bits); }

bool is_interrupt_mask(u32 address) { return address & 4; }

u32 read_interrupts(u32 address) {
    if (is_interrupt_mask(address)) return i_mask;
    sio_tick(0);
    return i_stat;
}
void write_interrupts(u32 address, u32 value, u32 bits) {
    bits &= (1 << IRQ_LINES) - 1;
    if (is_interrupt_mask(address)) {
        const u32 old = i_mask;
        merge(i_mask, value, bits);
        sio_card_handoff_on_imask(old, i_mask);
        return psx_irq_refresh_cause_ip2();
    }
    const u32 acknowledged = ~value & bits; // writing 0 to a bit acknowledges its interrupt
    g_vblank_ack_count += i_stat & acknowledged & 1;
    event_ring_record_aux(EVENT_ISTAT_CHANGE, 0, i_stat);
    psx_irq_acknowledge(acknowledged);
}

void write_timers(u32 address, u32 value, u32 bits) { timers_write(address, (timers_read(address) & ~bits) | value); }

// A byte access anywhere in a word reaches the word's first register.
constexpr RegisterAccess SERIAL_BYTES = {[](u32 address) { return sio_read(address & ~3u); },
                                         [](u32 address, u32 value) { sio_write(address & ~3u, value); }};

u32 read_gpu(u32 address) { return address & 4 ? gpu_read_gpustat() : gpu_read_gpuread(); }
void write_gpu(u32 address, u32 value) {
    if (address & 4) return gpu_write_gp1(value);
    const u32 source = compat_shell_word_source();
    gpu_set_gp0_source(source ? source : address);
    gpu_write_gp0(value);
}

bool is_movie_data(u32 address) { return !(address & 4); }

u32 read_movie_decoder(u32 address) {
    const u32 value = mdec_read(address);
    if (is_movie_data(address)) psx_devices_changed(); // reading has made room for more output
    return value;
}
void write_movie_decoder(u32 address, u32 value, u32 bits) {
    mdec_write(address, bits == WORD ? value : (mdec_read(address) & ~bits) | value);
}

constexpr RegisterAccess SERIAL = {sio_read, sio_write}, DISC = {cdrom_read, cdrom_write}, TIMER = {timers_read, timers_write},
                         SOUND = {[](u32 address) { return u32(spu_read(address)); },
                                  [](u32 address, u32 value) { spu_write(address, u16(value)); }},
                         ZEROS = {[](u32) { return 0u; }, [](u32, u32) {}};

// A word contains two registers, the lower one first.
constexpr RegisterAccess SOUND_PAIR = {[](u32 address) {
                                           const u32 low = SOUND.read(address);
                                           return low | SOUND.read(address + 2) << 16;
                                       },
                                       [](u32 address, u32 value) {
                                           SOUND.write(address, value);
                                           SOUND.write(address + 2, value >> 16);
                                       }};

// --- The rows ---

struct Registers {
    u16 first, bytes; // `first` is an offset from 0x1F801000
    u8 times = 1;     // how often these registers are repeated, 16 bytes apart
    RegisterChange change = {};
    bool draws = false;
};

struct Device {
    void (*power_on)() = nullptr;
    // devices.h describes these functions. They are null if the device doesn't depend on guest time.
    void (*advance)(u32 cycles) = nullptr;
    u32 (*cycles_to_event)() = nullptr;
    u32 (*cycles_to_irq)(u32 mask) = nullptr;
    Widths widths = {};
    Registers registers[3] = {};
};

enum : u32 { ALL_LINES = ~0u, NEVER = ~0u };

constexpr RegisterChange EVERY_CYCLE = {}, BY_ACCESS = {nullptr, false}, AT_EVENTS = {nullptr, true},
                         WITH_TRANSFERS = {dma_transfer_in_progress, true};

// Each step of guest time advances the devices in this order.
constexpr Device DEVICES[] = {
    {
        // serial port
        .power_on = sio_init,
        .advance = sio_advance,
        .cycles_to_event = [] { return sio_cycles_to_irq(ALL_LINES); },
        .cycles_to_irq = sio_cycles_to_irq,
        .widths = {SERIAL_BYTES, SERIAL, SERIAL},
        .registers = {{0x040, 16, 1, BY_ACCESS}},
    },
    {
        // disc drive
        .power_on = [] { cdrom_init(); },
        .advance = cdrom_advance,
        .cycles_to_event = [] { return cdrom_cycles_to_irq(ALL_LINES); },
        .cycles_to_irq = cdrom_cycles_to_irq,
        .widths = {.byte = DISC, .word = DISC},
        .registers = {{0x800, 1, 1, AT_EVENTS}, {0x801, 2, 1, BY_ACCESS}, {0x803, 1, 1, AT_EVENTS}},
    },
    {
        // DMA
        .power_on = dma_init,
        .advance = dma_advance,
        .cycles_to_event = dma_cycles_to_internal_event,
        .cycles_to_irq = dma_cycles_to_deliverable_irq,
        .widths = IN_WORDS<dma_read, dma_write_masked>,
        .registers = {{0x080, 4, 7, WITH_TRANSFERS}, // each channel's current address
                      {0x084, 12, 7, AT_EVENTS},
                      {0x0F0, 16, 1, AT_EVENTS}},
    },
    {
        // timers
        .power_on = timers_init,
        .advance = timers_advance,
        .cycles_to_event = timers_cycles_to_event,
        .cycles_to_irq = timers_cycles_to_irq,
        .widths = {{nullptr, NARROW<timers_read, write_timers, BYTE>.write}, TIMER, TIMER},
        .registers = {{0x100, 4, 3, BY_ACCESS}, // each read computes the current count
                      {0x104, 4, 3, EVERY_CYCLE},
                      {0x108, 8, 3, BY_ACCESS}},
    },
    {
        // vertical blank
        .power_on = vblank_init,
        .advance = interrupts_advance_cycles,
        .cycles_to_event = interrupts_cycles_to_event,
        .cycles_to_irq = interrupts_cycles_to_vblank_irq,
    },
    {
        // sound chip
        .power_on = spu_init,
        .advance = psx_spu_sample_event_service,
        .cycles_to_event = psx_spu_sample_event_cycles_to_next,
        .cycles_to_irq = psx_spu_sample_event_cycles_to_irq,
        .widths = {.half = SOUND, .word = SOUND_PAIR},
        .registers = {{0xC00, 0x400, 1, BY_ACCESS}}, // each access first mixes the sound up to the current time
    },
    {
        // GPU
        .power_on = gpu_init,
        .widths = {.word = {read_gpu, write_gpu}},
        .registers = {{0x810, 4, 1, BY_ACCESS, true}, {0x814, 4, 1, AT_EVENTS}},
    },
    {
        // movie decoder
        .power_on = mdec_init,
        .widths = IN_WORDS<read_movie_decoder, write_movie_decoder>,
        .registers = {{0x820, 4, 1, EVERY_CYCLE}, {0x824, 4, 1, WITH_TRANSFERS}},
    },
    {
        // interrupts
        .power_on = interrupts_init,
        .widths = IN_WORDS<read_interrupts, write_interrupts>,
        .registers = {{0x070, 8, 1, AT_EVENTS}},
    },
    {
        // memory control
        .widths = IN_WORDS<read_control, write_control>,
        .registers = {{0x000, 0x40, 1, AT_EVENTS}, {0x060, 4, 1, AT_EVENTS}},
    },
    {
        // port for a cable
        .widths = {{nullptr, SERIAL_BYTES.write}, SERIAL, SERIAL},
        .registers = {{0x050, 16, 1, BY_ACCESS}},
    },
    {
        // expansion
        .widths = {.byte = ZEROS, .word = ZEROS},
        .registers = {{0x1000, 0x1000, 1, BY_ACCESS}},
    },
};

// --- The map ---

constexpr RegisterAccess OPEN_BUS = {[](u32) {
                                         g_io_openbus_reads++;
                                         return 0u;
                                     },
                                     [](u32, u32) { g_io_openbus_writes++; }};

constexpr RegisterAccess or_open(RegisterAccess access) {
    return {access.read ? access.read : OPEN_BUS.read, access.write ? access.write : OPEN_BUS.write};
}

constexpr RegisterMap make_map() {
    RegisterMap map = {};
    map.ports[0] = {{OPEN_BUS, OPEN_BUS, OPEN_BUS}, BY_ACCESS, false};
    u8 port = 0;
    for (const Device& device : DEVICES) {
        const Widths& w = device.widths;
        for (const Registers& r : device.registers) {
            if (!r.bytes) continue;
            map.ports[++port] = {{or_open(w.byte), or_open(w.half), or_open(w.word)}, r.change, r.draws};
            for (u32 i = 0; i < r.times * r.bytes; i++) {
                u8& at = map.port_at[r.first + 16 * (i / r.bytes) + i % r.bytes];
                if (at) throw "two registers at one address"; // this runs at compile time, so the build fails here
                at = port;
            }
        }
    }
    return map;
}

} // namespace

constexpr RegisterMap g_register_map = make_map();

// --- All at once ---

void devices_power_on() {
    for (const Device& device : DEVICES)
        if (device.power_on) device.power_on();
}

// The loops below run for every event. Unrolled, they become plain calls.
void devices_advance(u32 cycles) {
#pragma GCC unroll 16
    for (const Device& device : DEVICES)
        if (device.advance) device.advance(cycles);
}

u32 devices_cycles_to_event() {
    u32 next = NEVER;
#pragma GCC unroll 16
    for (const Device& device : DEVICES)
        if (device.cycles_to_event) next = std::min(next, device.cycles_to_event());
    return next;
}

u32 devices_cycles_to_irq(u32 mask) {
    u32 next = NEVER;
#pragma GCC unroll 16
    for (const Device& device : DEVICES)
        if (device.cycles_to_irq) next = std::min(next, device.cycles_to_irq(mask));
    return next;
}
