/* A game that looks for its save of 8 KiB, and then writes the next one. While Start is held, it goes on saving.
 * Every byte of a save is its number. */
#include "guest/lib/saving.h"

#ifndef ENDLESS
#define ENDLESS 0
#endif

enum { SIZE = 0x2000, READ = 1, WRITE = 2, CREATE = 1 << 9, START = 0x08 };
static const char* const s_name = "bu00:SAVE";
static u8 s_save[SIZE];

/* Returns the number of the save on the card. Returns 0 if there is none, or -1 if it was cut short and ends
 * with bytes of the previous save. */
static int load(void) {
    int file = open(s_name, READ);
    if (file < 0) return 0;
    int length = read(file, s_save, SIZE);
    close(file);
    return length == SIZE && s_save[0] == s_save[SIZE - 1] ? s_save[0] : -1;
}

static int save(int number) {
    int file = open(s_name, WRITE);
    if (file < 0) file = open(s_name, WRITE | CREATE | 1 << 16);
    int length = write(file, memset(s_save, number, SIZE), SIZE);
    close(file);
    return length == SIZE;
}

int main(void) {
    start_pads_and_cards();
    int number = load();
    printf("found save %d\n", number);
    if (number < 0) number = s_save[0] - 1; /* an incomplete save is written again */
    do printf("wrote save %d: %d\n", number + 1, save(number + 1));
    while (number++, ENDLESS || !(s_pads[0][2] & START));
    return 0;
}
