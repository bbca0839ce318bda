// Translated code for a BIOS image that isn't part of the program. The translator makes a library from the player's own image
// once; later runs find it in the cache. Without it the BIOS runs interpreted, with the same results.
#pragma once

#include "runtime/include/bios_backend.h"

#include <functional>
#include <string>

struct BiosModuleSource {
    std::string file;          // path of the BIOS image
    const PsxBiosImage* image; // description of the image: its size and CRC, and where its kernel is
    std::string cache;         // folder below which the library is stored
};

// Returns whether this machine can make such a library.
bool psx_bios_module_supported();
bool psx_bios_module_is_cached(const BiosModuleSource& source);
// Called with the progress, from 0 to 1, and a text for the current step.
using BiosModuleProgress = std::function<void(float fraction, const char* text)>;
// Makes the library, which takes up to a minute. May be called on any thread. Returns false and sets `error` if it fails.
bool psx_bios_module_make(const BiosModuleSource& source, std::string& error, const BiosModuleProgress& progress = {});
// Returns the backend to activate. Makes the library first if there is no usable one. Returns null and sets `error` if that
// fails.
const PsxBiosBackend* psx_bios_module_acquire(const BiosModuleSource& source, std::string& error);
