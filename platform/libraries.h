// Loads libraries while the program runs.
#pragma once

#include <string>

// Loads the library at `path` and binds its symbols, which stay private to it. Returns null and sets `error` on failure. A
// library is code: load only files that this program's own tools have made or the player has chosen.
void* library_open(const std::string& path, std::string* error = nullptr);
void* library_symbol(void* library, const char* name); // null if the library has no such symbol
void library_close(void* library);                     // null is ignored
