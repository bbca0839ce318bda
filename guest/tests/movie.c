/* Prints the movie decoder's pixels, fetched by the processor and by DMA. */
#include "guest/lib/kernel.h"

#include "guest/lib/hardware.h"

#define MOVIE_DATA REG32(0x1F801820)
#define MOVIE_CONTROL REG32(0x1F801824)
enum { RESET = 0x80000000, TAKE_FROM_DMA = 1 << 29 };
enum { DECODE_24 = 0x30000000, DECODE_15 = 0x38000000, SET_TRANSFORM = 0x60000000 };

/* Sets only the first row of the transform, because flat blocks need no more. */
static void set_up(void) {
    MOVIE_CONTROL = RESET | TAKE_FROM_DMA;
    MOVIE_DATA = SET_TRANSFORM;
    for (int i = 0; i < 32; i++) MOVIE_DATA = i < 4 ? 0x5A825A82 : 0;
}

/* Decodes 16 x 16 pixels, whose four quarters have four different grays. */
static void decode(u32 command) {
    enum { END_OF_BLOCK = 0xFE00, SCALE = 1 << 10 };
    static const u16 levels[6] = {0, 0, 0x40, 0x80, 0xC0, 0x100}; /* the two color blocks come first */
    MOVIE_DATA = command | 6;
    for (int i = 0; i < 6; i++) MOVIE_DATA = (u32)END_OF_BLOCK << 16 | SCALE | levels[i];
}

static void fetch_by_dma(u32* to, int words) {
    enum { CHANNEL = 1, BLOCK = 32 };
    DMA_ENABLE |= 8 << 4 * CHANNEL;
    DMA_ADDRESS(CHANNEL) = (u32)to;
    DMA_BLOCKS(CHANNEL) = words / BLOCK << 16 | BLOCK;
    DMA_CONTROL(CHANNEL) = DMA_BUSY | DMA_SYNC_BLOCKS;
    while (DMA_CONTROL(CHANNEL) & DMA_BUSY) {
    }
}

/* Prints the positions of the words at which the gray changes, up to four. */
static void print_changes(const char* who, const volatile u32* pixels, int words) {
    printf(", %s", who);
    for (int i = 1, changes = 0; i < words && changes < 4; i++)
        if (pixels[i] != pixels[i - 1]) printf(" %d", i), changes++;
}

static void check(const char* name, u32 command, int words) {
    static u32 pixels[192];
    printf("%s", name);
    decode(command);
    for (int i = 0; i < words; i++) pixels[i] = MOVIE_DATA;
    print_changes("processor", pixels, words);
    decode(command);
    fetch_by_dma(pixels, words);
    print_changes("DMA", pixels, words);
    printf("\n");
}

int main(void) {
    set_up();
    check("15 bits", DECODE_15, 128);
    check("24 bits", DECODE_24, 192);
    return 0;
}
