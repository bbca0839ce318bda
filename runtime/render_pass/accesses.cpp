#include "runtime/render_pass/accesses.h"

#include "runtime/memory/arenas.h"
#include "runtime/memory/memory.h"

u64 g_render_pass_dropped_writes[DROP_CLASSES];
RefusedRead g_render_pass_refused_read;

static void (*s_refused)();

struct Registers {
    u32 first, last; // physical addresses
    int store;       // a DroppedStore, or STORE_IS_ALLOWED
    bool readable;   // true if reads are allowed, because they don't change a device that isn't restored
};
static const Registers REGISTERS[] = {
    {0x1F801040, 0x1F80105F, DROP_OTHER, false},      // serial port
    {0x1F801070, 0x1F801077, STORE_IS_ALLOWED, true}, // interrupts
    {0x1F8010A0, 0x1F8010AF, STORE_IS_ALLOWED, true}, // DMA to the GPU
    {0x1F8010E0, 0x1F8010F7, STORE_IS_ALLOWED, true}, // DMA within RAM, and its control
    {0x1F801080, 0x1F8010FF, DROP_DMA, true},         {0x1F801100, 0x1F80112F, DROP_TIMERS, true},
    {0x1F801800, 0x1F801803, DROP_CDROM, false},      {0x1F801810, 0x1F801817, DROP_GPU, true},
    {0x1F801820, 0x1F801827, DROP_OTHER, false}, // movie decoder
    {0x1F801C00, 0x1F801FFF, DROP_SPU, false},
};

static const Registers* find(u32 physical) {
    for (const Registers& r : REGISTERS)
        if (physical >= r.first && physical <= r.last) return &r;
    return nullptr;
}

// Returns true for all commands to GP0, and for those commands to GP1 that a drawing routine needs.
static bool is_for_drawing(u32 physical, u32 value, u32 size) {
    enum : u32 { GP0 = 0x1F801810, GP1 = 0x1F801814, DMA_DIRECTION = 0x04, ASK = 0x10 };
    const u32 command = value >> 24;
    return size == 4 && (physical == GP0 || (physical == GP1 && (command == DMA_DIRECTION || command == ASK)));
}

int render_pass_mmio_class(u32 physical, u32 value, u32 size) {
    if (is_for_drawing(physical, value, size)) return STORE_IS_ALLOWED;
    const Registers* registers = find(physical);
    return registers ? registers->store : int(DROP_OTHER);
}

static int class_of_store(u32 address, u32 value, u32 size) {
    constexpr u32 KSEG2 = 0xC0000000;
    const u32 physical = physical_address(address);
    if (address >= KSEG2) return DROP_OTHER;
    if (physical >= DEVICE_REGISTERS) return render_pass_mmio_class(physical, value, size);
    if (physical >= SCRATCHPAD) return physical < SCRATCHPAD + SCRATCHPAD_BYTES ? STORE_IS_ALLOWED : int(DROP_OTHER);
    return render_pass_mod_arenas_journal(physical, size) ? STORE_IS_ALLOWED : int(DROP_OTHER);
}

static bool may_store(u32 address, u32 value, u32 size) {
    const int dropped = class_of_store(address, value, size);
    if (dropped != STORE_IS_ALLOWED) g_render_pass_dropped_writes[dropped]++;
    return dropped == STORE_IS_ALLOWED;
}

static bool may_read(u32 physical, u32 size) {
    const Registers* registers = find(physical);
    if (!registers || registers->readable) return true;
    g_render_pass_refused_read = {g_render_pass_refused_read.count + 1, physical, size};
    s_refused();
    return false;
}

void render_pass_guard_memory(void (*refused)()) {
    static const MemoryGuard GUARD = {may_read, may_store};
    s_refused = refused;
    g_memory_guard = &GUARD;
}
void render_pass_unguard_memory() { g_memory_guard = nullptr; }
