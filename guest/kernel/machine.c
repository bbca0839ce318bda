/* Simple services of the hardware: root counters, graphics, and full-width letters. */
#include "guest/kernel/kernel.h"

/* ---- Root counters: by their number, or by their class of events, F200000n ---- */

int timer_start(u32 timer, u32 target, u32 flags) {
    timer &= 0xFFFF;
    if (timer > 2) return 0;
    u32 mode = TIMER_RESET_AT_TARGET | TIMER_REPEAT;
    if (flags & 0x0010) mode |= 1;
    if (!(flags & 0x0001)) mode |= TIMER_CLOCK;
    if (flags & 0x1000) mode |= TIMER_IRQ_AT_TARGET;
    TIMER_MODE(timer) = 0;
    TIMER_TARGET(timer) = target;
    TIMER_MODE(timer) = mode;
    return 1;
}

int timer_count(u32 timer) {
    timer &= 0xFFFF;
    return timer > 2 ? 0 : TIMER_COUNT(timer) & 0xFFFF;
}

int timer_restart(u32 timer) {
    timer &= 0xFFFF;
    if (timer > 2) return 0;
    TIMER_COUNT(timer) = 0;
    return 1;
}

static u32 timer_interrupt(u32 timer) { return (timer & 3) == 3 ? (u32)IRQ_VBLANK : (u32)IRQ_TIMER0 << (timer & 3); }

int timer_interrupt_on(u32 timer) {
    I_MASK |= timer_interrupt(timer);
    return (timer & 0xFFFF) < 3;
}

int timer_interrupt_off(u32 timer) {
    I_MASK &= ~timer_interrupt(timer);
    return 1;
}

/* ---- Waiting ---- */

int patience_left(Patience* patience) {
    u32 now = TIMER_COUNT(2) & 0xFFFF;
    int passed = now - (now < patience->before ? 0 : patience->before);
    patience->before = now;
    patience->ticks -= passed ? passed : 1; /* counts down even if a program has stopped the timer */
    return patience->ticks > 0;
}

/* ---- Graphics ---- */

enum { GPU_CHANNEL = 2, PATIENCE = 20 * MILLISECOND };
enum { GP0_UPLOAD = 0xA0000000, GP1_DMA_DIRECTION = 0x04000000, DMA_OFF = 0, DMA_TO_GPU = 2 };

int gpu_sync(void) {
    for (Patience patience = {PATIENCE}; is_patient(&patience);) {
        if (!(DMA_CONTROL(GPU_CHANNEL) & DMA_BUSY) && GPU_CONTROL & GPU_CAN_TAKE_COMMAND) {
            GPU_CONTROL = GP1_DMA_DIRECTION | DMA_OFF;
            return 0;
        }
    }
    return -1;
}

void gpu_control(u32 command) { GPU_CONTROL = command; }

int gpu_draw_word(u32 command) {
    int result = gpu_sync();
    GPU_DATA = command;
    return result;
}

int gpu_draw_words(const u32* from, int count) {
    int result = gpu_sync();
    while (count-- > 0) GPU_DATA = *from++;
    return result;
}

static void begin_upload(int x, int y, int width, int height) {
    gpu_sync();
    GPU_DATA = GP0_UPLOAD;
    GPU_DATA = y << 16 | (x & 0xFFFF);
    GPU_DATA = height << 16 | (width & 0xFFFF);
}

int gpu_upload(int x, int y, int width, int height, const u32* from) {
    begin_upload(x, y, width, height);
    for (int words = width * height / 2; words > 0; words--) GPU_DATA = *from++;
    return 0;
}

static void start_gpu_dma(const void* from, u32 blocks, u32 control) {
    GPU_CONTROL = GP1_DMA_DIRECTION | DMA_TO_GPU;
    DMA_ENABLE |= 8u << GPU_CHANNEL * 4;
    DMA_ADDRESS(GPU_CHANNEL) = (u32)from & 0xFFFFFF;
    DMA_BLOCKS(GPU_CHANNEL) = blocks;
    DMA_CONTROL(GPU_CHANNEL) = control | DMA_BUSY | DMA_FROM_RAM;
}

int gpu_upload_by_dma(int x, int y, int width, int height, const u32* from) {
    begin_upload(x, y, width, height);
    start_gpu_dma(from, (u32)(width * height / 32) << 16 | 16, DMA_SYNC_BLOCKS);
    return 0;
}

int gpu_send_list(const void* list) {
    int result = gpu_sync();
    start_gpu_dma(list, 0, DMA_SYNC_LIST);
    return result;
}

void gpu_abort_dma(void) {
    DMA_CONTROL(GPU_CHANNEL) = DMA_SYNC_LIST | DMA_FROM_RAM;
    GPU_CONTROL = GP1_DMA_DIRECTION | DMA_OFF;
    GPU_CONTROL = 0x01000000; /* clear the command buffer */
}

u32 gpu_status(void) { return GPU_CONTROL; }

/* ---- Full-width letters (Shift-JIS) ---- */

enum { SIGNS = 0xBFC66000, KANJI = 0xBFC69D68, GLYPH_BYTES = 30, NO_GLYPH = -1 };

/* Returns the code's position in the character set's grid of 94 x 94, counted from 0, or -1 if the code is outside. */
static int grid_position(u32 code) {
    u32 high = code >> 8 & 0xFF, low = code & 0xFF;
    if (low < 0x40 || low == 0x7F || low > 0xFC) return NO_GLYPH;
    u32 column = low - 0x40 - (low > 0x7F);
    return (high - 0x81) * 188 + column;
}

typedef struct GlyphRun {
    /* Positions in the grid. The grid has gaps, but the glyphs in ROM follow each other without any. */
    u16 first, count;
} GlyphRun;

enum { ROW = 94 };
static const GlyphRun s_sign_runs[] = {
    {0 * ROW, ROW},     {1 * ROW, 14},      {1 * ROW + 25, 8}, {1 * ROW + 41, 7},
    {1 * ROW + 59, 15}, {1 * ROW + 81, 8},  {1 * ROW + 93, 1}, {2 * ROW + 15, 10}, /* digits */
    {2 * ROW + 32, 26}, {2 * ROW + 64, 26},                                        /* capital and small letters */
    {3 * ROW, 83},      {4 * ROW, 86},                                             /* the two kana */
    {5 * ROW, 24},      {5 * ROW + 32, 24},                                        /* Greek */
    {6 * ROW, 33},      {6 * ROW + 48, 33},                                        /* Cyrillic */
    {7 * ROW, 32},
};

/* Returns the position of a code's glyph in its font, or -1 if the code has none. */
int glyph_offset(u32 code) {
    int position = grid_position(code);
    if (position < 0) return NO_GLYPH;
    if (code >= 0x889F && code <= 0x9872) return position - 15 * ROW;
    if (code < 0x8140 || code > 0x84BE) return NO_GLYPH;
    int glyphs = 0;
    for (u32 i = 0; i < sizeof s_sign_runs / sizeof *s_sign_runs; i++) {
        const GlyphRun* run = &s_sign_runs[i];
        if (position < run->first) return NO_GLYPH;
        if (position < run->first + run->count) return glyphs + position - run->first;
        glyphs += run->count;
    }
    return NO_GLYPH;
}

int glyph_address(u32 code) {
    int offset = glyph_offset(code);
    if (offset < 0) return NO_GLYPH;
    return (code >= 0x889F ? KANJI : SIGNS) + offset * GLYPH_BYTES;
}
