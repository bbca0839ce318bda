#include "runtime/frame/guest_tty.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

enum : u32 { RING_BYTES = 65536, LINE_MAX_CHARS = 256 };
static unsigned char s_guest_tty_ring[RING_BYTES];
static u64 s_guest_tty_total;
static char s_guest_tty_line[LINE_MAX_CHARS + 1];
static u32 s_guest_tty_line_len;
static FILE* s_redirect;

static void log_line() {
    s_guest_tty_line[s_guest_tty_line_len] = 0;
    fprintf(stderr, "tty: %s\n", s_guest_tty_line);
    s_guest_tty_line_len = 0;
}

void psx_guest_tty_putchar(unsigned ch) {
    s_guest_tty_ring[s_guest_tty_total++ % RING_BYTES] = (unsigned char)ch;
    if (s_redirect) {
        putc((int)(ch & 0xFF), s_redirect);
        return;
    }
    if (ch == '\n') return log_line();
    if (s_guest_tty_line_len == LINE_MAX_CHARS) log_line();
    if (ch != '\r') s_guest_tty_line[s_guest_tty_line_len++] = (char)ch;
}

u64 psx_guest_tty_snapshot(unsigned char* buf, u64 size, u64* total) {
    if (total) *total = s_guest_tty_total;
    u64 count = std::min({size, (u64)RING_BYTES, s_guest_tty_total});
    for (u64 i = 0; buf && i < count; i++)
        buf[i] = s_guest_tty_ring[(s_guest_tty_total - count + i) % RING_BYTES];
    return count;
}

void psx_guest_tty_reset() {
    s_guest_tty_total = 0;
    s_guest_tty_line_len = 0;
}

void psx_guest_tty_redirect(FILE* to) { s_redirect = to; }
