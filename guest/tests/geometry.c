/* Interrupts geometry commands. On this processor, the command has already run when the interrupt is taken, although EPC still
 * points to it, so the kernel skips it. Either way, every command must run exactly once. */
#include "guest/lib/kernel.h"

enum { TIMES = 50000, TIMER = 2 };

static volatile int s_interrupts;
static void count_interrupt(void) { s_interrupts++; }

/* Runs GPL in a loop, which adds IR0 * IR1 to MAC1 each time. The loop jumps to the command
 * itself, where interrupts are taken. */
static u32 accumulate(u32 times) {
    u32 sum;
    __asm__ volatile(".set noreorder\n\t"
                     "li $8, 1\n\t"
                     "mtc2 $8, $8\n\t"  /* IR0 */
                     "mtc2 $8, $9\n\t"  /* IR1 */
                     "mtc2 $0, $25\n\t" /* MAC1 */
                     "nop\n\t"
                     "nop\n"
                     "1:\n\t"
                     "cop2 0x01A0003E\n\t"
                     "addiu %1, %1, -1\n\t"
                     "mtc2 $8, $9\n\t"
                     "bnez %1, 1b\n\t"
                     "nop\n\t"
                     "mfc2 %0, $25\n\t"
                     "nop\n\t"
                     ".set reorder"
                     : "=r"(sum), "+r"(times)
                     :
                     : "$8");
    return sum;
}

int main(void) {
    int event = OpenEvent(CLASS_TIMER + TIMER, 2, EVENT_CALLS, count_interrupt);
    EnableEvent(event);
    enable_timer_irq(TIMER);
    init_timer(TIMER, 3001, 0x1001);
    u32 sum = accumulate(TIMES);
    disable_timer_irq(TIMER);
    printf("commands %u of %u, interrupted %d\n", sum, TIMES, s_interrupts > 50);
    return 0;
}
