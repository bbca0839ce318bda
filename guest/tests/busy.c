/* Keeps all devices busy forever: reads a disc, decodes a movie, writes a card, plays voices, and always has half a drawing
 * command sent. Samples of what the program reads are mixed into one number, so that tests of savestates notice if something
 * gets lost. Needs a disc, and a card in slot 1. */
#include "guest/lib/hardware.h"
#include "guest/lib/kernel.h"

#define MOVIE_DATA REG32(0x1F801820)
#define MOVIE_CONTROL REG32(0x1F801824)
#define VOICE(voice, reg) REG16(0x1F801C00 + (voice)*16 + (reg)*2)
#define SOUND(offset) REG16(0x1F801C00 + (offset))

static u32 s_seen;
static void see(u32 value) { s_seen = (s_seen << 5 | s_seen >> 27) ^ value; }

static int is_idle(int channel) { return !(DMA_CONTROL(channel) & DMA_BUSY); }
static void start_dma(int channel, void* at, u32 words, u32 control) {
    DMA_ADDRESS(channel) = (u32)at;
    DMA_BLOCKS(channel) = words % 32 ? 1 << 16 | words : words / 32 << 16 | 32;
    DMA_CONTROL(channel) = control | DMA_SYNC_BLOCKS | DMA_BUSY;
}

/* ---- Disc: reads on and on, and goes back to the start after a while ---- */

enum { SET_LOCATION = 2, READ = 6, SET_MODE = 0xE, DOUBLE_SPEED = 0x80, DATA_READY = 1, SECTORS = 24 };
static u32 s_sector[0x800 / 4];
static int s_sectors;

static void disc_command(int code, int count, int parameter) {
    DISC_BANK = 0;
    for (int i = 0; i < count; i++) DISC_REG2 = i ? 0 : parameter;
    DISC_REG1 = code;
}

/* Sends the command that follows the last acknowledged one. */
static void read_on(void) {
    static int s_step;
    if (s_step == 0) disc_command(SET_MODE, 1, DOUBLE_SPEED);
    if (s_step == 1) disc_command(SET_LOCATION, 3, 0x00);
    if (s_step == 2) disc_command(READ, 0, 0);
    s_step = (s_step + 1) % 4;
}

static void turn_disc(void) {
    DISC_BANK = 1;
    int kind = DISC_REG3 & 7;
    if (!kind || !is_idle(3)) return;
    if (kind == DATA_READY) {
        DISC_BANK = 0;
        DISC_REG3 = 0;
        DISC_REG3 = 0x80;
        see(s_sector[s_sectors % 512]);
        DMA_ADDRESS(3) = (u32)s_sector;
        DMA_BLOCKS(3) = 1 << 16 | 0x200;
        DMA_CONTROL(3) = DMA_BUSY | DMA_TRIGGER;
        DISC_BANK = 1;
    }
    DISC_REG3 = 0x1F;
    if (kind == DATA_READY && ++s_sectors % SECTORS) return;
    while (!is_idle(3)) {
    }
    read_on();
}

/* ---- Movie: the same macroblocks with other brightness each time ---- */

enum { MACROBLOCKS = 12, CODE_WORDS = MACROBLOCKS * 6, PIXEL_WORDS = MACROBLOCKS * 128, END_OF_BLOCK = 0xFE00 };
static u32 s_codes[CODE_WORDS], s_pixels[PIXEL_WORDS];

static void start_movie(void) {
    MOVIE_CONTROL = 0x80000000;
    MOVIE_CONTROL = 0x60000000;
    MOVIE_DATA = 0x40000001;
    for (int i = 0; i < 32; i++) MOVIE_DATA = 0x10101010;
    MOVIE_DATA = 0x60000000;
    for (int i = 0; i < 32; i++) MOVIE_DATA = i < 4 ? 0x5A825A82 : 0x30F8 * (i % 5) << 16 | 0x187E * (i % 3);
}

static void decode_movie(void) {
    static int s_picture;
    if (!is_idle(0) || !is_idle(1)) return;
    see(s_pixels[s_picture % PIXEL_WORDS]);
    s_picture++;
    for (int i = 0; i < CODE_WORDS; i++) s_codes[i] = END_OF_BLOCK << 16 | 4 << 10 | ((s_picture * 7 + i * 13) & 0x3FF);
    MOVIE_DATA = 0x38000000 | CODE_WORDS;
    start_dma(0, s_codes, CODE_WORDS, DMA_FROM_RAM);
    start_dma(1, s_pixels, PIXEL_WORDS, 0);
}

/* ---- Drawing: one word at a time ---- */

