#include "guest/title/text.h"

#include "guest/title/draw.h"
#include "pictures.h"
#include "small_letters.h"

enum { LETTER_COUNT = sizeof LETTERS - 1, BLANK_WIDTH = 4 * 8, GAP = 6 /* eighths of a pixel */ };

static const u8 s_widths[LETTER_COUNT] = {LETTER_WIDTHS};

void text_start(void) { draw_upload_all(s_small_letters); }

/* Returns a letter's index in the alphabet, or -1 for blanks and other characters without a picture. */
static int letter_index(char letter) {
    static const char letters[] = LETTERS;
    int low = 0, high = LETTER_COUNT - 1;
    while (low <= high) {
        int middle = (low + high) / 2;
        if (letters[middle] == letter) return middle;
        if (letters[middle] < letter)
            low = middle + 1;
        else
            high = middle - 1;
    }
    return -1;
}

/* Returns the distance to the next letter. It is rounded up to whole pixels, so that small letters never touch. */
static int advance(char letter, int size) {
    int index = letter_index(letter);
    return ((index < 0 ? BLANK_WIDTH : s_widths[index] + GAP) * size + 7) / 8;
}

int text_width(const char* text, int size) {
    int width = 0;
    for (; *text; text++) width += advance(*text, size);
    return width;
}

void text_draw(const char* text, int x, int y, int size, u32 color) {
    for (; *text; text++) {
        int index = letter_index(*text);
        if (index >= 0) {
            Picture letter = g_pictures[PICTURE_LETTER_21_1 + (size - 1) * LETTER_COUNT + index];
            int left = x - LETTER_MARGIN, top = y - LETTER_MARGIN;
            draw_picture(LAYER_TEXT, &letter, left, top, color, BLEND_HALF);
            letter.clut = LETTER_RIMS;
            draw_picture(LAYER_RIMS, &letter, left, top, color, BLEND_HALF);
        }
        x += advance(*text, size);
    }
}

void text_draw_centered(const char* text, int middle, int y, int size, u32 color) {
    text_draw(text, middle - text_width(text, size) / 2, y, size, color);
}

void text_draw_right(const char* text, int right, int y, int size, u32 color) {
    text_draw(text, right - text_width(text, size), y, size, color);
}

const char* text_of_number(u32 number, int digits) {
    static char text[12];
    char* at = text + sizeof text - 1;
    do {
        *--at = (char)('0' + number % 10);
        number /= 10;
        digits--;
    } while (number || digits > 0);
    return at;
}
