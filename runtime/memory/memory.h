// The guest's memory map: RAM, scratchpad, ROM, the mods' arenas and the device registers behind one bus.
#pragma once

#include "runtime/include/console.h"
#include "runtime/include/guest_memory.h"

// --- Start-up ---
// Clears memory and reads the BIOS image; a file that is missing or short ends the program.
void memory_init(const char* bios_path);
void memory_set_sr_ptr(const u32* status_register);
u32 memory_get_sr();
u32 memory_get_bios_checksum();

// --- RAM geometry: 2 MiB, or 8 MiB when a mod asked for it before start-up ---
extern u32 g_psx_ram_size;
void psx_ram_reset_size_request();
void psx_ram_apply_size_request();
int psx_ram_8mb_active();
u32 memory_get_ram_bytes();

// --- Memory control: only stored, except for its effect on the instruction cache ---
struct MemoryControl {
    u32 delays[16]; // 0x1F801000
    u32 ram_size;   // 0x1F801060
    u32 cache;      // 0xFFFE0130
    bool operator==(const MemoryControl&) const = default;
};
extern MemoryControl g_memory_control;

// --- Host access ---
u8* memory_get_ram_ptr();
u8* memory_get_scratchpad_ptr();
const u8* memory_get_bios_ptr();
void memory_clear_low_boot_scratch();
// Reads RAM, scratchpad or ROM without any side effect; 0 for any other or unaligned address.
int psx_peek_word(u32 address, u32* out);
int psx_peek_code(u32 address, u32* out); // where the processor can run code: not in the scratchpad
// Guest accesses without any bookkeeping: to the scratchpad, and reads of ROM and of device registers while no device has an
// event. 0: the access has to go through the bus.
int memory_read_quietly(u32 address, u32 size, u32* value);
int memory_write_quietly(u32 address, u32 size, u32 value);
// Writes for tools and mods: they reach memory even while the guest has its cache isolated.
void psx_host_write_word(u32 address, u32 value);
void psx_host_write_half(u32 address, u32 value);
void psx_host_write_byte(u32 address, u32 value);
// Copies host bytes into RAM (program text, test data) with all the bookkeeping of stores.
void psx_host_write_block(u32 address, const void* data, u32 size);
// Reads for runtime code that acts on the guest's behalf.
u32 psx_guest_read_word(u32 address);
u32 psx_guest_read_half(u32 address);
u32 psx_guest_read_byte(u32 address);

// Called for every store of the guest while SLOW_STORE_CALLBACK is set.
extern int (*g_psx_store_callback)(u32 address, u32 value, u32 size);

// The guard, if there is one, is asked before the guest reads a device register, or stores outside RAM. Forbidden reads return
// 0, and forbidden stores are dropped.
struct MemoryGuard {
    bool (*may_read)(u32 physical, u32 size);
    bool (*may_store)(u32 address, u32 value, u32 size);
};
extern const MemoryGuard* g_memory_guard;

// --- Interrupt registers: runtime/core/interrupts.h has the functions that change them ---
extern u32 i_stat;
extern u32 i_mask;

// --- GPU packets ---
u32 psx_gpu_packet_key(u32 address);
u32 psx_mod_gpu_dma_resolve_address(u32 address);
int psx_mod_gpu_dma_memory_contains(u32 address, u32 size);

// --- Counters for diagnostics ---
extern u64 g_io_openbus_reads, g_io_openbus_writes;
extern u64 g_kseg2_ignored_reads, g_kseg2_ignored_writes;
extern u64 g_vblank_ack_count;
// For the idle detector (runtime/core/idle_skip.h): stores that have changed memory, counted completely only while it
// watches a loop, and accesses to device registers that may return another value next time.
extern u64 g_guest_store_count, g_mmio_access_count;
extern u8* g_guest_changed_word; // by the latest of these stores; null if it wasn't a whole word
extern int g_host_store_depth;
extern int g_dma_exec_depth; // above 0 while DMA moves words
