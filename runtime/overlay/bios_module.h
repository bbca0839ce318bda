// Translated code for a BIOS image that isn't part of the program. The translator makes a library from the player's own image
// once; later runs find it in the cache. Without it the BIOS runs interpreted, with the same results.
#pragma once

#include "runtime/include/bios_backend.h"

#include <functional>
#include <string>

struct BiosModuleSource {
    std::string file;          // the image...
    const PsxBiosImage* image; // ...and its description: size, CRC, and where its kernel is
    std::string cache;         // the library goes into a folder below this one
};

// Whether this machine can make such a library.
bool psx_bios_module_supported();
bool psx_bios_module_is_cached(const BiosModuleSource& source);
// Called with the progress, from 0 to 1, and a text for the current step.
using BiosModuleProgress = std::function<void(float fraction, const char* text)>;
// Makes the library; takes up to a minute, on any thread. False, with the reason.
bool psx_bios_module_make(const BiosModuleSource& source, std::string& error, const BiosModuleProgress& progress = {});
// Returns the backend to activate, or null with the reason. Makes the library first if there is no usable one.
const PsxBiosBackend* psx_bios_module_acquire(const BiosModuleSource& source, std::string& error);
