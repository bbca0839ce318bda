/* The first instructions of a program. The result of main is returned to the kernel as the exit code. */
    .set noreorder

    .section .text.start, "ax"
    .globl _start
    .type _start, @function
_start:
    la    $8, bss_start
    la    $9, bss_end
1:  sltu  $10, $8, $9
    beqz  $10, 2f
    nop
    sw    $0, 0($8)
    b     1b
    addiu $8, $8, 4
2:  la    $28, _gp
    j     main
    nop
    .size _start, . - _start
