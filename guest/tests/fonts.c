/* Prints full-width letters, which are found by their Shift-JIS codes. */
#include "guest/lib/kernel.h"

static void show(u32 code) {
    const u8* glyph = (const u8*)KanjiGlyph(code);
    printf("%x\n", code);
    for (int row = 0; row < 15; row++) {
        char line[17];
        for (int x = 0; x < 16; x++) line[x] = glyph[row * 2 + x / 8] >> (7 - x % 8) & 1 ? '#' : '.';
        line[16] = 0;
        printf("%s\n", line);
    }
}

int main(void) {
    show(0x8260); /* A */
    show(0x82A9); /* ka */
    show(0x836E); /* ha */
    printf("outside: %d %d %d\n", KanjiGlyph(0x8100), KanjiGlyph(0x824E), KanjiGlyph(0x9873));
    printf("kanji: %x %x\n", KanjiGlyph(0x889F), KanjiGlyph(0x9872));
    return 0;
}
