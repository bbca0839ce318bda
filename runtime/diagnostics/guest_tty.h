// The guest's console, which receives everything that programs print through the kernel. The text is kept for diagnostics, and
// logged line by line.
#pragma once

#include "common/types.h"

#include <cstdio>

void psx_guest_tty_putchar(unsigned ch);
// Copies the latest bytes, oldest first, and returns their number. `total` receives the number of bytes that were ever written.
u64 psx_guest_tty_snapshot(unsigned char* buf, u64 size, u64* total);
void psx_guest_tty_reset(); // forgets the text; called when the console is switched on

// Sends every byte to a file instead of logging lines, for tools that show a guest's output. Control characters are replaced
// only if the file is a terminal.
void psx_guest_tty_redirect(FILE* to);
