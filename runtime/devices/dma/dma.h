// DMA controller: seven channels that move words between guest RAM and the devices.
#pragma once

#include "common/types.h"

void dma_init();

// Registers 0x1F801080..0x1F8010FF. The masked write replaces only the lanes in the mask.
u32 dma_read(u32 address);
void dma_write(u32 address, u32 value);
void dma_write_masked(u32 address, u32 value, u32 mask);

// Guest time. The queries answer 0xFFFFFFFF when nothing is pending.
void dma_advance(u32 cycles);
u32 dma_cycles_to_internal_event();
u32 dma_cycles_to_irq(u32 i_mask);             // next completion of any busy channel
u32 dma_cycles_to_deliverable_irq(u32 i_mask); // the same, of channels whose interrupt is enabled

// Moves every word at its own guest cycle instead of in runs. Slow; for comparisons.
void dma_set_exact_stepping(bool on);

u32 dma_get_dicr();
u32 dma_get_dpcr();
bool dma_gpu_linked_list_active();
bool dma_cdrom_transfer_active();

// Puts a host block into guest RAM as if the disc channel had delivered it. Refuses what isn't made of whole
// words inside RAM. `lba` is noted in the load log; -1 keeps it out.
bool dma_host_cdrom_write(u32 address, const u8* bytes, u32 length, i32 lba);

// The latest disc loads into RAM, by absolute index. Entries that are gone or never were have LBA -1.
u64 cd_dma_log_get_total();
void cd_dma_log_get_entry(u64 index, i32* lba, u32* address, u32* length);

// What the memory bus may want to know while a channel moves words.
extern int g_dma_exec_depth;   // above 0 while words move
extern int g_dma_cur_ch;       // -1 when none
extern u32 g_dma_cur_madr;     // address of the word being moved
extern u32 g_dma_cur_bcr;      // the channel's block register
extern u32 g_dma_initiator_pc; // guest instruction that started the channel
