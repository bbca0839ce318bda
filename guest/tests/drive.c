/* Uses the disc drive through its registers. Reads a file by DMA, and plays an audio track and a
 * sound stream, each to its end. */
#include "guest/lib/hardware.h"
#include "guest/lib/kernel.h"

int CdGetLbn(const char* name);

enum { SET_LOCATION = 2, PLAY = 3, READ = 6, PAUSE = 9, SET_FILTER = 0xD, SET_MODE = 0xE };
enum { DATA_READY = 1, COMPLETE = 2, ACKNOWLEDGED = 3, DATA_END = 4 };
enum { AUTO_PAUSE = 0x02, FILTER = 0x08, SOUND = 0x40, DOUBLE_SPEED = 0x80 };
enum { SECTOR = 0x800, FILE_SECTORS = 512, DISC_CHANNEL = 3 };

#define SOUND_CONTROL REG16(0x1F801DAA)
#define DISC_SOUND_LEFT REG16(0x1F801DB0)
#define DISC_SOUND_RIGHT REG16(0x1F801DB2)

static u8 s_file[FILE_SECTORS * SECTOR];

/* Waits for the drive's interrupt and returns its kind. The drive's own flag stays set until acknowledge(). */
static int wait(void) {
    while (!(I_STAT & IRQ_DISC)) {
    }
    I_STAT = ~(u32)IRQ_DISC;
    DISC_BANK = 1;
    return DISC_REG3 & 7;
}

static void acknowledge(void) {
    DISC_BANK = 1;
    DISC_REG3 = 0x1F;
}

static void wait_for(int kind) {
    while (wait() != kind) acknowledge();
    acknowledge();
}

static void command(int code, int count, int a, int b, int c) {
    int parameters[3] = {a, b, c};
    DISC_BANK = 0;
    for (int i = 0; i < count; i++) DISC_REG2 = parameters[i];
    DISC_REG1 = code;
    wait_for(ACKNOWLEDGED);
}

static int to_bcd(int value) { return value / 10 << 4 | value % 10; }

static void locate(int sector) {
    sector += 150;
    command(SET_LOCATION, 3, to_bcd(sector / 4500), to_bcd(sector / 75 % 60), to_bcd(sector % 75));
}

static void take_sector(u8* to) {
    DISC_BANK = 0;
    DISC_REG3 = 0;
    DISC_REG3 = 0x80;
    DMA_ENABLE |= 8u << DISC_CHANNEL * 4;
    DMA_ADDRESS(DISC_CHANNEL) = (u32)to;
    DMA_BLOCKS(DISC_CHANNEL) = 1 << 16 | SECTOR / 4;
    DMA_CONTROL(DISC_CHANNEL) = DMA_BUSY | DMA_TRIGGER;
    while (DMA_CONTROL(DISC_CHANNEL) & DMA_BUSY) {
    }
}

static u32 crc32(const u8* bytes, u32 count) {
    u32 table[256], crc = ~0u;
    for (u32 i = 0; i < 256; i++) {
        table[i] = i;
        for (int bit = 0; bit < 8; bit++) table[i] = table[i] >> 1 ^ (table[i] & 1 ? 0xEDB88320 : 0);
    }
    while (count--) crc = table[(crc ^ *bytes++) & 0xFF] ^ crc >> 8;
    return ~crc;
}

static void load(int sector) {
    command(SET_MODE, 1, DOUBLE_SPEED, 0, 0);
    locate(sector);
    command(READ, 0, 0, 0, 0);
    for (u32 i = 0; i < FILE_SECTORS; i++) {
        while (wait() != DATA_READY) acknowledge();
        take_sector(s_file + i * SECTOR);
        acknowledge();
    }
    command(PAUSE, 0, 0, 0, 0);
    wait_for(COMPLETE);
    printf("file %08x\n", crc32(s_file, sizeof s_file));
}

static void play_track(int track) {
    command(SET_MODE, 1, AUTO_PAUSE, 0, 0);
    command(PLAY, 1, track, 0, 0);
    wait_for(DATA_END);
    printf("track %d\n", track);
}

static void play_stream(int sector) {
    command(SET_FILTER, 2, 1, 0, 0);
    command(SET_MODE, 1, DOUBLE_SPEED | SOUND | FILTER | AUTO_PAUSE, 0, 0);
    locate(sector);
    command(READ, 0, 0, 0, 0);
    wait_for(DATA_END);
    printf("stream\n");
}

int main(void) {
    int file = CdGetLbn("cdrom:\\FILE.BIN;1"), stream = CdGetLbn("cdrom:\\STREAM.XA;1");
    EnterCriticalSection(); /* keeps the kernel's driver from interfering */
    SOUND_CONTROL = 0xC001;
    SOUND_VOLUME_LEFT = SOUND_VOLUME_RIGHT = 0x3FFF;
    DISC_SOUND_LEFT = DISC_SOUND_RIGHT = 0x7FFF;
    if (file >= 0) load(file);
    play_track(2);
    if (stream >= 0) play_stream(stream);
    return 0;
}
