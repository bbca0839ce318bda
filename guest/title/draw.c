#include "guest/title/draw.h"

#include "guest/lib/hardware.h"
#include "guest/lib/kernel.h"
#include "guest/title/geometry.h"
#include "guest/title/music.h"
#include "guest/title/sound.h"

enum { PACKET_WORDS = 0x6000, LONGEST_PACKET = 40 };
enum { GPU_CHANNEL = 2, CLEAR_CHANNEL = 6 };
/* The second picture is below the first one in video memory, and the strip between them holds palettes. */
enum { PICTURE_TOP = 256 };

typedef struct List {
    u32 layers[LAYERS];
    u32 packets[PACKET_WORDS + LONGEST_PACKET];
} List;

static List s_lists[2];
static int s_current;
static volatile u32 s_frames;
static u32 s_last_frame, s_late;
static u32 s_background;

u32 *g_packet, *g_packet_end;
u32* g_layers;

u32 frame_count(void) { return s_frames; }
static void pass_frame(void) {
    s_frames++;
    music_tick();
    sound_tick();
}

/* Empties the layers, and chains them from the last one to the first. */
static void open_list(void) {
    List* list = &s_lists[s_current];
    g_layers = list->layers;
    g_packet = list->packets;
    g_packet_end = list->packets + PACKET_WORDS;
    DMA_ADDRESS(CLEAR_CHANNEL) = (u32)&list->layers[LAYERS - 1];
    DMA_BLOCKS(CLEAR_CHANNEL) = LAYERS;
    DMA_CONTROL(CLEAR_CHANNEL) = DMA_BUSY | DMA_TRIGGER | 2;
    while (DMA_CONTROL(CLEAR_CHANNEL) & DMA_BUSY) {
    }
}

static void gpu_word(u32 word) {
    while (!(GPU_CONTROL & GPU_CAN_TAKE_COMMAND)) {
    }
    GPU_DATA = word;
}

void draw_start(void) {
    DMA_ENABLE |= 8u << GPU_CHANNEL * 4 | 8u << CLEAR_CHANNEL * 4;
    GPU_CONTROL = 0x00000000;
    GPU_CONTROL = 0x04000002; /* data comes by DMA */
    GPU_CONTROL = 0x06000000 | 608 | 3168 << 12;
    GPU_CONTROL = 0x07000000 | 16 | (16 + SCREEN_HEIGHT) << 10;
    GPU_CONTROL = 0x08000001; /* 320 x 240, 60 frames a second */
    gpu_word(0x02000000);     /* both pictures start out black */
    gpu_word(0);
    gpu_word(SCREEN_WIDTH | 511 << 16);
    GPU_CONTROL = 0x03000000;
    EnableEvent(OpenEvent(CLASS_VBLANK, 2, EVENT_CALLS, pass_frame));
    enable_timer_irq(3);
    open_list();
}

void draw_wait(void) {
    while (DMA_CONTROL(GPU_CHANNEL) & DMA_BUSY) {
    }
    while (!(GPU_CONTROL & GPU_CAN_TAKE_COMMAND)) {
    }
}

void draw_background(u32 color) { s_background = color; }

static void begin_picture(int top) {
    gpu_word(0xE3000000 | (u32)top << 10);
    gpu_word(0xE4000000 | (u32)(top + SCREEN_HEIGHT - 1) << 10 | (SCREEN_WIDTH - 1));
    gpu_word(0xE5000000 | (u32)top << 11);
    gpu_word(CODE_MODE | 1 << 9); /* shades are dithered */
    gpu_word(0x02000000 | s_background);
    gpu_word((u32)top << 16);
    gpu_word(SCREEN_HEIGHT << 16 | SCREEN_WIDTH);
}

/* ---- The curtain ---- */

enum { CURTAIN_DOWN = 255, CURTAIN_SPEED = 12 };
static int s_curtain = CURTAIN_DOWN, s_curtain_falls = 1;

void curtain_open(void) { s_curtain_falls = 0; }
void curtain_close(void) { s_curtain_falls = 1; }
int curtain_closed(void) { return s_curtain == CURTAIN_DOWN; }

static void draw_curtain(void) {
    s_curtain = clamp(s_curtain + (s_curtain_falls ? CURTAIN_SPEED : -CURTAIN_SPEED), 0, CURTAIN_DOWN);
    if (!s_curtain) return;
    draw_box(LAYER_FADE, 0, 0, SCREEN_WIDTH, SCREEN_HEIGHT, (u32)s_curtain * 0x010101, 1);
    draw_mode(LAYER_FADE, BLEND_SUBTRACT);
}

int draw_frame(void) {
    draw_curtain();
    draw_wait();
    while (s_frames == s_last_frame) {
    }
    u32 now = s_frames;
    int passed = (int)(now - s_last_frame);
    s_late += passed > 1;
    s_last_frame = now;
    /* Shows the picture that the other list has just drawn. */
    GPU_CONTROL = 0x05000000 | (s_current ? 0 : PICTURE_TOP) << 10;
    begin_picture(s_current ? PICTURE_TOP : 0);
    DMA_ADDRESS(GPU_CHANNEL) = (u32)&g_layers[LAYERS - 1];
    DMA_BLOCKS(GPU_CHANNEL) = 0;
    DMA_CONTROL(GPU_CHANNEL) = DMA_BUSY | DMA_SYNC_LIST | DMA_FROM_RAM;
    s_current ^= 1;
    open_list();
    return passed;
}

