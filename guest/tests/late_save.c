/* A game that looks at the card when it starts, and creates a save five seconds later. The save is
 * called AAA, or BBB if Start is held. */
#include "guest/lib/saving.h"

enum { SIZE = 0x2000, READ = 1, WRITE = 2, CREATE = 1 << 9, START = 0x08, FIVE_SECONDS = 300 };
static u8 s_save[SIZE];

/* Waits until the kernel has read the pads `count` times, which it does once per frame. */
static void wait_frames(int count) {
    while (count--)
        for (s_pads[0][1] = 0; !s_pads[0][1];) {
        }
}

int main(void) {
    start_pads_and_cards();
    open("bu00:NONE", READ);
    wait_frames(FIVE_SECONDS);
    const char* name = s_pads[0][2] & START ? "bu00:AAA" : "bu00:BBB";
    int file = open(name, WRITE | CREATE | 1 << 16);
    printf("%s: %d\n", name, write(file, memset(s_save, name[5], SIZE), SIZE) == SIZE);
    close(file);
    return 0;
}
