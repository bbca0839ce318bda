/* Console text: printf, and the console device behind file handles 0 and 1.
 *
 * There is no console hardware. The built-in device sends all characters to call B0:3D, where the host picks them up, and the
 * call itself does nothing. If a program adds a console device of its own, the call passes the characters on to it. */
#include "guest/kernel/kernel.h"

#include <stdarg.h>

/* ---- Formatting ---- */

typedef struct Format {
    int left, plus, space, alternate, zero;
    int width;
    int precision; /* -1 if not given */
} Format;

static int put_text(const char* text, int length) {
    for (int i = 0; i < length; i++) console_put(text[i]);
    return length;
}

static int put_padding(char c, int count) {
    for (int i = 0; i < count; i++) console_put(c);
    return count > 0 ? count : 0;
}

/* Writes a number into its field: first the sign or prefix, then zeros up to the precision, then the digits. */
static int put_field(const Format* format, const char* prefix, const char* text, int length, int zeros) {
    int prefix_length = text_length(prefix);
    int total = prefix_length + length + (zeros > 0 ? zeros : 0);
    int room = format->width - total;
    int written = 0;
    if (!format->left && !format->zero) written += put_padding(' ', room);
    written += put_text(prefix, prefix_length);
    if (!format->left && format->zero) written += put_padding('0', room);
    written += put_padding('0', zeros);
    written += put_text(text, length);
    if (format->left) written += put_padding(' ', room);
    return written;
}

static int put_number(Format* format, u32 value, u32 base, const char* prefix, int upper) {
    char digits[32];
    int length = 0;
    for (; value; value /= base) {
        u32 digit = value % base;
        digits[sizeof digits - ++length] = digit < 10 ? '0' + digit : (upper ? 'A' : 'a') + digit - 10;
    }
    int precision = format->precision < 0 ? 1 : format->precision;
    if (format->precision >= 0) format->zero = 0;
    return put_field(format, prefix, digits + sizeof digits - length, length, precision - length);
}

static int put_signed(Format* format, int value) {
    const char* sign = value < 0 ? "-" : format->plus ? "+" : format->space ? " " : "";
    return put_number(format, value < 0 ? -(u32)value : (u32)value, 10, sign, 0);
}

static int put_string(Format* format, const char* text) {
    if (!text) text = "<NULL>";
    int length = 0;
    while ((format->precision < 0 || length < format->precision) && text[length]) length++;
    format->zero = 0;
    return put_field(format, "", text, length, 0);
}

static const char* read_flags(Format* format, const char* at) {
    for (;; at++) {
        if (*at == '-')
            format->left = 1;
        else if (*at == '+')
            format->plus = 1;
        else if (*at == ' ')
            format->space = 1;
        else if (*at == '#')
            format->alternate = 1;
        else if (*at == '0')
            format->zero = 1;
        else
            return at;
    }
}

static const char* read_count(const char* at, va_list* arguments, int* count) {
    if (*at == '*') {
        *count = va_arg(*arguments, int);
        return at + 1;
    }
    for (*count = 0; *at >= '0' && *at <= '9'; at++) *count = *count * 10 + *at - '0';
    return at;
}

static int print_arguments(const char* at, va_list arguments) {
    int written = 0;
    for (; *at; at++) {
        if (*at != '%') {
            console_put(*at);
            written++;
            continue;
        }
        Format format = {.precision = -1};
        at = read_flags(&format, at + 1);
        while (*at == '*' || (*at >= '1' && *at <= '9')) { /* flags may also follow the width */
            at = read_count(at, &arguments, &format.width);
            at = read_flags(&format, at);
        }
        if (format.width < 0) format.left = 1, format.width = -format.width;
        if (*at == '.') at = read_count(at + 1, &arguments, &format.precision);
        int half = 0;
        for (; *at == 'h' || *at == 'l'; at++) half |= *at == 'h';

        switch (*at) {
        case 0: return written;
        case 'c': {
            char c = va_arg(arguments, int);
            format.zero = 0;
            written += put_field(&format, "", &c, 1, 0);
            break;
        }
        case 's': written += put_string(&format, va_arg(arguments, const char*)); break;
        case 'n': *va_arg(arguments, int*) = written; break;
        case 'd':
        case 'i':
        case 'D': {
            int value = va_arg(arguments, int);
            written += put_signed(&format, half ? (i16)value : value);
            break;
        }
        case 'u':
        case 'U':
        case 'o':
        case 'O':
        case 'p':
        case 'x':
        case 'X': {
            u32 value = va_arg(arguments, u32);
            if (half) value = (u16)value;
            int decimal = *at == 'u' || *at == 'U', octal = *at == 'o' || *at == 'O';
            const char* prefix = !format.alternate || !value || decimal ? "" : octal ? "0" : *at == 'X' ? "0X" : "0x";
            written += put_number(&format, value, decimal ? 10 : octal ? 8 : 16, prefix, *at == 'X');
            break;
        }
        default: console_put(*at), written++;
        }
    }
    return written;
}

