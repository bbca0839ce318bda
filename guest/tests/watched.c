/* A program for a debugger to inspect and control. It prints the address of its state. Then it counts frames, draws, and
 * copies the pad until `leave` is set. */
#include "guest/lib/kernel.h"

#include "guest/lib/hardware.h"

static volatile struct {
    u32 frames;
    u32 pad;   /* buttons as the kernel reads them: 0 is pressed */
    u32 hang;  /* if not 0, the handler of the vertical blank doesn't return */
    u32 leave; /* set to the exit code + 1 to end the program */
} s_state;

static volatile u8 s_pads[2][0x22];

static void count_frame(void) {
    s_state.frames++;
    while (s_state.hang) {
    }
}

static void draw(u32 word) {
    while (!(GPU_CONTROL & GPU_CAN_TAKE_COMMAND)) {
    }
    GPU_DATA = word;
}

/* Draws a column for each frame, in a color that depends on the frame's number. */
static void draw_column(u32 frame) {
    draw(0x02000000 | (frame * 0x040810 & 0xFFFFFF));
    draw(frame % 64 * 16);
    draw(256 << 16 | 16);
}

int main(void) {
    printf("state %x\n", (u32)&s_state);
    InitPAD((void*)s_pads[0], 0x22, (void*)s_pads[1], 0x22);
    StartPAD();
    EnableEvent(OpenEvent(CLASS_VBLANK, 2, EVENT_CALLS, count_frame));
    enable_timer_irq(3);
    while (!s_state.leave) {
        u32 frame = s_state.frames;
        s_state.pad = (u32)s_pads[0][2] | (u32)s_pads[0][3] << 8;
        draw_column(frame);
        while (s_state.frames == frame && !s_state.leave) {
        }
    }
    return (int)s_state.leave - 1;
}
