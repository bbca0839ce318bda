#include "runtime/devices/cdrom/cdrom.h"

// No drive is connected yet: its registers read as an idle controller without a disc.
void cdrom_init() {}
u32 cdrom_read(u32 address) { return (address & 3) == 0 ? 0x18 : 0; }
void cdrom_write(u32, u32) {}
void cdrom_advance(u32) {}
u32 cdrom_cycles_to_irq(u32) { return ~0u; }
int cdrom_load_in_progress() { return 0; }
u32 cdrom_dma_run() { return 0; }
u32 cdrom_dma_read() { return 0; }
u32 cdrom_dma_sector_word_count() { return 512; }
i32 cdrom_get_setloc_lba() { return -1; }
