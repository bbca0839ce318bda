/* The start of the ROM: reset, the facts at 0xBFC00100, and the exception vector for the time before RAM is set up. */
#include "asm.h"

    .set noreorder
    .set noat

    .macro store_io address, value
    li    t1, \value
    lui   t0, (\address + 0x8000) >> 16
    sw    t1, ((\address & 0xFFFF) ^ 0x8000) - 0x8000(t0)
    .endm

    .section .text.reset, "ax"
FUNCTION(reset)
    store_io 0x1F801010, 0x0013243F /* ROM delay and size first: everything is fetched from there */
    store_io 0x1F801060, 0x00000B88 /* RAM size */
    b     set_up_memory
    nop
END(reset)

    .org  0x100
    .word 0x20250101 /* date, BCD */
    .word 3          /* console type */
    .asciz "System kernel, version 1.0"
    .org  0x180
FUNCTION(early_exception)
    b     early_exception
    nop
END(early_exception)

/* RAM isn't cleared at reset, and code in ROM runs slowly, so memory is copied and cleared eight words at a time. */
FUNCTION(set_up_memory)
    store_io 0x1F801020, 0x00031125 /* common delay */
    store_io 0x1F801000, 0x1F000000 /* expansion 1 and 2: addresses, then delays and sizes of each device */
    store_io 0x1F801004, 0x1F802000
    store_io 0x1F801008, 0x0013243F
    store_io 0x1F801014, 0x200931E1
    store_io 0x1F801018, 0x00020843
    store_io 0x1F80100C, 0x00003022
    store_io 0x1F80101C, 0x00070777
    store_io 0xFFFE0130, 0x0001E988 /* instruction cache and scratchpad on */
    store_io 0x1F801074, 0 /* no interrupts yet */
    store_io 0x1F801070, 0
    mtc0  zero, $7 /* debug control, then the breakpoint registers */
    mtc0  zero, $3
    mtc0  zero, $5
    mtc0  zero, $6
    mtc0  zero, $9
    mtc0  zero, $11
    mtc0  zero, COP0_CAUSE
    lui   t0, 0x4000 /* geometry engine on, interrupts off */
    mtc0  t0, COP0_SR

    la    a0, kernel_image
    la    a1, kernel_start
    la    a2, kernel_end
    bal   copy_words
    nop
    la    a0, shell_image
    la    a1, shell_start
    la    a2, shell_end
    bal   copy_words
    nop

    la    a1, variables_start
    la    a2, variables_end
1:  sw    zero, 0x00(a1)
    sw    zero, 0x04(a1)
    sw    zero, 0x08(a1)
    sw    zero, 0x0C(a1)
    sw    zero, 0x10(a1)
    sw    zero, 0x14(a1)
    sw    zero, 0x18(a1)
    addiu a1, a1, 32
    sltu  t0, a1, a2
    bnez  t0, 1b
    sw    zero, -4(a1)

    la    sp, 0x801FFF00
    move  fp, sp
    move  gp, zero
    la    t0, kernel_main
    jr    t0
    move  ra, zero
END(set_up_memory)

/* Copies from a0 to a1 until a1 reaches a2, 32 bytes per iteration. */
FUNCTION(copy_words)
    lw    t0, 0x00(a0)
    lw    t1, 0x04(a0)
    lw    t2, 0x08(a0)
    lw    t3, 0x0C(a0)
    lw    t4, 0x10(a0)
    lw    t5, 0x14(a0)
    lw    t6, 0x18(a0)
    lw    t7, 0x1C(a0)
    sw    t0, 0x00(a1)
    sw    t1, 0x04(a1)
    sw    t2, 0x08(a1)
    sw    t3, 0x0C(a1)
    sw    t4, 0x10(a1)
    sw    t5, 0x14(a1)
    sw    t6, 0x18(a1)
    sw    t7, 0x1C(a1)
    addiu a1, a1, 32
    sltu  t0, a1, a2
    bnez  t0, copy_words
    addiu a0, a0, 32
    jr    ra
    nop
END(copy_words)
