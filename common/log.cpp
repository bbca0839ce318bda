#include "common/log.h"
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <unistd.h>

// Maximum length of a line in bytes. Longer lines are cut off.
static constexpr int line_capacity = 8192;

static void write_line(FILE* stream, const char* prefix, const char* format, va_list arguments) {
    char line[line_capacity];
    const int prefix_length = static_cast<int>(strlen(prefix));
    memcpy(line, prefix, prefix_length);
    const int room = line_capacity - prefix_length;
    const int wanted = vsnprintf(line + prefix_length, room, format, arguments);
    if (wanted < 0) return;
    int length = prefix_length + (wanted < room ? wanted : room - 1);
    line[length++] = '\n'; // replaces the closing NUL

    fflush(stream); // keeps the order of this line and text that was printed through stdio
    for (int sent = 0; sent < length;) {
        const ssize_t count = write(fileno(stream), line + sent, length - sent);
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) return;
        sent += static_cast<int>(count);
    }
}

#define LOG_FUNCTION(name, stream, prefix)                                                                                     \
    void name(const char* format, ...) {                                                                                       \
        va_list arguments;                                                                                                     \
        va_start(arguments, format);                                                                                           \
        write_line(stream, prefix, format, arguments);                                                                         \
        va_end(arguments);                                                                                                     \
    }

LOG_FUNCTION(log_info, stdout, "psxtovel: ")
LOG_FUNCTION(log_warn, stderr, "psxtovel: ")
LOG_FUNCTION(log_error, stderr, "psxtovel: ")
LOG_FUNCTION(log_plain_info, stdout, "")
LOG_FUNCTION(log_plain_error, stderr, "")
