/* The disc drive. Sequences of commands are driven by its interrupts or, while a program handles those itself, by polling. */
#ifndef KERNEL_DISC_H
#define KERNEL_DISC_H

#include "guest/kernel/devices.h"

enum { DISC_SECTOR = 0x800 };

/* Reads whole sectors and waits for them. Returns 1 on success, else 0. The head may still be coming to
 * rest afterwards: see disc_settle. */
int disc_read(u32 sector, u32 count, void* to);

/* Waits until the drive has sent all its answers, so that a program finds it idle. */
void disc_settle(void);

/* Returns the drive's status byte, or -1 if no drive answers. */
int disc_status_wait(void);
/* Stores the status of the last answer, and the code of the last error. Either pointer may be null. */
void disc_last_error(u32* status, u32* code);
enum { DISC_STATUS_LID_OPEN = 0x10 };

/* Resets the drive. Returns 0 if there is no drive, or no disc in it. */
int disc_reset(void);

#endif
