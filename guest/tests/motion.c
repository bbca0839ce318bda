/* Moves a square by one pixel per frame over color bars, double-buffered, for a minute in NTSC and for a minute in PAL. Prints
 * nothing, because it is meant for watching and measuring. */
#include "guest/lib/kernel.h"

#include "guest/lib/hardware.h"

enum { WIDTH = 320, HEIGHT = 240, BAR = 40, SIZE = 32 };
enum { NTSC, PAL };

static void draw(u32 word) {
    while (!(GPU_CONTROL & GPU_CAN_TAKE_COMMAND)) {
    }
    GPU_DATA = word;
}
static u32 point(int x, int y) { return (u32)y << 16 | (u32)x; }

static void set_display(int standard) {
    /* The visible area: columns in GPU clock cycles, rows in lines from the frame's top. */
    u32 top = standard == PAL ? 43 : 16;
    GPU_CONTROL = 0x00000000;
    GPU_CONTROL = 0x06000000 | 608 | 3168 << 12;
    GPU_CONTROL = 0x07000000 | top | (top + HEIGHT) << 10;
    GPU_CONTROL = 0x08000001 | (u32)standard << 3;
    GPU_CONTROL = 0x03000000;
}

static void draw_into(int top) {
    draw(0xE3000000 | (u32)top << 10);
    draw(0xE4000000 | (u32)(top + HEIGHT - 1) << 10 | (WIDTH - 1));
    draw(0xE5000000 | (u32)top << 11);
}

static void draw_bars(void) {
    static const u32 colors[] = {0xFFFFFF, 0x00FFFF, 0xFFFF00, 0x00FF00, 0xFF00FF, 0x0000FF, 0xFF0000, 0x000000};
    for (int i = 0; i < WIDTH / BAR; i++) {
        draw(0x60000000 | colors[i]);
        draw(point(i * BAR, 0));
        draw(point(BAR, HEIGHT / 2));
    }
    draw(0x38000000); /* below the bars, a gradient from black to white */
    draw(point(0, HEIGHT / 2));
    draw(0xFFFFFF);
    draw(point(WIDTH, HEIGHT / 2));
    draw(0x000000);
    draw(point(0, HEIGHT));
    draw(0xFFFFFF);
    draw(point(WIDTH, HEIGHT));
}

static void draw_square(int frame) {
    int way = frame % (2 * (WIDTH - SIZE));
    draw(0x60808080);
    draw(point(way < WIDTH - SIZE ? way : 2 * (WIDTH - SIZE) - way, (HEIGHT - SIZE) / 2));
    draw(point(SIZE, SIZE));
}

static volatile int s_frames;
static void count_frame(void) { s_frames++; }

static void wait_vblank(void) {
    int frame = s_frames;
    while (s_frames == frame) {
    }
}

static void show(int standard, int frames) {
    set_display(standard);
    for (int i = 0; i < frames; i++) {
        int top = i % 2 * HEIGHT;
        draw_into(top);
        draw_bars();
        draw_square(i);
        wait_vblank();
        GPU_CONTROL = 0x05000000 | (u32)top << 10;
    }
}

int main(void) {
    EnableEvent(OpenEvent(CLASS_VBLANK, 2, EVENT_CALLS, count_frame));
    enable_timer_irq(3);
    show(NTSC, 62 * 60);
    show(PAL, 62 * 50);
    while (1) wait_vblank();
}
