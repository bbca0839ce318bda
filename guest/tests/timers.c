/* Tests the root counters, the length of a frame, and its blanks. */
#include "guest/lib/kernel.h"

#include "guest/lib/hardware.h"

static volatile int s_calls;
static void count_call(void) { s_calls++; }

static int about(int value, int wanted, int tolerance) { return value >= wanted - tolerance && value <= wanted + tolerance; }

static void wait_frame(int event) {
    TestEvent(event);
    WaitEvent(event);
}

/* Measures one frame with timer 1, which counts lines, and timer 2, which counts units of 8 cycles. */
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

/* Counts sixteen interrupts that are 10,000 cycles apart. Here, timers are named by their event class. */
static void check_interrupts(void) {
    int event = OpenEvent(CLASS_TIMER + 2, 2, EVENT_CALLS, count_call);
    EnableEvent(event);
    enable_timer_irq(CLASS_TIMER + 2);
    TIMER_MODE(1) = TIMER_CLOCK;
    init_timer(CLASS_TIMER + 2, 10000, 0x1001);
    while (s_calls < 16) {
    }
    int lines = get_timer(CLASS_TIMER + 1);
    TIMER_MODE(2) = 0;
    disable_timer_irq(2);
    CloseEvent(event);
    printf("interrupts %d, lines %d\n", s_calls, about(lines, 16 * 10000 / 2146, 2));
}

/* Tests a timer that interrupts only once. Writing back the value of its mode register arms it again. */
static void check_once(void) {
    enum { CYCLES = 2000, TOO_LONG = 10000 };
    int interrupts = 0;
    TIMER_TARGET(2) = CYCLES;
    TIMER_MODE(2) = TIMER_RESET_AT_TARGET | TIMER_IRQ_AT_TARGET;
    for (int round = 0; round < 3; round++) {
        I_STAT = ~(u32)IRQ_TIMER2;
        TIMER_MODE(2) = TIMER_MODE(2);
        for (int i = 0; i < TOO_LONG && !(I_STAT & IRQ_TIMER2); i++) {
        }
        interrupts += (I_STAT & IRQ_TIMER2) != 0;
    }
    printf("once %d\n", interrupts);
}

/* Tests the mode register's flag for a reached target, which stays set until the register is read. */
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

/* ---- Timers that follow the beam ---- */

enum { PAUSE_IN_BLANK = 1, RESTART_AT_BLANK = 3, COUNT_IN_BLANK = 5, START_AT_BLANK = 7 };

/* Returns the highest line count that timer 1 shows in a frame. */
static int most_lines(int event, int mode) {
    wait_frame(event);
    TIMER_MODE(1) = TIMER_CLOCK | mode;
    int most = 0;
    while (!TestEvent(event)) {
        int lines = get_timer(1);
        if (lines > most) most = lines;
    }
    return most;
}

static void check_vertical_blank(void) {
    int event = OpenEvent(CLASS_VBLANK, 2, EVENT_MARKS, 0);
    EnableEvent(event);
    enable_timer_irq(3);
    int frame = most_lines(event, RESTART_AT_BLANK), next = get_timer(1);
    int picture = most_lines(event, PAUSE_IN_BLANK), waiting = most_lines(event, START_AT_BLANK), begun = get_timer(1);
    disable_timer_irq(3);
    CloseEvent(event);
    printf("frame %d, next %d, picture %d, ", about(frame, 262, 1), about(next, 0, 1), about(picture, 240, 2));
    printf("waiting %d, begun %d\n", waiting, about(begun, 0, 1));
}

/* Tests that timer 0 synchronizes with lines, not with frames. Timer 2 has nothing to synchronize with, so it stops or runs. */
static void check_lines(void) {
    enum { TIME = 40000 };
    TIMER_MODE(0) = PAUSE_IN_BLANK;
    TIMER_MODE(2) = PAUSE_IN_BLANK;
    TIMER_MODE(1) = 0;
    while (get_timer(1) < TIME) {
    }
    int in_picture = get_timer(0), standing = get_timer(2), most = 0;
    TIMER_MODE(0) = COUNT_IN_BLANK;
    TIMER_MODE(2) = RESTART_AT_BLANK;
    while (get_timer(2) < TIME) {
        int count = get_timer(0);
        if (count > most) most = count;
    }
    printf("in pictures %d, in a blank %d, standing %d\n", about(in_picture, TIME * 3 / 4, TIME / 20),
           about(most, 2146 / 4, 50), standing);
}

int main(void) {
    check_frame();
    check_interrupts();
    check_once();
    check_target();
    check_vertical_blank();
    check_lines();
    return 0;
}
