#include "guest/lib/hardware.h"
#include "guest/lib/kernel.h"
#include "guest/title/draw.h"
#include "guest/title/files.h"
#include "guest/title/geometry.h"
#include "guest/title/music.h"
#include "guest/title/pads.h"
#include "guest/title/shore/bits.h"
#include "guest/title/shore/shore.h"
#include "guest/title/shore/stream.h"
#include "guest/title/sound.h"
#include "guest/title/text.h"

#define MOVIE_DATA REG32(0x1F801820)
#define MOVIE_CONTROL REG32(0x1F801824)
enum { MOVIE_IN = 0, MOVIE_OUT = 1, BLOCK = 32 };

enum { WIDTH = 320, HEIGHT = 176, TOP = 24, STRIP = 16 };
enum { PICTURE_BYTES = WIDTH * HEIGHT * 2, CODE_WORDS = 0x5000 };
/* The place of the film's picture in video memory while it is shown. assets/vram.py keeps this area free. */
enum { SCREEN_X = 512, SCREEN_Y = 0 };
enum { FRAMES_EACH = 4 }; /* screen frames per picture, which makes 15 pictures a second */

/* All of the film's memory, which is in g_workshop. */
typedef struct FilmMemory {
    StreamFrame frames[STREAM_FRAMES];
    u32 codes[2][CODE_WORDS];
    u32 picture[PICTURE_BYTES / 4];
} FilmMemory;
_Static_assert(sizeof(FilmMemory) <= WORKSHOP_SIZE, "the film needs more memory");

/* ---- The movie decoder ---- */

static void movie_send(const u32* words, u32 count) {
    DMA_ADDRESS(MOVIE_IN) = (u32)words;
    DMA_BLOCKS(MOVIE_IN) = count / BLOCK << 16 | BLOCK;
    DMA_CONTROL(MOVIE_IN) = DMA_BUSY | DMA_SYNC_BLOCKS | DMA_FROM_RAM;
}

static void movie_receive(u32* words, u32 count) {
    DMA_ADDRESS(MOVIE_OUT) = (u32)words;
    DMA_BLOCKS(MOVIE_OUT) = count / BLOCK << 16 | BLOCK;
    DMA_CONTROL(MOVIE_OUT) = DMA_BUSY | DMA_SYNC_BLOCKS;
}

static void movie_wait(int channel) {
    while (DMA_CONTROL(channel) & DMA_BUSY) {
    }
}

static void movie_start(void) {
    enum { RESET = 0x80000000, DMA_ON = 0x60000000, SET_QUANTITIES = 0x40000001, SET_WAVES = 0x60000000 };
    static const u32 quantities[16] = {
        0x13101002, 0x16161310, 0x16161616, 0x1B1A181A, 0x1A1A1B1B, 0x1B1B1A1A, 0x1D1D1D1B, 0x1D222222,
        0x1B1B1D1D, 0x20201D1D, 0x26252222, 0x22232325, 0x28262623, 0x30302828, 0x38382E2E, 0x5345453A,
    };
    /* The decoder needs eight cosine waves over eight pixels. */
    static const i16 wave[8] = {32767, 32138, 30273, 27245, 23170, 18204, 12539, 6392};
    static i16 waves[64];
    for (int row = 0; row < 8; row++)
        for (int x = 0; x < 8; x++) {
            int step = (2 * x + 1) * row & 31; /* in 32nds of a turn */
            if (step > 16) step = 32 - step;
            waves[row * 8 + x] = (i16)(row == 0 ? 23170 : step < 8 ? wave[step] : step == 8 ? 0 : -wave[16 - step] - 1);
        }
    DMA_ENABLE |= 8u << MOVIE_IN * 4 | 8u << MOVIE_OUT * 4;
    MOVIE_CONTROL = RESET;
    MOVIE_CONTROL = DMA_ON;
    MOVIE_DATA = SET_QUANTITIES;
    for (int i = 0; i < 32; i++) MOVIE_DATA = quantities[i & 15];
    MOVIE_DATA = SET_WAVES;
    for (int i = 0; i < 32; i++) MOVIE_DATA = (u16)waves[i * 2] | (u32)(u16)waves[i * 2 + 1] << 16;
}

