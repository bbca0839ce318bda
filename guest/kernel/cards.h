/* The file layer of memory cards, which is built on accesses to single sectors. */
#ifndef KERNEL_CARDS_H
#define KERNEL_CARDS_H

#include "guest/kernel/devices.h"
#include "guest/kernel/serial.h"

/* Discards the directory in memory, because the card was removed, exchanged or written to without the file layer. */
void card_directory_forget(u32 port);

#endif
