/* Tests the sound chip's memory and registers, voices that change each other's pitch, noise, and what
 * continues after a sample has ended. */
#include "guest/lib/kernel.h"

#include "guest/lib/hardware.h"

#define SOUND(offset) REG16(0x1F801C00 + (offset))
#define VOICE(voice, reg) SOUND((voice)*16 + (reg))
enum { PITCH = 4, START = 6, ATTACK_DECAY = 8, SUSTAIN_RELEASE = 10, LEVEL = 12 };
enum {
    KEY_ON = 0x188,
    KEY_OFF = 0x18C,
    MODULATION = 0x190,
    NOISE = 0x194,
    ENDED = 0x19C,
    WATCHED_ADDRESS = 0x1A4,
    TRANSFER_ADDRESS = 0x1A6,
    CONTROL = 0x1AA,
    TRANSFER_CONTROL = 0x1AC,
    STATUS = 0x1AE
};
enum { UNIT_ON = 0xC000, TRANSFER = 0x30, TRANSFER_OFF = 0, TO_CHIP = 0x20, FROM_CHIP = 0x30 };

static void set_transfer(u32 mode) {
    SOUND(CONTROL) = (SOUND(CONTROL) & ~TRANSFER) | mode;
    while ((SOUND(STATUS) & TRANSFER) != mode) {
    }
}

/* Transfers data to or from the chip's memory. Like many programs, it starts the transfer first and
 * enables its DMA channel after that. */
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

/* Tests that a stored word reaches two registers. This is how all voices can begin with one store. */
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

/* ---- One voice's output changes the pitch of the next ---- */

enum { BLOCK = 16, BLOCKS = 8, HIGH = 0x1000, LOW = HIGH + BLOCK * BLOCKS, SILENCE = LOW + BLOCK * BLOCKS };

/* Uploads a sample that stays at one level. */
enum { END = 1, LOOP = 3, LOOP_START = 4 };
static void upload_level(u32 address, u8 two_samples, u8 last) {
    u8 blocks[BLOCKS][BLOCK];
    memset(blocks, two_samples, sizeof blocks);
    for (int i = 0; i < BLOCKS; i++) {
        blocks[i][0] = 0;
        blocks[i][1] = i == 0 ? LOOP_START : i == BLOCKS - 1 ? last : 0;
    }
    transfer(TO_CHIP, address, blocks, sizeof blocks);
}

static void start_voice(int voice, u32 address) {
    REG32(&VOICE(voice, PITCH)) = address / 8 << 16 | 0x1000;
    REG32(&VOICE(voice, ATTACK_DECAY)) = 0x0000000F;
    SOUND(KEY_ON) = 1 << voice;
}

/* Returns how long voice 1 takes to play its sample while voice 0 stays at a level, in units of 8 cycles. */
static int time_beside(u32 level) {
    enum { FULL = 0x7FFF };
    start_voice(0, level);
    while (VOICE(0, LEVEL) != FULL) {
    }
    TIMER_MODE(2) = TIMER_CLOCK_DIV8;
    start_voice(1, SILENCE);
    /* Until then, ENDED may still show the end of the voice's last sample. */
    while (VOICE(1, LEVEL) != FULL) {
    }
    while (!(SOUND(ENDED) & 2)) {
    }
    return TIMER_COUNT(2) & 0xFFFF;
}

static int is_about(int value, int wanted) { return value > wanted - wanted / 32 && value < wanted + wanted / 32; }

static void check_modulation(void) {
    upload_level(HIGH, 0x44, LOOP); /* HIGH and LOW: half of the highest and of the lowest level */
    upload_level(LOW, 0xCC, LOOP);
    upload_level(SILENCE, 0, LOOP);
    SOUND(MODULATION) = 0;
    int plain = time_beside(HIGH);
    SOUND(MODULATION) = 2;
    int same = time_beside(SILENCE), shorter = time_beside(HIGH), longer = time_beside(LOW);
    SOUND(MODULATION) = 0;
    SOUND(KEY_OFF) = 3;
    printf("modulated: same %d, shorter %d, longer %d\n", is_about(same, plain), is_about(shorter, plain * 2 / 3),
           is_about(longer, plain * 2));
}

