/* Entry to and exit from every exception.
 *
 * Software patches the first 0x90 bytes at fixed distances: it replaces the opening, takes the address of the card
 * routine from the call at +0x70 or clears that call, and puts its own call into the four empty words at +0x80. So the
 * order of these instructions and the state they leave are an interface. */
#include "asm.h"

    .set noreorder
    .set noat

    .section .text.handler, "ax"
FUNCTION(exception_handler)
    lw    k0, PROCESS_POINTER(zero)
    nop
    lw    k0, 0(k0)
    nop
    addi  k0, k0, 8
    sw    at, REG(1)(k0)
    sw    v0, REG(2)(k0)
    sw    v1, REG(3)(k0)
    sw    ra, REG(31)(k0)
    mfc0  v0, COP0_CAUSE
    nop
    nop
    nop
    nop

    mfc0  v1, COP0_EPC /* +0x38 */
    sw    a0, REG(4)(k0)
    sw    a1, REG(5)(k0)
    sw    a2, REG(6)(k0)
    sw    a3, REG(7)(k0)
    sw    t0, REG(8)(k0)
    sw    t1, REG(9)(k0)
    sw    t2, REG(10)(k0)
    sw    t3, REG(11)(k0)
    sw    t4, REG(12)(k0)
    sw    t5, REG(13)(k0)
    sw    t6, REG(14)(k0)
    j     save_the_rest
    sw    t7, REG(15)(k0)

call_card_routine: /* +0x70 */
    lui   v0, %hi(early_card_routine)
    addiu v0, v0, %lo(early_card_routine)
    jalr  v0
    nop
    nop /* +0x80 */
    nop
    nop
    nop
    j     run_chains /* +0x90 */
    nop
END(exception_handler)

    .section .text.exception, "ax"
FUNCTION(save_the_rest)
    andi  at, v0, 0x7C
    bnez  at, 1f
    sw    v0, THREAD_CAUSE(k0)
    /* If an interrupt hits a geometry command, the command has already run, but EPC still points to it: skip it. */
    lw    a0, 0(v1)
    lui   a1, 0xFE00
    and   a0, a0, a1
    lui   a1, 0x4A00
    bne   a0, a1, 1f
    nop
    addiu v1, v1, 4
1:  sw    v1, THREAD_EPC(k0)
    mfhi  a0
    mflo  a1
    mfc0  a2, COP0_SR
    sw    a0, THREAD_HI(k0)
    sw    a1, THREAD_LO(k0)
    sw    a2, THREAD_SR(k0)
    sw    s0, REG(16)(k0)
    sw    s1, REG(17)(k0)
    sw    s2, REG(18)(k0)
    sw    s3, REG(19)(k0)
    sw    s4, REG(20)(k0)
    sw    s5, REG(21)(k0)
    sw    s6, REG(22)(k0)
    sw    s7, REG(23)(k0)
    sw    t8, REG(24)(k0)
    sw    t9, REG(25)(k0)
    sw    k1, REG(27)(k0)
    sw    gp, REG(28)(k0)
    sw    sp, REG(29)(k0)
    sw    fp, REG(30)(k0)
    lui   sp, %hi(exception_stack_top)
    j     call_card_routine
    addiu sp, sp, %lo(exception_stack_top)
END(save_the_rest)

