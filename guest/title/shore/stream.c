#include "guest/title/shore/stream.h"

#include "guest/lib/hardware.h"
#include "guest/lib/kernel.h"
#include "guest/title/files.h"

enum { SET_LOCATION = 2, READ = 0x1B, PAUSE = 9, SET_FILTER = 0xD, SET_MODE = 0xE };
enum { DATA_READY = 1, COMPLETE = 2, ACKNOWLEDGED = 3, FAILED = 5 };
enum { DOUBLE_SPEED = 0x80, SOUND = 0x40, FILTER = 0x08 };
enum { FILM_FILE = 1, FILM_CHANNEL = 0 };
enum { DISC_CHANNEL = 3, HEADER_WORDS = 8, PATIENCE = 3000000 };
enum { FILM_SECTOR = 0x80010160, FRAME_SECTORS = 10 /* sectors per frame, including the sound's, at 15 frames a second */ };

/* The header of each picture sector. */
typedef struct PartHeader {
    u32 sign;
    u16 part, parts;
    u32 frame, size;
    u32 more[4];
} PartHeader;

static StreamFrame* s_frames;
static volatile u8 s_full[STREAM_FRAMES];
/* The frame that is being read; null while the rest of a frame is dropped. */
static StreamFrame* s_filling;
static volatile u8 s_broken;
static ChainElement s_element;

/* ---- Commands: the drive is polled, without its interrupt ---- */

static void acknowledge(void) {
    DISC_BANK = 1;
    DISC_REG3 = 0x1F;
    I_STAT = ~(u32)IRQ_DISC;
}

static int wait_for(int kind) {
    for (int i = 0; i < PATIENCE; i++) {
        DISC_BANK = 1;
        int flag = DISC_REG3 & 7;
        if (!flag) continue;
        acknowledge();
        if (flag == kind) return 1;
        if (flag == FAILED) return 0;
    }
    return 0;
}

static int command(int code, int count, int a, int b, int c) {
    const int parameters[3] = {a, b, c};
    acknowledge(); /* clears what the drive has reported on its own */
    while (DISC_BANK & DISC_BUSY) {
    }
    DISC_BANK = 0;
    for (int i = 0; i < count; i++) DISC_REG2 = (u8)parameters[i];
    DISC_REG1 = (u8)code;
    return wait_for(ACKNOWLEDGED);
}

static int bcd(u32 value) { return (int)(value / 10 << 4 | value % 10); }

/* ---- Sectors ---- */

static void fetch(void* to, u32 words) {
    DMA_ADDRESS(DISC_CHANNEL) = (u32)to;
    DMA_BLOCKS(DISC_CHANNEL) = 1 << 16 | words;
    DMA_CONTROL(DISC_CHANNEL) = DMA_BUSY | DMA_TRIGGER;
    while (DMA_CONTROL(DISC_CHANNEL) & DMA_BUSY) {
    }
}

static StreamFrame* free_frame(void) {
    for (int i = 0; i < STREAM_FRAMES; i++)
        if (!s_full[i]) return &s_frames[i];
    return 0;
}

static void take_sector(void) {
    PartHeader header;
    DISC_BANK = 0;
    DISC_REG3 = 0;
    DISC_REG3 = 0x80; /* requests the sector's data */
    fetch(&header, HEADER_WORDS);
    if (header.sign != FILM_SECTOR || header.part >= FRAME_PARTS || header.parts > FRAME_PARTS) return;
    if (header.part == 0) {
        s_filling = free_frame();
        if (s_filling) {
            s_filling->number = header.frame;
            s_filling->wanted = header.parts;
            s_filling->parts = 0;
        }
    }
    /* A frame with a missing sector isn't shown. */
    if (!s_filling || s_filling->number != header.frame || s_filling->parts != header.part) return;
    fetch((u8*)s_filling->data + header.part * PART_SIZE, PART_SIZE / 4);
    if (++s_filling->parts == s_filling->wanted) {
        s_full[s_filling - s_frames] = 1;
        s_filling = 0;
    }
}

/* Called before the kernel's own handler, which then finds nothing left to do. */
static int check_drive(void) {
    if (!(I_STAT & I_MASK & IRQ_DISC)) return 0;
    DISC_BANK = 1;
    int flag = DISC_REG3 & 7;
    if (flag == DATA_READY) take_sector();
    if (flag == FAILED) s_broken = 1;
    acknowledge();
    return 0;
}

/* ---- The stream ---- */

void stream_start(const char* name, u32 frame, void* memory) {
    u32 place = file_find(name) + frame * FRAME_SECTORS + 150;
    s_frames = memory;
    s_filling = 0;
    for (int i = 0; i < STREAM_FRAMES; i++) s_full[i] = 0;
    I_MASK &= ~(u32)IRQ_DISC;
    DMA_ENABLE |= 8u << DISC_CHANNEL * 4;
    int runs =
        command(SET_FILTER, 2, FILM_FILE, FILM_CHANNEL, 0) && command(SET_MODE, 1, DOUBLE_SPEED | SOUND | FILTER, 0, 0) &&
        command(SET_LOCATION, 3, bcd(place / 75 / 60), bcd(place / 75 % 60), bcd(place % 75)) && command(READ, 0, 0, 0, 0);
    s_broken = !runs;
    s_element = (ChainElement){.check = check_drive};
    EnterCriticalSection();
    SysEnqIntRP(0, &s_element);
    I_MASK |= IRQ_DISC;
    ExitCriticalSection();
}

int stream_broken(void) { return s_broken; }

const StreamFrame* stream_next(void) {
    const StreamFrame* oldest = 0;
    for (int i = 0; i < STREAM_FRAMES; i++)
        if (s_full[i] && (!oldest || s_frames[i].number < oldest->number)) oldest = &s_frames[i];
    return oldest;
}

void stream_release(const StreamFrame* frame) { s_full[frame - s_frames] = 0; }

void stream_stop(void) {
    EnterCriticalSection();
    I_MASK &= ~(u32)IRQ_DISC;
    SysDeqIntRP(0, &s_element);
    ExitCriticalSection();
    if (command(PAUSE, 0, 0, 0, 0)) wait_for(COMPLETE);
    command(SET_MODE, 1, DOUBLE_SPEED, 0, 0);
}
