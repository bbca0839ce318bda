// Sound RAM: transfers into and out of it, and the interrupt when something touches the watched address.
#include "runtime/devices/spu/spu_local.h"

#include "common/bytes.h"
#include "runtime/core/interrupts.h"
#include <cstring>

alignas(64) u8 g_spu_ram[SPU_RAM_BYTES];

void spu_irq_raise() {
    if (g_spu.irq_flag) return; // no new interrupt until the guest acknowledges this one
    g_spu.irq_flag = 1;
    spu_forecast_invalidate();
    const u32 address = spu_reg(REG_IRQ_ADDRESS) * 8;
    psx_irq_raise(IRQ_SPU, address);
    spu_event_record(SPU_INTERRUPT, 0xFF, address);
}

// Returns the place in sound RAM for the next `bytes` bytes of a transfer. Returns null if they would run past the end.
// Advances the transfer address in either case.
static u8* transfer(u32 bytes) {
    const u32 address = g_spu.transfer_address;
    spu_irq_check(address, bytes);
    g_spu.transfer_address = (address + bytes) % SPU_RAM_BYTES;
    spu_forecast_invalidate();
    return address + bytes <= SPU_RAM_BYTES ? g_spu_ram + address : nullptr;
}

void spu_fifo_write(u16 value) {
    if (u8* to = transfer(2)) store_le16(to, value);
}

void spu_dma_write(u32 word) {
    spu_catch_up();
    if (u8* to = transfer(4)) store_le32(to, word);
}

u32 spu_dma_read() {
    spu_catch_up();
    const u8* from = transfer(4);
    return from ? load_le32(from) : 0;
}

u8* spu_get_ram_ptr() {
    spu_forecast_invalidate(); // the caller may write to sound RAM
    return g_spu_ram;
}
u32 spu_get_ram_bytes() { return SPU_RAM_BYTES; }

u32 spu_ram_peek(u32 offset, void* out, u32 length) {
    if (!out || offset >= SPU_RAM_BYTES) return 0;
    length = std::min(length, SPU_RAM_BYTES - offset);
    memcpy(out, g_spu_ram + offset, length);
    return length;
}
