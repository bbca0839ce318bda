/* The console's device registers, for guest code in C. */
#ifndef GUEST_HARDWARE_H
#define GUEST_HARDWARE_H

#include "common/types.h"

#define REG8(address) (*(volatile u8*)(address))
#define REG16(address) (*(volatile u16*)(address))
#define REG32(address) (*(volatile u32*)(address))

/* Interrupts. Writing 0 to a status bit acknowledges the interrupt, and writing 1 leaves it unchanged. */
#define I_STAT REG32(0x1F801070)
#define I_MASK REG32(0x1F801074)
enum {
    IRQ_VBLANK = 1 << 0,
    IRQ_GPU = 1 << 1,
    IRQ_DISC = 1 << 2,
    IRQ_DMA = 1 << 3,
    IRQ_TIMER0 = 1 << 4,
    IRQ_TIMER1 = 1 << 5,
    IRQ_TIMER2 = 1 << 6,
    IRQ_PAD = 1 << 7,
    IRQ_SERIAL = 1 << 8,
    IRQ_SOUND = 1 << 9,
    IRQ_LIGHTGUN = 1 << 10
};

/* Root counters 0 to 2. */
#define TIMER_COUNT(n) REG32(0x1F801100 + (n)*16)
#define TIMER_MODE(n) REG32(0x1F801104 + (n)*16)
#define TIMER_TARGET(n) REG32(0x1F801108 + (n)*16)
enum {
    TIMER_RESET_AT_TARGET = 1 << 3,
    TIMER_IRQ_AT_TARGET = 1 << 4,
    TIMER_IRQ_AT_OVERFLOW = 1 << 5,
    TIMER_REPEAT = 1 << 6,
    TIMER_CLOCK = 1 << 8,      /* timer 0 counts dots, timer 1 counts lines */
    TIMER_CLOCK_DIV8 = 1 << 9, /* timer 2 counts units of 8 cycles */
    TIMER_REACHED_TARGET = 1 << 11
};

/* DMA channels: 0 movie in, 1 movie out, 2 GPU, 3 disc, 4 sound, 6 ordering-table clear. */
#define DMA_ADDRESS(channel) REG32(0x1F801080 + (channel)*16)
#define DMA_BLOCKS(channel) REG32(0x1F801084 + (channel)*16)
#define DMA_CONTROL(channel) REG32(0x1F801088 + (channel)*16)
#define DMA_ENABLE REG32(0x1F8010F0)
#define DMA_INTERRUPT REG32(0x1F8010F4)
enum { DMA_FROM_RAM = 1, DMA_SYNC_BLOCKS = 1 << 9, DMA_SYNC_LIST = 2 << 9, DMA_BUSY = 1 << 24, DMA_TRIGGER = 1 << 28 };

/* Graphics. */
#define GPU_DATA REG32(0x1F801810)
#define GPU_CONTROL REG32(0x1F801814)
enum { GPU_CAN_TAKE_COMMAND = 1 << 26, GPU_CAN_TAKE_DMA = 1 << 28 };

/* Serial port of pads and memory cards. */
#define PAD_DATA REG8(0x1F801040)
#define PAD_STATUS REG16(0x1F801044)
#define PAD_MODE REG16(0x1F801048)
#define PAD_CONTROL REG16(0x1F80104A)
#define PAD_BAUD REG16(0x1F80104E)
enum {
    PAD_STATUS_SENT = 1 << 0,
    PAD_STATUS_RECEIVED = 1 << 1,
    PAD_STATUS_IRQ = 1 << 9,

    PAD_SEND_ON = 1 << 0,
    PAD_SELECT = 1 << 1,
    PAD_ACKNOWLEDGE = 1 << 4,
    PAD_RESET = 1 << 6,
    PAD_IRQ_ON_ACK = 1 << 12,
    PAD_SECOND_PORT = 1 << 13
};

/* Disc drive. It has four byte registers, and the first one selects what the others mean. */
#define DISC_BANK REG8(0x1F801800)
#define DISC_REG1 REG8(0x1F801801)
#define DISC_REG2 REG8(0x1F801802)
#define DISC_REG3 REG8(0x1F801803)
enum { DISC_PARAMETERS_EMPTY = 1 << 3, DISC_PARAMETERS_FREE = 1 << 4, DISC_ANSWER_READY = 1 << 5, DISC_BUSY = 1 << 7 };

/* Sound: main volume, for silencing the unit. */
#define SOUND_VOLUME_LEFT REG16(0x1F801D80)
#define SOUND_VOLUME_RIGHT REG16(0x1F801D82)

#endif
