/* Pad code at fixed distances from call B5B. Much software finds that call through table B and, counting from there,
 * calls three of these functions and overwrites the gaps between them. Nothing else may lie here. */
#include "asm.h"

    .set noreorder
    .set noat

    .section .pad_patches, "ax"
pad_patches:

/* ChangeClearPAD(flag) */
FUNCTION(pad_clear_vblank)
    lui   t0, %hi(pad_clears_vblank)
    jr    ra
    sw    a0, %lo(pad_clears_vblank)(t0)
END(pad_clear_vblank)

/* Software may change a limit on the bytes sent to pads at +0x3D8 and +0x4E0, and error handling at +0x594. This kernel has
 * neither. */

    .org  0x62C
/* Acknowledges VBLANK. Software that wants to see VBLANK itself clears the first nine words,
 * and then nothing is acknowledged. */
FUNCTION(pad_acknowledge_vblank)
    lui   t0, %hi(pad_clears_vblank)
    lw    t0, %lo(pad_clears_vblank)(t0)
    nop
    beqz  t0, 1f
    lui   t1, 0x1F80
    li    t0, ~1
    sw    t0, 0x1070(t1)
    nop
    nop
1:  jr    ra /* +0x650 */
    nop
END(pad_acknowledge_vblank)

    .org  0x7A0
FUNCTION(pad_set_output_patch)
    j     pad_set_output
    nop
END(pad_set_output_patch)

    .org  0x884
FUNCTION(pad_polling_on)
    lui   t0, %hi(pad_polling)
    li    t1, 1
    jr    ra
    sw    t1, %lo(pad_polling)(t0)
END(pad_polling_on)

    .org  0x894
FUNCTION(pad_polling_off)
    lui   t0, %hi(pad_polling)
    jr    ra
    sw    zero, %lo(pad_polling)(t0)
END(pad_polling_off)

/* The places at +0x9C8 and +0x1988 are empty. Software that wants to slow the port down copies and replaces what is there. */
    .org  0x1990
