/* The sound chip's memory and registers. */
#include "guest/lib/kernel.h"

#include "guest/lib/hardware.h"

#define SOUND(offset) REG16(0x1F801C00 + (offset))
#define VOICE(voice, reg) SOUND((voice)*16 + (reg))
enum { PITCH = 4, START = 6, ATTACK_DECAY = 8, SUSTAIN_RELEASE = 10, LEVEL = 12 };
enum { KEY_ON = 0x188, KEY_OFF = 0x18C, TRANSFER_ADDRESS = 0x1A6, CONTROL = 0x1AA, TRANSFER_CONTROL = 0x1AC, STATUS = 0x1AE };
enum { UNIT_ON = 0xC000, TRANSFER = 0x30, TRANSFER_OFF = 0, TO_CHIP = 0x20, FROM_CHIP = 0x30 };

static void set_transfer(u32 mode) {
    SOUND(CONTROL) = (SOUND(CONTROL) & ~TRANSFER) | mode;
    while ((SOUND(STATUS) & TRANSFER) != mode) {
    }
}

/* Many programs begin the transfer first, and switch its channel on then. */
static void transfer(u32 mode, u32 address, const void* memory, u32 size) {
    enum { CHANNEL = 4, CHANNEL_ON = 8 << 4 * CHANNEL, BLOCK = 64 };
    set_transfer(TRANSFER_OFF);
    SOUND(TRANSFER_CONTROL) = 4;
    SOUND(TRANSFER_ADDRESS) = address / 8;
    set_transfer(mode);
    DMA_ENABLE &= ~CHANNEL_ON;
    DMA_ADDRESS(CHANNEL) = (u32)memory;
    DMA_BLOCKS(CHANNEL) = size / BLOCK << 16 | BLOCK / 4;
    DMA_CONTROL(CHANNEL) = DMA_BUSY | DMA_SYNC_BLOCKS | (mode == TO_CHIP ? DMA_FROM_RAM : 0);
    DMA_ENABLE |= CHANNEL_ON;
    while (DMA_CONTROL(CHANNEL) & DMA_BUSY) {
    }
    set_transfer(TRANSFER_OFF);
}

static void check_memory(void) {
    static u8 sent[1024], back[1024];
    for (u32 i = 0; i < sizeof sent; i++) sent[i] = i * 7 + i / 256;
    transfer(TO_CHIP, 0x1000, sent, sizeof sent);
    transfer(FROM_CHIP, 0x1000, back, sizeof back);
    printf("memory %d\n", memcmp(sent, back, sizeof back) == 0);
}

/* A word is stored into two registers, so all voices can begin with one store. */
static void check_words(void) {
    enum { LOW = 2, HIGH = 18, BOTH = 1 << LOW | 1 << HIGH };
    const int voices[] = {LOW, HIGH};
    for (int i = 0; i < 2; i++) {
        REG32(&VOICE(voices[i], PITCH)) = 0x02001000;
        REG32(&VOICE(voices[i], ATTACK_DECAY)) = 0x0000000F;
    }
    printf("pitch %x, start %x, both %x\n", VOICE(HIGH, PITCH), VOICE(HIGH, START), REG32(&VOICE(HIGH, PITCH)));
    REG32(&SOUND(KEY_ON)) = BOTH;
    while (!VOICE(LOW, LEVEL)) {
    }
    printf("sounding %d %d\n", VOICE(LOW, LEVEL) != 0, VOICE(HIGH, LEVEL) != 0);
    REG32(&SOUND(KEY_OFF)) = BOTH;
}

int main(void) {
    SOUND(CONTROL) = UNIT_ON;
    check_memory();
    check_words();
    return 0;
}
