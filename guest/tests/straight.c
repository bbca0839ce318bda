/* Code without loops that is twice as long as the instruction cache. Each cache line has to be fetched each time, at every
 * distance after a load. In between are accesses whose time matters: to the scratchpad, a timer and the multiplier. */
#include "guest/lib/kernel.h"

enum { ROUNDS = 300 };

asm(".section .text\n.set push\n.set noreorder\n.set noat\n"
    ".set piece, 0\n"
    "straight: lui $a3, 0x1F80\n"
    "move $v0, $0\n"
    ".rept 280\n"
    "  .set piece, piece + 1\n"
    "  lw $t0, 4 * (piece % 32)($a0)\n"
    "  .rept piece % 7\n"
    "    addiu $t1, $t1, piece\n"
    "  .endr\n"
    "  .if piece % 5 == 0\n"
    "    sw $t1, 4 * (piece % 16)($a3)\n" /* scratchpad */
    "  .endif\n"
    "  .if piece % 11 == 0\n"
    "    lhu $t2, 0x1120($a3)\n" /* timer 2 */
    "    nop\n"
    "    addu $v0, $v0, $t2\n"
    "  .endif\n"
    "  .if piece % 3 == 0\n"
    "    mult $t1, $v0\n"
    "  .endif\n"
    "  sw $t1, 4 * (piece % 31)($a0)\n"
    "  .if piece % 6 == 0\n"
    "    mflo $t3\n"
    "    addu $v0, $v0, $t3\n"
    "  .endif\n"
    "  addu $v0, $v0, $t0\n"
    "  .if piece % 8 == 0\n"
    "    bltz $t0, 1f\n"
    "    xor $t1, $t1, $v0\n"
    "    addiu $t1, $t1, 1\n"
    "    1:\n"
    "  .endif\n"
    ".endr\n"
    "jr $ra\n"
    "nop\n"
    ".set pop\n.section .text\n");
u32 straight(u32* data);

int main(void) {
    static u32 data[32];
    u32 sum = 0;
    for (int i = 0; i < ROUNDS; i++) sum = sum * 31 + straight(data);
    printf("%x\n", sum);
    return 0;
}
