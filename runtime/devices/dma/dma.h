// The DMA controller: seven channels that move words between guest RAM and the devices.
#pragma once

#include "common/types.h"

void dma_init();

// Registers 0x1F801080 to 0x1F8010FF. Writing only replaces the bits in the mask.
u32 dma_read(u32 address);
void dma_write_masked(u32 address, u32 value, u32 mask);
u32 dma_get_dicr();
u32 dma_get_dpcr();

// --- Guest time. The queries answer 0xFFFFFFFF when nothing is pending. ---
void dma_advance(u32 cycles);
u32 dma_cycles_to_internal_event();
u32 dma_cycles_to_irq(u32 i_mask);             // cycles until the next completion of any busy channel
u32 dma_cycles_to_deliverable_irq(u32 i_mask); // cycles until the next completion that raises an interrupt

// Moves each word in its own guest cycle. This is slow, and only useful for comparisons. Normally, words move in runs, as long
// as neither a device nor the guest can notice.
void dma_set_exact_stepping(bool on);

// --- Savestates. A section that is refused changes nothing. ---
u32 dma_snapshot_bytes();
void dma_snapshot_write(u8* out);
bool dma_snapshot_validate(const u8* data, u32 size);
bool dma_snapshot_read(const u8* data, u32 size);

// --- For other devices ---
bool dma_gpu_linked_list_active();
bool dma_cdrom_transfer_active();
bool dma_transfer_in_progress(); // true if there is a transfer whose words move as guest time passes

// Copies a block from the host into guest RAM, as if the disc channel had delivered it. Returns false if the block doesn't
// consist of whole words inside RAM. `lba` goes into the load log (dma_debug.h) unless it is negative.
bool dma_host_cdrom_write(u32 address, const u8* bytes, u32 length, i32 lba);
