// Declarations that the files for finding and loading overlay libraries share.
#pragma once

#include "runtime/include/cpu_state.h"
#include "runtime/include/overlay_library.h"
#include "runtime/overlay/manifest.h"
#include "runtime/overlay/native_code.h"
#include "runtime/overlay/overlay.h"

// --- Libraries (cache.cpp, library.cpp) ---

enum : u32 { MAX_LIBRARIES = 4096, MAX_FUNCTIONS = 0x10000 };
enum Tier : u8 { TIER_TCC = 1, TIER_GCC = 2, TIER_BUILT_IN = 3 }; // higher tiers are preferred

struct Library {
    std::string path;
    u32 region = 0, tag = 0;
    i64 write_time = 0;
    Tier tier = TIER_GCC;
    Manifest manifest;
    enum { KNOWN, LOADED, REFUSED } state = KNOWN;
    void* handle = nullptr;
    PsxCode (*code)(u32 address) = nullptr; // null if the library has its functions only in the common form
    void (*flush_cycles)() = nullptr;

    Library() = default;
    Library(const Library&) = delete;
    // A library must not be destroyed while its functions may be running.
    ~Library();
};

// Returns whether the file matches its manifest. The system's loader doesn't check what it maps, so an incomplete file would
// crash the program.
bool library_is_whole(const std::string& path, std::string& error);
// Opens the library's file and checks it against its manifest. Returns false if it is refused; the loader message says why.
bool library_open_checked(Library& library);
// Passes the runtime's entry points to the library. Must be called on the emulation thread.
void library_start(Library& library);
// Returns the function for a guest address in the common form, which every library has.
void (*library_function(const Library& library, u32 address))(CPUState*);

// Returns the folder for this build's libraries. `tier` is the compiler: "gcc" or "tcc".
std::string overlay_tier_folder(const char* tier);
std::vector<std::string> overlay_library_paths();
// Returns the environment variable that tells our translator for which build it works. The translator refuses to work for any
// other build.
std::string overlay_codegen_variable();

// --- Their functions (native_code.cpp) ---

// Adds a library. Returns false if there is no room for all of its functions. The functions can run after the next call of
// native_code_added().
bool native_code_add(Library* library);
void native_code_added();
// Permanently blocks all functions that contain this address and match the code in memory. Returns false if there are none.
bool native_code_forbid(u32 address);
// Returns whether the shadow diff has to check the function at `entry`. If `place` is 0, a function is checked until it has
// agreed often enough. Otherwise it is checked whenever it contains the address `place`.
bool native_code_needs_check(u32 entry, u32 place);
void native_code_agreed(u32 entry);

// --- Switches (switches.cpp) ---

void read_overlay_switches();

// --- Block ends (interrupt_checks.cpp) ---

void overlay_block_end(CPUState* ctx, u32 next);

// --- Images (image_warm.cpp) ---

// Reads libraries into the system's file cache, a while after start-up: loading one then doesn't keep the guest waiting.
void image_warm_start(std::vector<std::string> paths, u32 delay_ms);
void image_warm_end();

// --- Messages ---

// Sets the text that overlay_loader_last_msg returns.
void set_loader_message(const char* format, ...) __attribute__((format(printf, 1, 2)));
PsxOverlayCallbacks* overlay_loader_callbacks();
