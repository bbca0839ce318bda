/* Root counters and the length of a frame. */
#include "guest/lib/kernel.h"

#include "guest/lib/hardware.h"

static volatile int s_calls;
static void count_call(void) { s_calls++; }

static int about(int value, int wanted, int tolerance) { return value >= wanted - tolerance && value <= wanted + tolerance; }

static void wait_frame(int event) {
    TestEvent(event);
    WaitEvent(event);
}

/* One frame by each of the counters. */
static void check_frame(void) {
    int event = OpenEvent(CLASS_VBLANK, 2, EVENT_MARKS, 0);
    EnableEvent(event);
    enable_timer_irq(3);
    wait_frame(event);
    TIMER_MODE(1) = TIMER_CLOCK;
    TIMER_MODE(2) = TIMER_CLOCK_DIV8;
    wait_frame(event);
    int lines = get_timer(1), eighths = TIMER_COUNT(2) & 0xFFFF;
    disable_timer_irq(3);
    CloseEvent(event);
    printf("lines %d, cycles %d\n", about(lines, 263, 2), about(eighths, 564480 / 8 - 65536, 200));
}

/* Sixteen interrupts, 10,000 cycles apart. */
static void check_interrupts(void) {
    int event = OpenEvent(CLASS_TIMER + 2, 2, EVENT_CALLS, count_call);
    EnableEvent(event);
    enable_timer_irq(2);
    TIMER_MODE(1) = TIMER_CLOCK;
    init_timer(2, 10000, 0x1001);
    while (s_calls < 16) {
    }
    int lines = get_timer(1);
    TIMER_MODE(2) = 0;
    disable_timer_irq(2);
    CloseEvent(event);
    printf("interrupts %d, lines %d\n", s_calls, about(lines, 16 * 10000 / 2146, 2));
}

/* The mode register remembers that the target was reached until it is read. */
static void check_target(void) {
    TIMER_MODE(0) = 0;
    TIMER_TARGET(0) = 500;
    TIMER_MODE(0) = TIMER_RESET_AT_TARGET;
    int before = TIMER_MODE(0) & TIMER_REACHED_TARGET, highest = 0;
    for (int i = 0; i < 300; i++) {
        int count = TIMER_COUNT(0) & 0xFFFF;
        if (count > highest) highest = count;
    }
    int reached = TIMER_MODE(0) & TIMER_REACHED_TARGET;
    printf("before %d, reached %d, below target %d\n", before != 0, reached != 0, highest <= 500);
}

int main(void) {
    check_frame();
    check_interrupts();
    check_target();
    return 0;
}
