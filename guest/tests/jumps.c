/* Tests control flow that a translator has to get right: code that changes, moves, or is entered in its middle. */
#include "guest/lib/kernel.h"

typedef u32 (*Function)(u32);

/* A tail call into the middle of a function, functions that fall through into the next one, and one that changes its own
 * code. */
__asm__(".set noreorder\n"
        "into_middle: j middle\n addiu $4, $4, 1\n"
        "whole: addiu $4, $4, 100\n"
        "middle: addiu $4, $4, 10\n"
        "falls: sll $2, $4, 1\n"
        "next_one: addiu $2, $2, 3\n jr $31\n nop\n"
        "changes: la $8, changed\n lui $9, 0x2442\n or $9, $9, $4\n sw $9, 0($8)\n"
        "addiu $2, $0, 0\n nop\n nop\n nop\n nop\n"
        "changed: addiu $2, $2, 1\n jr $31\n nop\n"
        /* mflo $2, with two more registers in fields that it doesn't use */
        "square: multu $4, $4\n .word 0x01481012\n jr $31\n nop\n"
        ".set reorder\n");
extern u32 into_middle(u32), whole(u32), middle(u32), falls(u32), changes(u32), square(u32);

static u32 choose(u32 n) {
    switch (n) {
    case 0: return 'a';
    case 1: return n + 7;
    case 2: return n * n;
    case 3: return n << 5;
    case 4: return ~n;
    case 5: return n - 11;
    default: return 'z';
    }
}

/* Recurses, then leaves all calls at once with longjmp. */
static JumpBuffer s_jump;
static u32 s_deepest;
static u32 dive(u32 n) {
    s_deepest = n;
    if (n == 20) longjmp(&s_jump, 5);
    return n > 30 ? 0 : dive(n + 1) + 1;
}

static volatile u32 s_frames;
static void count_frame(void) { s_frames++; }

int main(void) {
    printf("middle %d %d %d\n", into_middle(1), whole(1), falls(4));
    for (int pass = 0; pass < 3; pass++) printf("changed %d\n", changes(pass % 2 ? 500 : 20));

    printf("squared %d\n", square(12));

    static u32 copy[64];
    for (u32 pass = 0; pass < 2; pass++) {
        memcpy(copy, (void*)(pass ? middle : falls), sizeof copy);
        FlushCache();
        printf("copied %d\n", ((Function)copy)(8));
    }

    u32 sum = 0;
    for (u32 n = 0; n < 70; n++) sum = sum * 31 + choose(n % 7);
    printf("chosen %x\n", sum);

    const int jumped = setjmp(&s_jump);
    if (!jumped) dive(0);
    printf("jumped %d from %d\n", jumped, s_deepest);

    /* Interrupts stop and resume the loop again and again. */
    const int event = OpenEvent(CLASS_VBLANK, 2, EVENT_CALLS, count_frame);
    EnableEvent(event);
    enable_timer_irq(3);
    u32 steps = 0;
    while (s_frames < 5) steps = steps * 5 + 1;
    disable_timer_irq(3);
    CloseEvent(event);
    printf("resumed %d\n", s_frames);
    return steps == 0;
}
