// Prints the program's messages. Each call writes one line in one piece, with the prefix "psxtovel: ".
// These functions don't allocate memory and have no destructors to run, so they are safe in code that a long jump may leave.
// Signal handlers must not call them.
#pragma once

void log_info(const char* format, ...) __attribute__((format(printf, 1, 2)));  // to standard output
void log_warn(const char* format, ...) __attribute__((format(printf, 1, 2)));  // to standard error
void log_error(const char* format, ...) __attribute__((format(printf, 1, 2))); // to standard error

// These functions print no prefix, for messages that have their own.
void log_plain_info(const char* format, ...) __attribute__((format(printf, 1, 2)));  // to standard output
void log_plain_error(const char* format, ...) __attribute__((format(printf, 1, 2))); // to standard error