u32 draw_resume(void) {
    u32 late = s_late;
    s_late = 0;
    s_last_frame = s_frames;
    return late;
}

void draw_upload(int x, int y, int width, int height, const void* pixels) {
    const u32* words = pixels;
    u32 count = (u32)(width * height + 1) / 2;
    enum { BLOCK = 16 };
    draw_wait();
    gpu_word(0xA0000000);
    gpu_word(at(x, y));
    gpu_word(at(width, height));
    u32 blocks = count / BLOCK;
    if (blocks) {
        DMA_ADDRESS(GPU_CHANNEL) = (u32)words;
        DMA_BLOCKS(GPU_CHANNEL) = blocks << 16 | BLOCK;
        DMA_CONTROL(GPU_CHANNEL) = DMA_BUSY | DMA_SYNC_BLOCKS | DMA_FROM_RAM;
        while (DMA_CONTROL(GPU_CHANNEL) & DMA_BUSY) {
        }
    }
    for (u32 i = blocks * BLOCK; i < count; i++) GPU_DATA = words[i];
}

void draw_upload_all(const u32* uploads) {
    const u16* at = (const u16*)uploads;
    while (at[2]) {
        draw_upload(at[0], at[1], at[2], at[3], at + 4);
        at += 4 + ((at[2] * at[3] + 1) & ~1);
    }
}

void draw_palette(int x, int y, const u16* colors, int count) {
    u32* p = put(LAYER_PALETTES, 3 + count / 2);
    p[0] = 0xA0000000;
    p[1] = at(x, y);
    p[2] = at(count, 1);
    for (int i = 0; i < count / 2; i++) p[3 + i] = colors[i * 2] | (u32)colors[i * 2 + 1] << 16;
}

/* ---- Colors ---- */

u32 color_between(u32 a, u32 b, i32 part) {
    u32 red_blue = a & 0xFF00FF, green = a & 0x00FF00;
    red_blue += ((b & 0xFF00FF) - red_blue) * (u32)part >> 8;
    green += ((b & 0x00FF00) - green) * (u32)part >> 8;
    return (red_blue & 0xFF00FF) | (green & 0x00FF00);
}

u32 color_scale(u32 color, i32 part) {
    u32 red = (color & 0xFF) * (u32)part >> 8, green = (color >> 8 & 0xFF) * (u32)part >> 8;
    u32 blue = (color >> 16 & 0xFF) * (u32)part >> 8;
    return rgb(red > 255 ? 255 : red, green > 255 ? 255 : green, blue > 255 ? 255 : blue);
}

/* ---- Primitives ---- */

void draw_mode(int layer, Blend blend) { put(layer, 1)[0] = CODE_MODE | 1 << 9 | (u32)blend << 5; }

void draw_box(int layer, int x, int y, int width, int height, u32 color, int see_through) {
    u32* p = put(layer, 3);
    p[0] = CODE_BOX | (see_through ? CODE_SEE_THROUGH : 0) | color;
    p[1] = at(x, y);
    p[2] = at(width, height);
}

void draw_panorama(int layer, const Picture* picture, int shift, int y) {
    u32* p = put(layer, 9);
    u32 texture = (u32)picture->clut << 16 | (u32)picture->v << 8 | (shift & 255);
    p[0] = CODE_MODE | 1 << 9 | picture->page;
    for (int i = 0; i < 2; i++) { /* sprites wrap around at their page's edge */
        p[1 + i * 4] = CODE_SPRITE | PLAIN;
        p[2 + i * 4] = at(i * 256, y);
        p[3 + i * 4] = texture;
        p[4 + i * 4] = at(i ? SCREEN_WIDTH - 256 : 256, picture->height);
    }
}

static u32* put_quad(int layer, const Picture* picture, u32 color, Blend blend) {
    u32 u = picture->u, v = picture->v;
    u32 right = u + picture->width, bottom = v + picture->height;
    /* Texture coordinates can't point past the page's end. */
    if (right > 255) right = 255;
    if (bottom > 255) bottom = 255;
    u32* p = put(layer, 9);
    p[0] = CODE_QUAD | CODE_TEXTURED | CODE_SEE_THROUGH | color;
    p[2] = (u32)picture->clut << 16 | v << 8 | u;
    p[4] = (picture->page | (u32)blend << 5) << 16 | v << 8 | right;
    p[6] = bottom << 8 | u;
    p[8] = bottom << 8 | right;
    return p;
}

void draw_stretched(int layer, const Picture* picture, int x, int y, int width, int height, u32 color, Blend blend) {
    u32* p = put_quad(layer, picture, color, blend);
    p[1] = at(x, y);
    p[3] = at(x + width, y);
    p[5] = at(x, y + height);
    p[7] = at(x + width, y + height);
}

void draw_picture(int layer, const Picture* picture, int x, int y, u32 color, Blend blend) {
    draw_stretched(layer, picture, x, y, picture->width, picture->height, color, blend);
}

void draw_turned(int layer, const Picture* picture, int x, int y, i32 angle, i32 size, u32 color, Blend blend) {
    u32* p = put_quad(layer, picture, color, blend);
    i32 s = sine(angle) * size >> 12, c = cosine(angle) * size >> 12;
    i32 width = picture->width, height = picture->height;
    for (int corner = 0; corner < 4; corner++) {
        i32 dx = corner & 1 ? width : -width, dy = corner & 2 ? height : -height;
        p[1 + corner * 2] = at(x + ((dx * c - dy * s) >> 13), y + ((dx * s + dy * c) >> 13));
    }
}
