/* Draws textured rectangles, both as they are and flipped by the draw mode. */
#include "guest/lib/kernel.h"

#include "guest/lib/hardware.h"

enum { WIDTH = 8, HEIGHT = 2, TEXTURE_X = 640, GPU_CAN_SEND = 1 << 27 };

static void draw(const u32* words, int count) {
    while (!(GPU_CONTROL & GPU_CAN_TAKE_COMMAND)) {
    }
    for (int i = 0; i < count; i++) GPU_DATA = words[i];
}
#define DRAW(...) draw((u32[]){__VA_ARGS__}, sizeof(u32[]){__VA_ARGS__} / sizeof(u32))

/* Uploads a texture whose texels are numbered from 1. */
static void upload_texture(void) {
    DRAW(0xA0000000, TEXTURE_X, HEIGHT << 16 | WIDTH);
    for (u32 i = 1; i < WIDTH * HEIGHT; i += 2) GPU_DATA = (i + 1) << 16 | i;
}

static void show(const char* what, u32 flips, u32 first_texel) {
    enum { TEXTURE_PAGE = TEXTURE_X / 64 | 2 << 7, RAW_SPRITE = 0x65000000 };
    DRAW(0xE1000000 | flips << 12 | TEXTURE_PAGE);
    DRAW(RAW_SPRITE, 0, first_texel, HEIGHT << 16 | WIDTH);
    DRAW(0xC0000000, 0, HEIGHT << 16 | WIDTH);
    while (!(GPU_CONTROL & GPU_CAN_SEND)) {
    }
    printf("%s:", what);
    for (int i = 0; i < WIDTH * HEIGHT / 2; i++) {
        u32 pixels = GPU_DATA;
        printf(" %d %d", pixels & 0xFFFF, pixels >> 16);
    }
    printf("\n");
}

int main(void) {
    enum { LAST_COLUMN = WIDTH - 1, LAST_ROW = (HEIGHT - 1) << 8 };
    DRAW(0xE2000000); /* no texture window, all of VRAM, no offset, no mask bits */
    DRAW(0xE3000000);
    DRAW(0xE4000000 | 511 << 10 | 1023);
    DRAW(0xE5000000);
    DRAW(0xE6000000);
    upload_texture();
    show("as it is", 0, 0);
    show("from the right", 1, LAST_COLUMN);
    show("from below", 2, LAST_ROW);
    show("both", 3, LAST_ROW | LAST_COLUMN);
    return 0;
}