static const u32 s_words[] = {
    0xE1000600, 0xE3000000, 0xE407FFFF, 0xE5000000, 0xE6000000, 0x38FF0000, 0x00100010, 0x0000FF00,
    0x00200100, 0x000000FF, 0x00C00020, 0x00FFFFFF, 0x00D00110,                         /* shaded quad */
    0x5AFF8000, 0x00000000, 0x0000FFFF, 0x00400050, 0x00808080, 0x00600020, 0x55555555, /* shaded polyline */
    0xE6000001, 0x60404040, 0x00140014, 0x00100010,                                     /* a rectangle that sets the mask bit */
    0xE6000002, 0xA0000000, 0x00100010, 0x00080008, /* an upload that doesn't overwrite masked pixels */
    0x11112222, 0x33334444, 0x55556666, 0x77778888, 0x11112222, 0x33334444, 0x55556666, 0x77778888,
    0x11112222, 0x33334444, 0x55556666, 0x77778888, 0x11112222, 0x33334444, 0x55556666, 0x77778888,
    0x11112222, 0x33334444, 0x55556666, 0x77778888, 0x11112222, 0x33334444, 0x55556666, 0x77778888,
    0x11112222, 0x33334444, 0x55556666, 0x77778888, 0x11112222, 0x33334444, 0x55556666, 0x77778888};
enum { WORDS = sizeof s_words / 4 };

static void draw(void) {
    static int s_at, s_round;
    if (!is_idle(2)) return;
    if (s_at < WORDS) {
        GPU_DATA = s_words[s_at++];
        return;
    }
    see(GPU_CONTROL);
    GPU_DATA = 0xE6000000;
    GPU_DATA = 0xA0000000;
    GPU_DATA = (u32)(s_round++ * 16 & 0xFF) << 16 | 0x200;
    GPU_DATA = 16 << 16 | 16 * MACROBLOCKS;
    start_dma(2, s_pixels, PIXEL_WORDS, DMA_FROM_RAM);
    s_at = 0;
}

/* ---- Sound ---- */

static u32 s_sample[64];

static void start_sound(void) {
    for (int i = 0; i < 64; i++) s_sample[i] = i % 4 ? 0x13572468 * (u32)i : i == 60 ? 0x0304 : i == 0 ? 0x0404 : 0x0004;
    SOUND(0x1A6) = 0x200;
    SOUND(0x1AA) = 0xC0A0;
    start_dma(4, s_sample, 64, DMA_FROM_RAM);
    while (!is_idle(4)) {
    }
    SOUND(0x1AA) = 0xC080;
    SOUND(0x180) = SOUND(0x182) = 0x3FFF;
    SOUND(0x184) = SOUND(0x186) = 0x2000;
    SOUND(0x1A2) = 0xF000;
    for (u32 reg = 0x1C0; reg < 0x200; reg += 2) SOUND(reg) = 0x100 + reg * 3;
    SOUND(0x198) = 0xF;
    SOUND(0x194) = 0x8;
    SOUND(0x190) = 0x4;
}

static void sound(void) {
    static u32 s_note;
    int voice = s_note++ & 7;
    see(VOICE(voice, 6));
    VOICE(voice, 0) = 0x2000 + 0x80 * voice;
    VOICE(voice, 1) = 0x9040; /* a sweep: the volume changes by itself */
    VOICE(voice, 2) = 0x800 + (s_note * 37 & 0xFFF);
    VOICE(voice, 3) = 0x200;
    VOICE(voice, 4) = 0x2C5A;
    VOICE(voice, 5) = 0x5FC8;
    SOUND(0x188) = 1 << voice;
}

/* ---- All of it ---- */

static void write_card(void) {
    static u8 s_frame[128];
    static u32 s_frames;
    memset(s_frame, s_frames, sizeof s_frame);
    _new_card();
    if (_card_write(0, 0x40 + (s_frames & 0x3F), s_frame)) s_frames++;
}

int main(void) {
    InitCARD(0);
    StartCARD();
    _bu_init();
    I_MASK &= ~IRQ_DISC; /* this program polls the drive */
    DMA_ENABLE = 0x8888888;
    start_movie();
    start_sound();
    TIMER_MODE(0) = TIMER_CLOCK;
    TIMER_MODE(2) = TIMER_CLOCK_DIV8;
    read_on();
    for (u32 turn = 0;; turn++) {
        turn_disc();
        decode_movie();
        draw();
        if (turn % 512 == 0) sound();
        if (turn % 64 == 0) write_card();
        see(TIMER_COUNT(turn % 3));
    }
}
