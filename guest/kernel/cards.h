/* Memory cards above the single sector. */
#ifndef KERNEL_CARDS_H
#define KERNEL_CARDS_H

#include "guest/kernel/devices.h"
#include "guest/kernel/serial.h"

/* The directory in memory no longer counts: the card was taken out, changed or written past the file layer. */
void card_directory_forget(u32 port);

#endif
