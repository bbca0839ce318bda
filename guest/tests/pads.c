/* Prints what the kernel reports about the pads, in the buffers and as one word. */
#include "guest/lib/kernel.h"

int PAD_init(u32 type, u32* word);
u32 PAD_dr(void);

enum { BUFFER_SIZE = 0x22 };
static volatile u8 s_buffers[2][BUFFER_SIZE];

static void wait_frame(int number) {
    s_buffers[number][0] = 0x55;
    while (s_buffers[number][0] == 0x55) {
    }
}

static void show(int number) {
    volatile u8* pad = s_buffers[number];
    wait_frame(number);
    printf("pad %d: status %x, id %x, buttons %x %x\n", number + 1, pad[0], pad[1], pad[2], pad[3]);
}

int main(void) {
    InitPAD((void*)s_buffers[0], BUFFER_SIZE, (void*)s_buffers[1], BUFFER_SIZE);
    StartPAD();
    show(0);
    show(1);
    StopPAD();

    static volatile u32 word;
    printf("PAD_init %d %d\n", PAD_init(0, 0), PAD_init(0x20000001, (u32*)&word));
    while (word == 0xFFFFFFFF) {
    }
    printf("word %x %x\n", word, PAD_dr());
    StopPAD();
    return 0;
}
