// Translated code for a BIOS image that isn't part of the program. The translator makes a library of the player's own
// image, once; later runs find it in the cache. Without it the BIOS runs interpreted, with the same results.
#pragma once

#include "runtime/include/bios_backend.h"

#include <functional>
#include <string>

struct BiosModuleSource {
    std::string file;          // the image...
    const PsxBiosImage* image; // ...and what it is known as: size, CRC, and where it keeps its kernel
    std::string cache;         // the library goes to a folder in there
};

// Whether this machine can make one.
bool psx_bios_module_supported();
bool psx_bios_module_is_cached(const BiosModuleSource& source);
// Hears how far it is, from 0 to 1, and what is going on.
using BiosModuleProgress = std::function<void(float fraction, const char* text)>;
// Makes the library; takes up to a minute, on any thread. False, with the reason.
bool psx_bios_module_make(const BiosModuleSource& source, std::string& error, const BiosModuleProgress& progress = {});
// The backend, to be activated; null, with the reason. Makes the library first when there is none that can be used.
const PsxBiosBackend* psx_bios_module_acquire(const BiosModuleSource& source, std::string& error);
