// The program's messages: one line per call, prefixed "psxtovel: ", written in one piece.
// Safe in code that a long jump may leave: allocates nothing and has no destructors to run. Not for signal handlers.
#pragma once

void log_info(const char* format, ...) __attribute__((format(printf, 1, 2)));  // to standard output
void log_warn(const char* format, ...) __attribute__((format(printf, 1, 2)));  // to standard error
void log_error(const char* format, ...) __attribute__((format(printf, 1, 2))); // to standard error

// The same without the prefix, for messages that have their own.
void log_plain_info(const char* format, ...) __attribute__((format(printf, 1, 2)));  // to standard output
void log_plain_error(const char* format, ...) __attribute__((format(printf, 1, 2))); // to standard error
