// The program's messages: one line a call, prefixed "psxtovel: ", written in one piece.
// Callable from guest-reachable code: nothing is allocated, no object is alive. Not for signal handlers.
#pragma once

void log_info(const char* format, ...) __attribute__((format(printf, 1, 2)));  // to standard output
void log_warn(const char* format, ...) __attribute__((format(printf, 1, 2)));  // to standard error
void log_error(const char* format, ...) __attribute__((format(printf, 1, 2))); // to standard error

// The same for texts that bring a prefix of their own.
void log_plain_info(const char* format, ...) __attribute__((format(printf, 1, 2)));  // to standard output
void log_plain_error(const char* format, ...) __attribute__((format(printf, 1, 2))); // to standard error
