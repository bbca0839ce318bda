// The CD-ROM drive behind the four byte registers at 0x1F801800.
#pragma once

#include "common/types.h"

void cdrom_init();
u32 cdrom_read(u32 address);
void cdrom_write(u32 address, u32 value);

// Advances the drive by guest cycles, raising what falls due.
void cdrom_advance(u32 cycles);
// Cycles until the drive's next interrupt; all ones when none is scheduled or the mask leaves it out.
u32 cdrom_cycles_to_irq(u32 mask);

int cdrom_load_in_progress();

// DMA channel 3 drains the sector buffer.
u32 cdrom_dma_run(); // whole words that can be read before the drive must be asked again
u32 cdrom_dma_read();
u32 cdrom_dma_sector_word_count();
i32 cdrom_get_setloc_lba(); // -1: none
