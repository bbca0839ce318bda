/* Runs code that can't be translated ahead of time: a function that is only reached through a computed address, and one that is
 * loaded over the start-up code when that is no longer needed. Both run for some seconds. */
#include "guest/lib/kernel.h"

enum { ROUNDS = 4000, STEPS = 10000 };

typedef u32 (*Work)(u32 steps, u32 value);

/* start_up and loaded must have the same number of words. */
asm(".section .text\n.set push\n.set noreorder\n"
    "known: jr $ra\n"
    "nop\n"
    ".word -1\n" /* data, so that the code behind it isn't recognized as code */
    "hidden: addiu $a0, $a0, -1\n"
    "sll $v0, $a1, 3\n"
    "bnez $a0, hidden\n"
    "subu $a1, $v0, $a1\n"
    "jr $ra\n"
    "move $v0, $a1\n"
    "start_up: sll $v0, $a1, 1\n"
    "addu $v0, $v0, $a0\n"
    "xori $v0, $v0, 0x55\n"
    "addiu $v0, $v0, 7\n"
    "jr $ra\n"
    "nop\n"
    ".section .rodata\n"
    "distance: .word hidden - known\n"
    "loaded: addiu $a0, $a0, -1\n"
    "sll $v0, $a1, 2\n"
    "bnez $a0, loaded\n"
    "addu $a1, $v0, $a1\n"
    "jr $ra\n"
    "move $v0, $a1\n"
    ".set pop\n.section .text\n");
u32 known(u32, u32), start_up(u32, u32);
extern const u32 loaded[6];
extern const volatile u32 distance;

int main(void) {
    const Work hidden = (Work)((u32)known + distance);
    u32 value = start_up(1, 2);
    memcpy(start_up, loaded, sizeof loaded);
    EnterCriticalSection();
    FlushCache();
    ExitCriticalSection();
    for (int i = 0; i < ROUNDS; i++) value = start_up(STEPS, hidden(STEPS, value));
    printf("%x\n", value);
    return 0;
}