int print(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    int written = format ? print_arguments(format, arguments) : 0;
    va_end(arguments);
    return written;
}

int console_put_text(const char* text) {
    if (!text) text = "<NULL>";
    return put_text(text, text_length(text));
}

/* ---- The device ---- */

static int console_nothing(void) { return 0; }
int console_open(File* file, const char* path, u32 mode) {
    (void)path, (void)mode;
    return file->flags & DEVICE_CHARACTER ? 0 : -1;
}
static int console_close(File* file) {
    (void)file;
    return 0;
}
int console_ioctl(File* file, int command, int argument) {
    (void)file, (void)command, (void)argument;
    return 0;
}

enum { READ = 1, WRITE = 2 };

int console_in_out(File* file, int command) {
    if (command != WRITE) return 0; /* there is no keyboard */
    for (u32 i = 0; i < file->length; i++) console_put(file->address[i]);
    return file->length;
}

static int add_console(u32 flags) {
    Device console = {.name = "tty",
                      .flags = flags,
                      .sector_size = 1,
                      .long_name = "CONSOLE",
                      .init = console_nothing,
                      .open = console_open,
                      .in_out = console_in_out,
                      .close = console_close,
                      .ioctl = console_ioctl,
                      .remove = console_nothing};
    return device_add(&console);
}

int add_real_console(void) { return add_console(DEVICE_CHARACTER | DEVICE_CONSOLE); }
int add_dummy_console(void) { return add_console(DEVICE_CHARACTER); }

/* Opens handles 0 and 1 again, on the current console device. */
int reopen_console(void) {
    for (int i = 0; i < 2; i++) tables.files[i].mode = 0;
    file_open("tty00:", 1);
    return file_open("tty00:", 2);
}

int choose_console(int real) {
    device_delete("tty");
    if (real)
        add_real_console();
    else
        add_dummy_console();
    return reopen_console();
}

/* ---- Characters ---- */

static void send(File* file, char c) {
    file->address = (u8*)&c;
    file->length = 1;
    file->device->in_out(file, WRITE);
}

/* Call B0:3D. Passes the character on if a program has added a console device of its own. */
void console_character(int c) {
    static u32 s_column;
    File* out = &tables.files[1];
    if (!out->mode || !out->device->in_out || out->device->in_out == console_in_out) return;
    c &= 0x7F;
    if (c == '\t') {
        do send(out, ' ');
        while (++s_column & 7);
        return;
    }
    if (c == '\n') send(out, '\r');
    send(out, c);
    s_column = c == '\n' || c == '\r' ? 0 : s_column + (c >= ' ');
}

int console_read_character(void) {
    File* in = &tables.files[0];
    char c = 0;
    if (!in->mode || !in->device->in_out) return -1;
    in->address = (u8*)&c;
    in->length = 1;
    return in->device->in_out(in, READ) == 1 ? c & 0x7F : -1;
}

/* Reads one line with echo. Backspace removes the last character. */
char* console_read_line(char* to) {
    enum { LONGEST = 127 };
    int length = 0;
    for (int c; (c = console_read_character()) >= 0 && c != '\r' && c != '\n';) {
        if (c == '\b' || c == 0x7F) {
            if (length) length--, console_put('\b');
        } else if (length < LONGEST) {
            to[length++] = c;
            console_put(c);
        }
    }
    console_put('\n');
    to[length] = 0;
    return to;
}

/* These functions belong to a console that collects typed characters in a buffer. Nothing is ever typed here. */
void console_input(void) {}
void console_scan(void) {}
int console_buffer_get(void) { return -1; }
void console_buffer_put(int c) { (void)c; }