/* ---- The picture ---- */

static void show(const u32* picture) {
    for (int strip = 0; strip < WIDTH / STRIP; strip++)
        draw_upload(SCREEN_X + strip * STRIP, SCREEN_Y, STRIP, HEIGHT, picture + strip * STRIP * HEIGHT / 2);
}

static void draw_film(u32 light) {
    enum { DIRECT = 2 << 7 };
    for (int part = 0; part < 2; part++) {
        u32* p = put(LAYER_WATER, 5);
        int x = part * 256;
        p[0] = CODE_MODE | 1 << 9 | DIRECT | (u32)(SCREEN_X + x) / 64 | (SCREEN_Y / 256) << 4;
        p[1] = CODE_SPRITE | light * 0x010101;
        p[2] = at(x, TOP);
        p[3] = 0;
        p[4] = at(part ? WIDTH - 256 : 256, HEIGHT);
    }
}

static void draw_caption(u32 frame) {
    if (frame < 50) text_draw_right("Any button: skip", WIDTH - 10, 7, SMALL, 0x484848);
    static const struct {
        u16 from, to;
        const char* text;
    } captions[] = {
        {8, 58, "The old lighthouse had gone dark."},
        {66, 124, "So somebody folded a song..."},
        {132, 190, "...and gave it a light to carry."},
    };
    for (u32 i = 0; i < sizeof captions / sizeof *captions; i++) {
        i32 age = (i32)frame - captions[i].from, rest = captions[i].to - (i32)frame;
        if (age < 0 || rest < 0) continue;
        i32 light = clamp((age < rest ? age : rest) * 32, 0, 128);
        text_draw_centered(captions[i].text, 160, 213, SMALL, (u32)light * 0x010101);
    }
}

void film_play(void) {
    enum { TO_BEGIN = 60, BETWEEN = 4 }; /* rounds of the loop to wait for the first picture, and for each further one */
    static const char FILM[] = "INTRO.STR";
    FilmMemory* memory = (FilmMemory*)g_workshop;
    music_stop();
    sound_stop_all();
    printf("film\n");
    for (u32 i = 0; i < PICTURE_BYTES / 4; i++) memory->picture[i] = 0;
    show(memory->picture);
    movie_start();
    bits_prepare();
    sound_set_disc_volume(LOUD);
    u32 words = 0, shown = 0, number = 0, due = 0;
    int turn = 0, patience = TO_BEGIN, skipped = 0;
    draw_background(0);
    stream_start(FILM, 0, memory->frames);
    curtain_open();
    /* While the decoder works on one frame, the processor unpacks the next. */
    while (!skipped && patience--) {
        const StreamFrame* frame = stream_next();
        u32 next_words = frame ? bits_unpack(frame->data, memory->codes[turn], CODE_WORDS) : 0;
        if (frame) {
            number = frame->number;
            patience = BETWEEN;
            stream_release(frame);
        } else if (stream_broken()) {
            patience = TO_BEGIN;
            stream_stop();
            stream_start(FILM, number, memory->frames);
            curtain_open();
        }
        if (words) {
            movie_wait(MOVIE_OUT);
            show(memory->picture);
            shown++;
        }
        if (next_words) {
            MOVIE_DATA = memory->codes[turn][0];
            movie_send(memory->codes[turn] + 1, next_words);
            movie_receive(memory->picture, PICTURE_BYTES / 4);
        }
        words = next_words;
        turn ^= 1;
        do {
            pads_look();
            skipped |= g_pad.pressed != 0;
            draw_film(128);
            draw_caption(number);
            draw_frame();
        } while (frame_count() < due);
        due = frame_count() + FRAMES_EACH - 1;
    }
    curtain_close();
    for (int volume = LOUD; !curtain_closed(); volume -= volume / 6) {
        sound_set_disc_volume(volume);
        draw_film(128);
        draw_frame();
    }
    movie_wait(MOVIE_OUT);
    stream_stop();
    sound_set_disc_volume(0);
    printf("film: %u pictures\n", shown);
}
