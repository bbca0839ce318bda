// Libraries loaded while the program runs.
#pragma once

#include <string>

// Loads and binds the library at `path` now; its names stay private to it. Null, with the reason, on failure.
// A library is code: load only files that this program's own tools have made or the player has chosen.
void* library_open(const std::string& path, std::string* error = nullptr);
void* library_symbol(void* library, const char* name); // null when it has no such name
void library_close(void* library);                     // null is ignored
