/* The kernel's device drivers as start-up and the call tables see them. */
#ifndef KERNEL_DEVICES_H
#define KERNEL_DEVICES_H

#include "guest/kernel/kernel.h"

/* Disc drive. disc_start resets it and reads the volume; -> 1 if there is a disc with files. */
IN_ROM int disc_start(void);
IN_ROM int disc_add_device(void);
IN_ROM void disc_install_handlers(void);
IN_ROM void disc_remove_handlers(void);

/* Memory cards. */
IN_ROM int card_add_device(void);

IN_ROM int add_real_console(void);
IN_ROM int add_dummy_console(void);
IN_ROM int reopen_console(void);

/* Library routines that the kernel uses itself. */
IN_ROM u32 text_to_unsigned(const char* text, const char** end, u32 base);
IN_ROM const char* text_find(const char* text, char c);
IN_ROM char* text_copy_within(char* to, const char* from, int count); /* padded with zeros, maybe without an end */
IN_RAM int compare_bytes(const u8* a, const u8* b, u32 count);
IN_ROM int last_error_get(void);

#endif
