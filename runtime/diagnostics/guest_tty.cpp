#include "runtime/diagnostics/guest_tty.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <unistd.h>

enum : u32 { RING_BYTES = 65536, LINE_MAX_CHARS = 256 };
static unsigned char s_guest_tty_ring[RING_BYTES];
static u64 s_guest_tty_total;
static char s_guest_tty_line[LINE_MAX_CHARS + 1];
static u32 s_guest_tty_line_len;
static FILE* s_redirect;
static bool s_shows_all = true; // set if control characters are redirected unchanged

static void log_line() {
    s_guest_tty_line[s_guest_tty_line_len] = 0;
    fprintf(stderr, "tty: %s\n", s_guest_tty_line);
    s_guest_tty_line_len = 0;
}

// Returns the character to show in the player's terminal. Control characters are replaced, so that a guest can't control the
// terminal. `before` is the previous character, because 0xC2 begins some more control characters in UTF-8.
static char shown(unsigned char ch, unsigned char before) {
    const bool controls = ch < 0x20 || ch == 0x7F || (before == 0xC2 && ch >= 0x80 && ch < 0xA0);
    return controls && ch != '\n' && ch != '\t' ? '?' : (char)ch;
}

void psx_guest_tty_putchar(unsigned ch) {
    const unsigned char before = s_guest_tty_ring[(s_guest_tty_total + RING_BYTES - 1) % RING_BYTES];
    s_guest_tty_ring[s_guest_tty_total++ % RING_BYTES] = (unsigned char)ch;
    if (s_redirect) {
        if (s_shows_all || ch != '\r') putc(s_shows_all ? (int)(ch & 0xFF) : shown((unsigned char)ch, before), s_redirect);
        return;
    }
    if (ch == '\n') return log_line();
    if (s_guest_tty_line_len == LINE_MAX_CHARS) log_line();
    if (ch != '\r') s_guest_tty_line[s_guest_tty_line_len++] = shown((unsigned char)ch, before);
}

u64 psx_guest_tty_snapshot(unsigned char* buf, u64 size, u64* total) {
    if (total) *total = s_guest_tty_total;
    u64 count = std::min({size, (u64)RING_BYTES, s_guest_tty_total});
    for (u64 i = 0; buf && i < count; i++) buf[i] = s_guest_tty_ring[(s_guest_tty_total - count + i) % RING_BYTES];
    return count;
}

void psx_guest_tty_reset() {
    s_guest_tty_total = 0;
    s_guest_tty_line_len = 0;
}

void psx_guest_tty_redirect(FILE* to) {
    s_redirect = to;
    s_shows_all = !to || !isatty(fileno(to));
}