/* ---- Noise ---- */

/* Lets the chip write the latest samples of voice 1 to its memory. With the fastest clock, the noise shifts in one bit per
 * sample, and has to do so as soon as the clock changes. */
static void check_noise(void) {
    enum { KEPT = 0x800, SAMPLES = 512, FASTEST = 0x3C00, TIME_FOR_ALL = SAMPLES * 768 / 8 + 2000 };
    static i16 kept[SAMPLES];
    SOUND(NOISE) = 2;
    start_voice(1, SILENCE);
    SOUND(CONTROL) |= FASTEST;
    TIMER_MODE(2) = TIMER_CLOCK_DIV8;
    while ((TIMER_COUNT(2) & 0xFFFF) < TIME_FOR_ALL) {
    }
    transfer(FROM_CHIP, KEPT, kept, sizeof kept);
    SOUND(CONTROL) &= ~FASTEST;
    SOUND(NOISE) = 0;
    int moved = 0;
    for (int i = 1; i < SAMPLES; i++) {
        i16 bit = kept[i] - 2 * kept[i - 1]; /* 0 or 1, but the envelope makes the samples slightly smaller */
        moved += kept[i] != kept[i - 1] && bit >= -1 && bit <= 3;
    }
    printf("noise %d\n", moved > SAMPLES - 8);
}

/* ---- After a sample ---- */

static void wait_for_samples(int count) {
    TIMER_MODE(2) = TIMER_CLOCK_DIV8;
    while ((TIMER_COUNT(2) & 0xFFFF) < (u32)count * 768 / 8) {
    }
}

enum { SAMPLES_OF_LEVEL = BLOCKS * 28 };

/* Returns whether voice 1 can still be heard after its sample has ended. Noise has to continue. */
static int sounds_after_end(int noise) {
    SOUND(NOISE) = noise ? 2 : 0;
    start_voice(1, HIGH);
    wait_for_samples(2 * SAMPLES_OF_LEVEL);
    int level = VOICE(1, LEVEL);
    SOUND(NOISE) = 0; /* the next sample may then end the voice */
    return level != 0;
}

static int sounds_after_off(void) {
    start_voice(1, LOW);
    wait_for_samples(10);
    SOUND(CONTROL) = 0;
    SOUND(CONTROL) = UNIT_ON;
    return VOICE(1, LEVEL) != 0;
}

/* Returns whether a silent voice still causes interrupts: after key off, it keeps reading its looped sample. */
static int interrupts_unheard(void) {
    enum { INTERRUPT = 0x40 };
    start_voice(1, LOW);
    wait_for_samples(10);
    SOUND(KEY_OFF) = 2;
    while (VOICE(1, LEVEL)) {
    }
    SOUND(WATCHED_ADDRESS) = (LOW + BLOCK * BLOCKS / 2) / 8;
    I_STAT = ~(u32)IRQ_SOUND;
    SOUND(CONTROL) = UNIT_ON | INTERRUPT;
    wait_for_samples(2 * SAMPLES_OF_LEVEL);
    SOUND(CONTROL) = UNIT_ON;
    return (I_STAT & IRQ_SOUND) != 0;
}

static void check_after_sample(void) {
    upload_level(HIGH, 0x44, END);
    int sample = sounds_after_end(0), noise = sounds_after_end(1), off = sounds_after_off(), interrupt = interrupts_unheard();
    printf("after its end: sample %d, noise %d; after off: %d, interrupt %d\n", sample, noise, off, interrupt);
}

int main(void) {
    SOUND(CONTROL) = UNIT_ON;
    check_memory();
    check_words();
    check_modulation();
    check_noise();
    check_after_sample();
    return 0;
}
