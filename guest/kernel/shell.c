/* Shows a message while no program runs. This code is copied to 0x80030000 and called there. A host may skip it. */
#include "guest/lib/hardware.h"

enum { SHELL_INTRO = 0, SHELL_NO_DISC = 1 };
enum { LETTERS = 0xBFC7F8DE, LETTER_ROWS = 15, LETTER_WIDTH = 8 };

static void set_up_picture(void) {
    GPU_CONTROL = 0x00000000; /* reset */
    GPU_CONTROL = 0x08000001; /* 320 x 240, NTSC */
    GPU_CONTROL = 0x05000000;
    GPU_CONTROL = 0x06C60260;
    GPU_CONTROL = 0x0703FC10;
}

static void draw_letter(int x, int y, char c) {
    const u8* rows = (const u8*)LETTERS + (c - 0x21) * LETTER_ROWS;
    GPU_DATA = 0xA0000000; /* picture from the processor, two pixels a word */
    GPU_DATA = y << 16 | x;
    GPU_DATA = LETTER_ROWS << 16 | LETTER_WIDTH;
    for (u32 row = 0; row < LETTER_ROWS; row++) {
        for (int bit = 7; bit > 0; bit -= 2) {
            u32 left = rows[row] >> bit & 1, right = rows[row] >> (bit - 1) & 1;
            GPU_DATA = left * 0x7FFF | (right * 0x7FFF) << 16;
        }
    }
}

static void show_text(const char* text) {
    int length = 0;
    while (text[length]) length++;
    int x = (320 - length * LETTER_WIDTH) / 2;
    GPU_DATA = 0x02000000; /* fill with black */
    GPU_DATA = 0;
    GPU_DATA = 240 << 16 | 320;
    for (; *text; text++, x += LETTER_WIDTH)
        if (*text != ' ') draw_letter(x, 112, *text);
    GPU_CONTROL = 0x03000000; /* display on */
}

/* Waits about half a second, measured with the line counter. */
static void pause(void) {
    enum { LINES = 8000 };
    TIMER_MODE(1) = TIMER_CLOCK;
    while ((TIMER_COUNT(1) & 0xFFFF) < LINES) {
    }
}

__attribute__((section(".text.first"))) int shell(int what) {
    static const char text[] = "Please insert a disc";
    if (what == SHELL_INTRO) {
        SOUND_VOLUME_LEFT = 0;
        SOUND_VOLUME_RIGHT = 0;
        set_up_picture();
    } else {
        show_text(text);
        pause();
    }
    return 0;
}
