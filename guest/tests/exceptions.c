/* Tests which handlers get to see an exception, and in which order. */
#include "guest/lib/kernel.h"

#include "guest/lib/hardware.h"

typedef struct Thread {
    u32 status, type, registers[32], epc, hi, lo, sr, cause, unused[9];
} Thread;
#define THREAD (***(Thread***)0xA0000108)

enum { EXCEPTION_CLASS = 0xF0000010 };

static char s_seen[64];
static int s_length;
static void note(char c) {
    if (s_length < (int)sizeof s_seen - 1) s_seen[s_length++] = c;
}

static void report(const char* what) {
    s_seen[s_length] = 0;
    printf("%s: %s\n", what, s_seen);
    s_length = 0;
}

/* ---- VBLANK through the chains ---- */

static volatile int s_frames;

static int is_vblank(void) { return (I_STAT & I_MASK & IRQ_VBLANK) != 0; }
static int check_front(void) {
    if (is_vblank()) note('1');
    return is_vblank() * 5;
}
static void act_front(int found) { note('0' + found); }
static int check_pads(void) {
    if (is_vblank()) note('2');
    return 0;
}
static int check_default(void) {
    if (is_vblank()) note('3');
    return 0;
}

static JumpBuffer s_exit;
static u32 s_exit_stack[256];

static void leave(void) {
    note('x');
    if (is_vblank()) {
        I_STAT = ~IRQ_VBLANK;
        s_frames++;
    }
    ReturnFromException();
}

static void wait_frames(int count) {
    s_frames = 0;
    I_STAT = ~IRQ_VBLANK;
    I_MASK = IRQ_VBLANK;
    while (s_frames < count) {
    }
    I_MASK = 0;
}

static void check_chains(void) {
    static ChainElement front = {.check = check_front, .act = act_front}, pads = {.check = check_pads},
                        last = {.check = check_default};
    EnterCriticalSection();
    SysEnqIntRP(0, &front);
    SysEnqIntRP(2, &pads);
    SysEnqIntRP(3, &last);
    int old = ChangeClearRCnt(3, 0);
    s_exit.pc = (u32)leave;
    s_exit.sp = (u32)&s_exit_stack[250];
    HookEntryInt(&s_exit);
    ExitCriticalSection();
    wait_frames(2);
    report("chains and exit");

    EnterCriticalSection();
    SysDeqIntRP(0, &front);
    SysDeqIntRP(2, &pads);
    SysDeqIntRP(3, &last);
    ExitCriticalSection();
    wait_frames(2);
    report("exit alone");

    ResetEntryInt();
    ChangeClearRCnt(3, old);
    printf("cleared by the kernel before: %d\n", old);
}

/* ---- System calls and faults ---- */

static void unknown_call(void) { note('s'); }

static void fault(void) {
    note('f');
    THREAD.registers[2] = THREAD.cause >> 2 & 31;
    THREAD.epc += 4;
    ReturnFromException();
}

static u32 system_call(u32 number) {
    register u32 a0 __asm__("$4") = number;
    register u32 v0 __asm__("$2") = 77;
    __asm__ volatile("syscall" : "+r"(v0) : "r"(a0) : "memory");
    return v0;
}

static u32 load_from(u32 address) {
    register u32 v0 __asm__("$2") = 0;
    __asm__ volatile(".set noreorder\n\tlw $2, 0(%1)\n\tnop\n\tnop\n\t.set reorder" : "+r"(v0) : "r"(address) : "memory");
    return v0;
}

/* ---- The kernel's last resort, replaced ---- */

static u32 s_code;
static void last_resort(void) {
    enum { FETCH_ERROR = 6 };
    s_code = THREAD.cause >> 2 & 31;
    THREAD.epc = s_code == FETCH_ERROR ? THREAD.registers[31] : THREAD.epc + 4;
}

static void run_word(u32 word) {
    static u32 code[3] = {0, 0x03E00008}; /* jr ra */
    code[0] = word;
    FlushCache();
    ((void (*)(void))code)();
}

/* An invalid instruction at the start of a cache line that hasn't been fetched yet. */
__asm__(".set noreorder\n.balign 16\n"
        "in_new_line: j 1f\n nop\n nop\n nop\n"
        "1: .word 0x7C000000\n jr $31\n nop\n"
        ".set reorder\n");
extern void in_new_line(void);

static void check_faults(void) {
    enum { LAST_RESORT = 0x40, BREAK = 13, NO_INSTRUCTION = 0x7C000000, COPROCESSOR_3 = 0x4C000000, LW_FROM_1 = 0x8C020001 };
    static const u32 words[] = {BREAK, NO_INSTRUCTION, COPROCESSOR_3, LW_FROM_1};
    void (**table_a)(void) = (void (**)(void))0xA0000200;
    void (*kernels)(void) = table_a[LAST_RESORT];
    table_a[LAST_RESORT] = last_resort;
    printf("faults:");
    for (u32 i = 0; i < sizeof words / sizeof *words; i++) {
        run_word(words[i]);
        printf(" %u", s_code);
    }
    in_new_line();
    printf(" %u", s_code);
    ((void (*)(void))0x1F800000)();
    printf(", code in the scratchpad: %u\n", s_code);
    table_a[LAST_RESORT] = kernels;
}

int main(void) {
    check_chains();
    check_faults();

    int on = EnterCriticalSection(), off = EnterCriticalSection();
    ExitCriticalSection();
    printf("critical section: %d %d\n", on, off);

    EnableEvent(OpenEvent(EXCEPTION_CLASS, 0x4000, EVENT_CALLS, unknown_call));
    EnableEvent(OpenEvent(EXCEPTION_CLASS, 0x1000, EVENT_CALLS, fault));
    printf("system call 0: %u\n", system_call(0));
    printf("system call 9: %u\n", system_call(9));
    report("unknown");
    printf("unaligned load: exception %u\n", load_from((u32)s_seen | 1));
    report("fault");
    return 0;
}
