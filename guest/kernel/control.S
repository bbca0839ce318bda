/* Starts and ends programs, and does what has to be done in machine code around them. Runs from ROM. */
#include "asm.h"

    .set noreorder
    .set noat

    .section .text.control, "ax"

/* int Exec(header, argument 1, argument 2). Header offsets: 00 pc, 04 gp, 18 BSS and its size, 20 stack and offset,
 * 28 the caller's sp, fp, gp, ra, s0. */
FUNCTION(run_program)
    sw    sp, 0x28(a0)
    sw    fp, 0x2C(a0)
    sw    gp, 0x30(a0)
    sw    ra, 0x34(a0)
    sw    s0, 0x38(a0)
    move  s0, a0
    lw    t0, 0x18(a0)
    lw    t1, 0x1C(a0)
    nop
    blez  t1, 2f
    addu  t1, t1, t0
1:  addiu t0, t0, 4
    sltu  t2, t0, t1
    bnez  t2, 1b
    sw    zero, -4(t0)
2:  lw    t0, 0x20(a0)
    lw    t1, 0x24(a0)
    beqz  t0, 3f
    lw    gp, 0x04(a0)
    addu  sp, t0, t1
    move  fp, sp
3:  lw    t0, 0x00(a0)
    move  a0, a1
    jalr  t0
    move  a1, a2
    lui   t0, %hi(program_result)
    sw    v0, %lo(program_result)(t0)
    lw    sp, 0x28(s0)
    lw    fp, 0x2C(s0)
    lw    gp, 0x30(s0)
    lw    ra, 0x34(s0)
    lw    s0, 0x38(s0)
    jr    ra
    li    v0, 1
END(run_program)

/* Every program ends at program_ended, with its exit code in v0, whether it returns, calls exit, or is ended by the kernel. */
FUNCTION(end_program)
    move  v0, a0
END(end_program)
FUNCTION(program_ended)
    b     program_ended
    nop
END(program_ended)

/* Called once at start-up, right before the boot file is loaded, when everything that a program needs is ready. */
FUNCTION(boot_file_step)
    jr    ra
    nop
END(boot_file_step)

/* GetConf(*events, *threads, *stack). Software reads the address of the stack top from the first two instructions, and finds
 * the counts in front of it. */
FUNCTION(get_configuration)
    lui   t0, %hi(configuration + 8)
    lw    t1, %lo(configuration + 8)(t0)
    lui   t0, %hi(configuration)
    lw    t2, %lo(configuration + 4)(t0)
    lw    t3, %lo(configuration)(t0)
    sw    t1, 0(a2)
    sw    t2, 0(a0)
    jr    ra
    sw    t3, 0(a1)
END(get_configuration)

/* Drops every line of the instruction cache. With the cache isolated, stores reach its tags instead of memory, so this
 * must run uncached and without interrupts. */
FUNCTION(flush_cache)
    mfc0  t0, COP0_SR
    lui   t1, 0xFFFE
    lw    t2, 0x0130(t1)
    li    t3, 0x804 /* cache on, tag test */
    mtc0  zero, COP0_SR
    nop
    nop
    sw    t3, 0x0130(t1)
    lui   t3, 1 /* isolate */
    mtc0  t3, COP0_SR
    nop
    nop
    move  t4, zero
    li    t5, 0x1000
1:  sw    zero, 0x00(t4)
    sw    zero, 0x10(t4)
    sw    zero, 0x20(t4)
    sw    zero, 0x30(t4)
    sw    zero, 0x40(t4)
    sw    zero, 0x50(t4)
    sw    zero, 0x60(t4)
    addiu t4, t4, 0x80
    bne   t4, t5, 1b
    sw    zero, -0x10(t4)
    mtc0  zero, COP0_SR
    nop
    nop
    sw    t2, 0x0130(t1)
    mtc0  t0, COP0_SR
    nop
    jr    ra
    nop
END(flush_cache)
