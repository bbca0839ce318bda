// The guest's memory map. RAM, scratchpad, ROM, the mods' arenas and the device registers are connected to one bus.
#pragma once

#include "runtime/include/console.h"
#include "runtime/include/guest_memory.h"

// --- Start-up ---
// Clears memory and reads the BIOS image. Ends the program if the file is missing or too short.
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
// Reads a word from RAM, scratchpad or ROM without any side effect. Returns 0 for any other address, and
// for unaligned addresses.
int psx_peek_word(u32 address, u32* out);
// Reads an instruction in the same way. Returns 0 for the scratchpad, because the processor can't run code there.
int psx_peek_code(u32 address, u32* out);
// Access the scratchpad without any bookkeeping. The first function also reads ROM, and most device registers while no device
// has an event. Both return 0 if the access has to go through the bus.
int memory_read_quietly(u32 address, u32 size, u32* value);
int memory_write_quietly(u32 address, u32 size, u32 value);
// Write to guest memory for tools and mods. The writes reach memory even while the guest has its cache isolated.
void psx_host_write_word(u32 address, u32 value);
void psx_host_write_half(u32 address, u32 value);
void psx_host_write_byte(u32 address, u32 value);
// Copies bytes of the host into RAM, such as a program's text or test data. Does all the bookkeeping of the guest's stores.
void psx_host_write_block(u32 address, const void* data, u32 size);
// Read guest memory for runtime code that acts on behalf of the guest.
u32 psx_guest_read_word(u32 address);
u32 psx_guest_read_half(u32 address);
u32 psx_guest_read_byte(u32 address);

// Called for every store of the guest while SLOW_STORE_CALLBACK is set.
extern int (*g_psx_store_callback)(u32 address, u32 value, u32 size);

// If there is a guard, it is asked before the guest reads a device register or stores anything outside RAM. A forbidden read
// returns 0, and a forbidden store is dropped.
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
// Counters for the idle detector (runtime/core/idle_skip.h). The first one counts stores that have changed memory, but is
// only complete while the detector watches a loop. The second one counts accesses to device registers that may return
// another value next time.
extern u64 g_guest_store_count, g_mmio_access_count;
// The word that the latest of the counted stores has changed; null if that store didn't write a whole word.
extern u8* g_guest_changed_word;
extern int g_host_store_depth;
extern int g_dma_exec_depth; // above 0 while DMA moves words
