/* Call vectors: software jumps to 0xA0, 0xB0 or 0xC0 with the function number in t1. */
#include "asm.h"

    .set noreorder
    .set noat

    .section .text.calls, "ax"
FUNCTION(call_a)
    sll   t0, t1, 2
    lw    t0, %lo(table_a)(t0)
    nop
    jr    t0
    nop
END(call_a)

FUNCTION(call_b)
    sll   t0, t1, 2
    lw    t0, %lo(table_b)(t0)
    nop
    jr    t0
    nop
END(call_b)

FUNCTION(call_c)
    sll   t0, t1, 2
    lw    t0, %lo(table_c)(t0)
    nop
    jr    t0
    nop
END(call_c)

FUNCTION(return_zero)
    jr    ra
    move  v0, zero
END(return_zero)

FUNCTION(hang)
    b     hang
    nop
END(hang)

/* Console text always goes through call B0:3D, even if a program prints through table A. */
FUNCTION(console_put)
    li    t2, 0xB0
    jr    t2
    li    t1, 0x3D
END(console_put)

/* int ChangeTh(handle). Sets the result before the switch, because a thread may be resumed right after the call. */
FUNCTION(change_thread)
    andi  a0, a0, 0xFFFF
    sll   a1, a0, 1
    addu  a1, a1, a0
    sll   a1, a1, 6 /* a thread block has 0xC0 bytes */
    lw    a0, 0x110(zero)
    li    v0, 1
    addu  a1, a1, a0
    li    a0, 3
    syscall
    jr    ra
    nop
END(change_thread)

/* The code at the vectors. The words at 0x80 are copied to 0 as well. */
    .section .rodata.vectors, "a"
    .globl exception_vector, call_vectors
exception_vector:
    lui   k0, %hi(exception_handler)
    addiu k0, k0, %lo(exception_handler)
    jr    k0
    nop
call_vectors:
    addiu t0, zero, %lo(call_a)
    jr    t0
    nop
    nop
    addiu t0, zero, %lo(call_b)
    jr    t0
    nop
    nop
    addiu t0, zero, %lo(call_c)
    jr    t0
    nop
    nop