/* Leaves the handler. Everything but k0 is loaded from the block of the running thread, which may be another one now. */
FUNCTION(return_from_exception)
    lw    k0, PROCESS_POINTER(zero)
    nop
    lw    k0, 0(k0)
    nop
    addiu k0, k0, 8
    lw    v0, THREAD_HI(k0)
    lw    v1, THREAD_LO(k0)
    lw    a0, THREAD_SR(k0)
    mthi  v0
    mtlo  v1
    srl   a0, a0, 1 /* interrupts stay off until the jump, whatever a program has put into the block */
    sll   a0, a0, 1
    mtc0  a0, COP0_SR
    lw    at, REG(1)(k0)
    lw    v0, REG(2)(k0)
    lw    v1, REG(3)(k0)
    lw    a0, REG(4)(k0)
    lw    a1, REG(5)(k0)
    lw    a2, REG(6)(k0)
    lw    a3, REG(7)(k0)
    lw    t0, REG(8)(k0)
    lw    t1, REG(9)(k0)
    lw    t2, REG(10)(k0)
    lw    t3, REG(11)(k0)
    lw    t4, REG(12)(k0)
    lw    t5, REG(13)(k0)
    lw    t6, REG(14)(k0)
    lw    t7, REG(15)(k0)
    lw    s0, REG(16)(k0)
    lw    s1, REG(17)(k0)
    lw    s2, REG(18)(k0)
    lw    s3, REG(19)(k0)
    lw    s4, REG(20)(k0)
    lw    s5, REG(21)(k0)
    lw    s6, REG(22)(k0)
    lw    s7, REG(23)(k0)
    lw    t8, REG(24)(k0)
    lw    t9, REG(25)(k0)
    lw    k1, REG(27)(k0)
    lw    gp, REG(28)(k0)
    lw    sp, REG(29)(k0)
    lw    fp, REG(30)(k0)
    lw    ra, REG(31)(k0)
    lw    k0, THREAD_EPC(k0)
    nop
    jr    k0
    rfe
END(return_from_exception)

    .text

/* Ends a handler in the normal way: through the exit buffer, as if its setjmp returned 1. */
FUNCTION(leave_exception)
    lui   a0, %hi(exit_buffer)
    lw    a0, %lo(exit_buffer)(a0)
    j     jump_to_buffer
    li    a1, 1
END(leave_exception)

/* int setjmp(buffer): pc, sp, fp, s0-s7, gp. */
FUNCTION(set_jump)
    sw    ra, 0x00(a0)
    sw    sp, 0x04(a0)
    sw    fp, 0x08(a0)
    sw    s0, 0x0C(a0)
    sw    s1, 0x10(a0)
    sw    s2, 0x14(a0)
    sw    s3, 0x18(a0)
    sw    s4, 0x1C(a0)
    sw    s5, 0x20(a0)
    sw    s6, 0x24(a0)
    sw    s7, 0x28(a0)
    sw    gp, 0x2C(a0)
    jr    ra
    move  v0, zero
END(set_jump)

/* longjmp(buffer, value): the value is passed as it is, 0 included. */
FUNCTION(jump_to_buffer)
    lw    ra, 0x00(a0)
    lw    sp, 0x04(a0)
    lw    fp, 0x08(a0)
    lw    s0, 0x0C(a0)
    lw    s1, 0x10(a0)
    lw    s2, 0x14(a0)
    lw    s3, 0x18(a0)
    lw    s4, 0x1C(a0)
    lw    s5, 0x20(a0)
    lw    s6, 0x24(a0)
    lw    s7, 0x28(a0)
    lw    gp, 0x2C(a0)
    jr    ra
    move  v0, a1
END(jump_to_buffer)

/* Checks first whether the exception is the card asking for its next byte. Software takes this function's address from the
 * handler and replaces the test at +0x28 with its own, which returns or continues at +0x3C. */
FUNCTION(early_card_routine)
    lui   v0, %hi(card_exchanging)
    lw    v0, %lo(card_exchanging)(v0)
    nop
    bnez  v0, 1f
    lui   v1, 0x1F80
    jr    ra
    nop
1:  lw    a0, 0x1074(v1)
    nop
    nop
    lw    v0, 0x1070(v1) /* +0x28 */
    nop
    and   v0, v0, a0
    andi  v0, v0, 0x80
    beqz  v0, 2f
    nop                  /* +0x3C */
    j     card_early_interrupt
    nop
2:  jr    ra
    nop
END(early_card_routine)
