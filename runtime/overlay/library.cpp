// Opens overlay libraries. If anything is wrong with a library, its functions stay interpreted.
#include "runtime/overlay/overlay_local.h"

#include "platform/libraries.h"

#include <cstdarg>
#include <cstdio>
#include <mutex>

static char s_last_message[256];
static std::mutex s_message_lock; // libraries are prepared on another thread

void set_loader_message(const char* format, ...) {
    std::lock_guard lock(s_message_lock);
    va_list args;
    va_start(args, format);
    vsnprintf(s_last_message, sizeof s_last_message, format, args);
    va_end(args);
}
const char* overlay_loader_last_msg() {
    static char s_copy[sizeof s_last_message];
    std::lock_guard lock(s_message_lock);
    memcpy(s_copy, s_last_message, sizeof s_copy);
    return s_copy;
}

Library::~Library() {
    if (state != LOADED) library_close(handle);
}

template <typename T> static T symbol(const Library& library, const char* name) {
    return reinterpret_cast<T>(library_symbol(library.handle, name));
}

static std::string function_name(u32 address) {
    char name[16];
    snprintf(name, sizeof name, "func_%08X", address);
    return name;
}

void (*library_function(const Library& library, u32 address))(CPUState*) {
    return symbol<void (*)(CPUState*)>(library, function_name(address).c_str());
}

bool library_is_whole(const std::string& path, std::string& error) {
    Manifest manifest;
    // The result doesn't matter here, because the manifests of BIOS modules list no functions.
    parse_manifest(manifest_path(path), manifest);
    error = "there is no manifest for the file";
    return manifest.has_file && fits_manifest(path, manifest, error);
}

// Checks that the library and its manifest belong together. One of them may just have been replaced.
static bool is_pair(const Library& library) {
    auto pair_id = symbol<u64 (*)()>(library, "overlay_pair_id");
    return library.manifest.has_pair ? pair_id && pair_id() == library.manifest.pair_id : !pair_id;
}

static bool check_exports(const Library& library) {
    const char* path = library.path.c_str();
    auto abi = symbol<u32 (*)()>(library, "overlay_abi");
    if (!abi || abi() != PSX_OVERLAY_ABI) {
        set_loader_message("ABI/flavor mismatch in %s: dll=0x%X runtime=0x%X — rejecting without pathname deletion", path,
                           abi ? abi() : 0, PSX_OVERLAY_ABI);
        return false;
    }
    if (!is_pair(library)) {
        set_loader_message(
            "library/manifest pair mismatch in %s -- rejecting without deleting (publication may be in progress)", path);
        return false;
    }
    if (!symbol<void*>(library, "overlay_init")) {
        set_loader_message("no overlay_init in %s", path);
        return false;
    }
    for (const ManifestFunction& function : library.manifest.functions) {
        if (library_function(library, function.entry)) continue;
        set_loader_message("manifest/export mismatch in %s: missing %s -- rejecting whole library", path,
                           function_name(function.entry).c_str());
        return false;
    }
    if (!symbol<void*>(library, "overlay_flush_cycles")) {
        set_loader_message("no ABI-v11 cycle flush export in %s", path);
        return false;
    }
    return true;
}

bool library_open_checked(Library& library) {
    std::string error;
    if (fits_manifest(library.path, library.manifest, error)) library.handle = library_open(library.path, &error);
    if (!library.handle) {
        set_loader_message("LoadLibrary(%s) failed: %s", library.path.c_str(), error.c_str());
        return false;
    }
    if (check_exports(library)) return true;
    library_close(library.handle);
    library.handle = nullptr;
    return false;
}

void library_start(Library& library) {
    symbol<void (*)(PsxOverlayCallbacks*)>(library, "overlay_init")(overlay_loader_callbacks());
    library.code = symbol<PsxCode (*)(u32)>(library, "overlay_code");
    library.flush_cycles = symbol<void (*)()>(library, "overlay_flush_cycles");
    set_loader_message("loaded %s -> %zu candidates", library.path.c_str(), library.manifest.functions.size());
}
