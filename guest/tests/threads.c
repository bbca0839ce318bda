/* Tests threads that hand over to each other, and threads that an interrupt switches between. */
#include "guest/lib/kernel.h"

#include "guest/lib/hardware.h"

typedef struct Thread {
    u32 status, type, registers[32], epc, hi, lo, sr, cause, unused[9];
} Thread;

#define PROCESS (*(Thread***)0xA0000108)
#define THREADS (*(Thread**)0xA0000110)

enum { STACK_WORDS = 512, MAIN_THREAD = 0xFF000000, INTERRUPTS_ON_AFTER_RETURN = 0x40000404 };
static u32 s_stacks[2][STACK_WORDS];
static int s_first, s_second;

static u32 global_pointer(void) {
    u32 gp;
    __asm__("move %0, $28" : "=r"(gp));
    return gp;
}

static int start(int number, void (*function)(void)) {
    int thread = OpenTh(function, (u32)&s_stacks[number][STACK_WORDS - 8], global_pointer());
    THREADS[thread & 0xFF].sr = INTERRUPTS_ON_AFTER_RETURN;
    return thread;
}

/* ---- Handing over ---- */

static int mix(int value, int turn) { return value * 31 + turn; }

static void first(void) {
    int local = 1;
    for (int turn = 0;; turn++) {
        printf("first %d: %d\n", turn, local);
        local = mix(local, turn);
        ChangeTh(s_second);
    }
}

static void second(void) {
    int local = 2;
    for (int turn = 0;; turn++) {
        printf("second %d: %d\n", turn, local);
        local = mix(local, turn);
        ChangeTh(MAIN_THREAD);
    }
}

/* ---- Blocks that aren't in the kernel's table ---- */

static Thread s_own, *s_left;

static void change_to(Thread* thread) {
    register u32 function __asm__("$4") = 3;
    register Thread* next __asm__("$5") = thread;
    __asm__ volatile("syscall" : : "r"(function), "r"(next) : "$2", "memory");
}

static void run_in_own_block(void) {
    printf("in a block of my own: %d\n", *PROCESS == &s_own);
    change_to(s_left);
}

static void check_own_block(void) {
    s_left = *PROCESS;
    s_own = (Thread){.status = 0x4000, .epc = (u32)run_in_own_block, .sr = INTERRUPTS_ON_AFTER_RETURN};
    s_own.registers[28] = global_pointer();
    s_own.registers[29] = (u32)&s_stacks[0][STACK_WORDS - 8];
    change_to(&s_own);
    printf("and back: %d\n", *PROCESS == s_left);
}

/* ---- Switched by an interrupt ---- */

static volatile u32 s_counts[2];
static volatile int s_frames;

static void count_for_ever(void) {
    for (;;) s_counts[1]++;
}

static int switch_at_vblank(void) {
    if (!(I_STAT & I_MASK & IRQ_VBLANK)) return 0;
    I_STAT = ~IRQ_VBLANK;
    s_frames++;
    *PROCESS = *PROCESS == &THREADS[0] ? &THREADS[s_second & 0xFF] : &THREADS[0];
    return 0;
}

static void check_switching(void) {
    static ChainElement element = {.check = switch_at_vblank};
    s_second = start(1, count_for_ever);
    EnterCriticalSection();
    SysEnqIntRP(1, &element);
    I_STAT = ~IRQ_VBLANK;
    I_MASK |= IRQ_VBLANK;
    ExitCriticalSection();
    while (s_frames < 6) s_counts[0]++;
    EnterCriticalSection();
    I_MASK &= ~IRQ_VBLANK;
    SysDeqIntRP(1, &element);
    ExitCriticalSection();
    int fair = s_counts[0] > 1000 && s_counts[1] > 1000;
    printf("both counted: %d, frames %d\n", fair, s_frames);
    CloseTh(s_second);
}

int main(void) {
    s_first = start(0, first);
    s_second = start(1, second);
    for (int turn = 0; turn < 3; turn++) {
        int result = ChangeTh(s_first);
        printf("main %d: %d\n", turn, result);
    }
    CloseTh(s_first);
    CloseTh(s_second);

    int opened = 0, threads[8];
    while (opened < 8 && (threads[opened] = OpenTh(first, 0, 0)) != -1) opened++;
    printf("room for %d\n", opened);
    while (opened) CloseTh(threads[--opened]);

    check_own_block();
    check_switching();
    return 0;
}
