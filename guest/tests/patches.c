/* Tests the ways in which software bypasses the kernel's calls. It finds code through the tables, copies it, calls into it and
 * overwrites it, all at fixed distances. Interrupts must still work after each of them. */
#include "guest/lib/kernel.h"

#include "guest/lib/hardware.h"

enum { HANDLER = 6, CLEAR_PAD = 0x5B, FREE_MEMORY = 0xDF80, GET_CONFIGURATION = 0x9D };
enum { LUI = 0x3C000000, ADDIU = 0x24000000, LW = 0x8C000000, JALR = 9, JR = 8, NOP = 0 };

static u32* s_handler;
static u32* s_pads;

static u32 opcode(u32 word) { return word & 0xFC000000; }
static int is_register_call(u32 word) { return !opcode(word) && (word & 0x3F) == JALR; }

/* Returns the address that is formed by a lui and the next instruction. */
static u32 address_in(const u32* code) { return (code[0] << 16) + (i16)code[1]; }

static void write_call(u32* to, const void* function) {
    to[0] = LUI | 2 << 16 | ((u32)function + 0x8000) >> 16;
    to[1] = ADDIU | 2 << 21 | 2 << 16 | ((u32)function & 0xFFFF);
    to[2] = 2 << 21 | 31 << 11 | JALR;
    to[3] = NOP;
}

static void change(void (*how)(void)) {
    EnterCriticalSection();
    how();
    FlushCache();
    ExitCriticalSection();
}

/* Counts frames with a VBLANK event. Hangs if the interrupt isn't acknowledged. */
static int count_frames(void) {
    int event = OpenEvent(CLASS_VBLANK, 2, EVENT_MARKS, 0), frames = 0;
    EnableEvent(event);
    enable_timer_irq(3);
    for (int i = 0; i < 3; i++) frames += WaitEvent(event);
    disable_timer_irq(3);
    CloseEvent(event);
    return frames;
}

/* ---- The exception handler ---- */

volatile int s_exceptions;
static void count_exception(void) { s_exceptions++; }
static void call_at_every_exception(void) { write_call(s_handler + 0x80 / 4, count_exception); }
static void stop_calling(void) { memset(s_handler + 0x80 / 4, 0, 16); }
static void take_out_card_routine(void) { memset(s_handler + 0x70 / 4, 0, 12); }

/* Replaces the handler's first 14 instructions, as games do. The new ones leave a pointer to the thread's saved
 * registers in k0, and CAUSE in v0. */
static void replace_opening(void) {
    static const u32 opening[14] = {
        0x3C1A0000, 0x8F5A0108, 0x00000000, 0x8F5A0000, 0x00000000, 0x235A0008, 0xAF410004,
        0xAF420008, 0xAF43000C, 0xAF5F007C, 0x40026800, 0x00000000, 0x00000000, 0x00000000,
    };
    memcpy(s_handler, opening, sizeof opening);
}

static void check_handler(void) {
    u32* card = (u32*)address_in(s_handler + 0x70 / 4);
    printf("card routine called %d, in low memory %d\n", is_register_call(s_handler[0x78 / 4]), (u32)card < 0x8000);
    change(call_at_every_exception);
    int frames = count_frames();
    printf("frames %d, exceptions seen %d\n", frames, s_exceptions >= 3);
    change(stop_calling);
    change(take_out_card_routine);
    change(replace_opening);
    s_exceptions = 0;
    printf("frames %d, exceptions seen %d\n", count_frames(), s_exceptions);
}

/* ---- The vector itself ---- */

/* A complete handler of the program's own, which counts frames and doesn't use the kernel. */
extern const u32 own_handler[];
__asm__(".set noreorder\n\t"
        ".set noat\n\t"
        ".globl own_handler\n"
        "own_handler:\n\t"
        "lui $26, %hi(s_exceptions)\n\t"
        "sw $2, %lo(s_saved)($26)\n\t"
        "lw $2, %lo(s_exceptions)($26)\n\t"
        "nop\n\t"
        "addiu $2, $2, 1\n\t"
        "sw $2, %lo(s_exceptions)($26)\n\t"
        "lui $26, 0x1F80\n\t"
        "li $2, ~1\n\t"
        "sw $2, 0x1070($26)\n\t"
        "lui $26, %hi(s_saved)\n\t"
        "lw $2, %lo(s_saved)($26)\n\t"
        "mfc0 $26, $14\n\t"
        "nop\n\t"
        "jr $26\n\t"
        "rfe\n\t"
        ".set at\n\t"
        ".set reorder");
