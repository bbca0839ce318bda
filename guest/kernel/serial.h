/* The serial port that pads and memory cards share. This code is resident, because interrupts drive it. */
#ifndef KERNEL_SERIAL_H
#define KERNEL_SERIAL_H

#include "guest/kernel/kernel.h"

/* Selects port 0 or 1 and prepares it. -1 deselects both. */
void serial_select(int port);

/* Sends one byte. Returns the answer, or -1 if `more` is set and the device doesn't ask for another byte. */
int serial_exchange(int byte, int more);

void serial_acknowledge(void);

/* Part of the pad patches: acknowledges the VBLANK interrupt unless a program keeps it for itself. */
void pad_acknowledge_vblank(void);
extern int pad_clears_vblank; /* set by the call ChangeClearPAD */
/* Software may change this switch, which it looks for at a fixed place. */
extern int pad_polling;
void pad_set_output(const u8* first, u32 first_size, const u8* second, u32 second_size);

/* ---- Cards, one 128-byte sector at a time ---- */

enum { CARD_SECTOR_BYTES = 128, CARD_SECTORS = 0x400 };
enum { CARD_READY = 1, CARD_READING = 2, CARD_WRITING = 4, CARD_ASKING = 8, CARD_NO_ANSWER = 0x11, CARD_FAILED = 0x21 };

typedef struct CardRequest {
    u8 command; /* 'R' read, 'W' write, 'S' status only, 0 none */
    u8 port;    /* 0 or 0x10, plus 1 to 3 on a multitap */
    u16 sector;
    u8* buffer;
    u8 accept_new; /* set if an exchanged card isn't an error */
    /* Called from the interrupt, with the event spec that says how the exchange ended. */
    void (*done)(u32 spec, u32 port);
} CardRequest;

/* Submits a request to its slot. The exchange starts at the next VBLANK, but `done` may be called before this function returns.
 * Returns 0 if the slot is busy or cards are off, else 1. */
int card_request(const CardRequest* request);
int card_status(int slot);
void card_vblank(void);
void card_port_start(void);
void card_port_stop(void);
void pad_serve_vblank(void);
extern int card_started;

#endif
