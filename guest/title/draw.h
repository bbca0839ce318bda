/* Draws with two pictures and two lists of commands, which take turns. While the processor writes one list, the GPU works
 * through the other one, and the screen shows what the GPU drew before. */
#ifndef TITLE_DRAW_H
#define TITLE_DRAW_H

#include "common/types.h"

enum { SCREEN_WIDTH = 320, SCREEN_HEIGHT = 240 };

/* Higher layers are drawn earlier. Within a layer, the command that was put last is drawn first. */
enum {
    LAYER_FADE,
    LAYER_TEXT,
    LAYER_RIMS, /* rims of letters */
    LAYER_PANEL,
    LAYER_GLOW, /* light in the air, in front of everything that is solid */
    LAYER_NEAR, /* solid things, sorted by their depth */
    LAYER_FAR = LAYER_NEAR + 511,
    LAYER_RIPPLES, /* the water surface, from top to bottom */
    LAYER_MIRROR,
    LAYER_WATER,
    LAYER_HILLS,
    LAYER_FAR_HILLS,
    LAYER_SUN,
    LAYER_SKY,
    LAYER_PALETTES,
    LAYERS
};

/* How a see-through color is combined with the picture behind it. */
typedef enum Blend { BLEND_HALF, BLEND_ADD, BLEND_SUBTRACT, BLEND_ADD_QUARTER } Blend;

/* A picture's place in video memory, in the form that textured primitives use. Made by assets/pictures.py. */
typedef struct Picture {
    u16 page, clut;
    u8 u, v;
    u16 width, height;
} Picture;

void draw_start(void);
/* Ends the list: shows the previous picture, and starts to draw this one. Returns how many screen frames have passed since the
 * last call, at least 1. */
int draw_frame(void);
/* Ignores the frames that passed while nothing was drawn. Returns how many pictures were late since the last call. */
u32 draw_resume(void);
/* These functions fade the picture to black and back between scenes, whatever is drawn meanwhile. */
void curtain_open(void);
void curtain_close(void);
int curtain_closed(void);
/* Waits until the GPU is idle. */
void draw_wait(void);
/* Returns the number of screen frames since power-on. */
u32 frame_count(void);
/* Sets the color that the picture is filled with before anything is drawn. Call this at most once per frame. */
void draw_background(u32 color);

/* Uploads a rectangle of 16-bit pixels to video memory. Each word of `pixels` has two of them. */
void draw_upload(int x, int y, int width, int height, const void* pixels);
/* Uploads many rectangles, packed by assets/vram.py. */
void draw_upload_all(const u32* uploads);

/* Uploads a palette of up to 74 colors, as one of the list's commands. Call it before anything else is drawn: a list that
 * is nearly full has no room for so long a command. */
void draw_palette(int x, int y, const u16* colors, int count);

/* ---- Lists ---- */

extern u32 *g_packet, *g_packet_end;
extern u32* g_layers;

/* Returns room for a command of `words` words in this layer. The caller must write all of them. */
static inline u32* put(int layer, int words) {
    u32* packet = g_packet;
    if (packet > g_packet_end) return packet + 1; /* if the list is full, the command isn't drawn */
    g_packet = packet + words + 1;
    packet[0] = (u32)words << 24 | g_layers[layer];
    g_layers[layer] = (u32)packet & 0xFFFFFF;
    return packet + 1;
}

static inline int layer_of_depth(i32 depth) {
    int layer = LAYER_NEAR + (depth >> 5);
    return layer > LAYER_FAR ? LAYER_FAR : layer;
}

/* ---- Colors and words ---- */

static inline u32 rgb(u32 red, u32 green, u32 blue) { return red | green << 8 | blue << 16; }
enum { PLAIN = 0x808080 }; /* leaves a texture's colors as they are */

static inline u32 at(i32 x, i32 y) { return (u32)y << 16 | ((u32)x & 0xFFFF); }

/* Returns a color between two others. `part` goes from 0 for `a` to 256 for `b`. */
u32 color_between(u32 a, u32 b, i32 part);
u32 color_scale(u32 color, i32 part);

enum {
    CODE_TRIANGLE = 0x20000000,
    CODE_QUAD = 0x28000000,
    CODE_SHADED = 0x10000000,
    CODE_TEXTURED = 0x04000000,
    CODE_SEE_THROUGH = 0x02000000,
    CODE_BOX = 0x60000000,
    CODE_SPRITE = 0x64000000,
    CODE_LINE = 0x40000000,
    CODE_MODE = 0xE1000000
};

/* Sets the blending of untextured primitives, which take it from the drawing mode. Must be put
 * into the same layer after them. */
void draw_mode(int layer, Blend blend);

void draw_box(int layer, int x, int y, int width, int height, u32 color, int see_through);
/* Draws a picture, whose see-through pixels are blended as `blend` says. */
void draw_picture(int layer, const Picture* picture, int x, int y, u32 color, Blend blend);
void draw_stretched(int layer, const Picture* picture, int x, int y, int width, int height, u32 color, Blend blend);
/* Draws a picture that repeats after 256 pixels, over the whole width of the screen. `shift` is its column at the left edge. */
void draw_panorama(int layer, const Picture* picture, int shift, int y);
/* Draws a picture that is turned around its middle. `angle` and `size` are in 4096ths. */
void draw_turned(int layer, const Picture* picture, int x, int y, i32 angle, i32 size, u32 color, Blend blend);

#endif
