/* Functions of the kernel's device drivers that start-up and the call tables use, and some library routines. */
#ifndef KERNEL_DEVICES_H
#define KERNEL_DEVICES_H

#include "guest/kernel/kernel.h"

/* Disc drive. disc_start resets it and reads the volume. Returns 1 if there is a disc with files. */
int disc_start(void);
int disc_add_device(void);
void disc_install_handlers(void);
void disc_remove_handlers(void);

/* Memory cards. */
int card_add_device(void);

int add_real_console(void);
int add_dummy_console(void);
int reopen_console(void);

/* Library routines that the kernel uses itself. */
u32 text_to_unsigned(const char* text, const char** end, u32 base);
const char* text_find(const char* text, char c);
/* Pads the copy with zeros. If the text fills `to`, the copy isn't terminated. */
char* text_copy_within(char* to, const char* from, int count);
int compare_bytes(const u8* a, const u8* b, u32 count);
int last_error_get(void);

#endif