u32 s_saved;

static u32 s_vector[4];
static void put_own_vector(void) {
    enum { J = 0x08000000 };
    volatile u32* vector = (u32*)0x80000080;
    for (int i = 0; i < 4; i++) s_vector[i] = vector[i], vector[i] = NOP;
    vector[0] = J | ((u32)own_handler >> 2 & 0x3FFFFFF);
}
static void put_kernel_vector(void) {
    volatile u32* vector = (u32*)0x80000080;
    for (int i = 0; i < 4; i++) vector[i] = s_vector[i];
}

/* Masks interrupts instead of entering a critical section, whose system calls would end up in the program's own handler. */
static void check_vector(void) {
    put_own_vector();
    FlushCache();
    s_exceptions = 0;
    I_STAT = ~IRQ_VBLANK;
    I_MASK = IRQ_VBLANK;
    while (s_exceptions < 3) {
    }
    I_MASK = 0;
    put_kernel_vector();
    FlushCache();
    printf("own handler: %d, then the kernel's: %d\n", s_exceptions, count_frames());
}

/* ---- Pad code ---- */

static void clear_pad_code(void) {
    static const u16 places[][2] = {{0x3D8, 0x10}, {0x4E0, 0x10}, {0x594, 0x2C}, {0x62C, 0x24}, {0x1988, 4}};
    for (u32 i = 0; i < sizeof places / sizeof *places; i++) memset(s_pads + places[i][0] / 4, 0, places[i][1]);
}

static int s_vblank_left;
static int look_for_vblank(void) {
    if (!(I_STAT & I_MASK & IRQ_VBLANK)) return 0;
    s_vblank_left++;
    I_STAT = ~IRQ_VBLANK;
    return 0;
}

/* Counts the VBLANK interrupts that the pad code leaves unacknowledged: the last chain runs after the pads' chain. */
static int frames_left_by_pads(void) {
    static ChainElement element = {.check = look_for_vblank};
    static u8 buffers[2][0x22];
    s_vblank_left = 0;
    EnterCriticalSection();
    SysDeqIntRP(3, &element);
    SysEnqIntRP(3, &element);
    ExitCriticalSection();
    InitPAD(buffers[0], 0x22, buffers[1], 0x22);
    StartPAD();
    int frames = count_frames();
    StopPAD();
    EnterCriticalSection();
    SysDeqIntRP(3, &element);
    ExitCriticalSection();
    return frames == 3 ? s_vblank_left : -1;
}

static void check_pads(void) {
    void (*polling_on)(void) = (void (*)(void))(s_pads + 0x884 / 4);
    void (*polling_off)(void) = (void (*)(void))(s_pads + 0x894 / 4);
    void (*set_output)(const u8*, int, const u8*, int) = (void (*)(const u8*, int, const u8*, int))(s_pads + 0x7A0 / 4);
    static u8 motors[2];
    set_output(motors, 2, motors, 2);
    polling_on();
    polling_off();
    printf("left by the pads: %d", frames_left_by_pads());
    change(clear_pad_code);
    printf(", by cleared pads: %d\n", frames_left_by_pads());
}

/* ---- The stack top and the counts in front of it ---- */

static void check_configuration(void) {
    const u32* code = ((u32**)0x200)[GET_CONFIGURATION];
    u32 events, threads, stack;
    GetConf(&events, &threads, &stack);
    const u32* place = (const u32*)address_in(code);
    printf("lui %d, lw %d: ", opcode(code[0]) == LUI, opcode(code[1]) == LW);
    printf("stack %d, events %d, threads %d\n", place[0] == stack, place[-1] == events, place[-2] == threads);
}

/* ---- The program's own code ---- */

/* This is compiled to "jr ra; li v0, 1". */
static __attribute__((noipa)) int get_number(void) { return 1; }

static int change_number(int number) {
    ((u32*)get_number)[1] = ADDIU | 2 << 16 | number;
    FlushCache();
    return get_number();
}

static void check_own_code(void) {
    printf("changed before it first runs: %d", change_number(7)); /* separate, because the order of the calls matters */
    printf(", afterwards: %d\n", change_number(9));
}

int main(void) {
    s_handler = (u32*)GetC0Table()[HANDLER];
    s_pads = (u32*)GetB0Table()[CLEAR_PAD];
    check_configuration();
    check_handler();
    check_vector();
    check_pads();
    check_own_code();
    return 0;
}
