#include "platform/libraries.h"
#include <dlfcn.h>

void* library_open(const std::string& path, std::string* error) {
    // Without a slash in the path, the loader would search its own folders.
    const std::string file = path.find('/') == std::string::npos ? "./" + path : path;
    void* library = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!library && error) *error = dlerror();
    return library;
}

void* library_symbol(void* library, const char* name) { return dlsym(library, name); }

void library_close(void* library) {
    if (library) dlclose(library);
}
