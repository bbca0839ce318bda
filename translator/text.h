// Builds C code as text.
#pragma once

#include "common/types.h"

#include <cstdarg>
#include <cstdio>
#include <string>

__attribute__((format(printf, 1, 2))) inline std::string format(const char* format, ...) {
    char buffer[512];
    va_list args;
    va_start(args, format);
    vsnprintf(buffer, sizeof buffer, format, args);
    va_end(args);
    return buffer;
}

// Collects the lines of a function's body, and indents them.
class Text {
public:
    void line(const std::string& line) { text.append(4 * (1 + depth), ' ').append(line).append("\n"); }
    template <typename First, typename... T> void line(const char* pattern, First first, T... others) {
        line(format(pattern, first, others...));
    }
    void label(const std::string& name) { text += name + ": __attribute__((unused));\n"; }
    void open(const std::string& condition) {
        line("if (" + condition + ") {");
        depth++;
    }
    void close() {
        depth--;
        line("}");
    }
    std::string text;
    u32 depth = 0;
};
