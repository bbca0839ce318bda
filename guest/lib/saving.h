/* Helpers for programs that save. They let the kernel read pads and cards in every frame. */
#ifndef GUEST_SAVING_H
#define GUEST_SAVING_H

#include "guest/lib/kernel.h"

static volatile u8 s_pads[2][0x22]; /* state, type, and buttons, whose bits are 0 while pressed */

static void start_pads_and_cards(void) {
    InitPAD((void*)s_pads[0], sizeof s_pads[0], (void*)s_pads[1], sizeof s_pads[1]);
    StartPAD();
    InitCARD(1);
    StartCARD();
    _bu_init();
}

#endif
