// Provides native code for what a game loads from its disc, if that wasn't translated ahead of time.
//
// While such code runs interpreted, evidence.h records which parts of it run. From time to time, these parts are written to a
// file (capture.h). The translator and a C compiler then make libraries from them in the background (compiler.h). The libraries
// go into a cache folder. The dispatcher uses their functions at once, and in every later run. A library that doesn't fit is
// refused, and its code stays interpreted. The guest can't tell the difference, because both do the same in the same guest
// time.
#pragma once

#include "common/ring.h"

#include <string>
#include <vector>

struct OverlayOptions {
    std::string cache_root;          // folder below which the libraries are stored
    std::string game_id;             // name of the game's folder in the cache
    u32 config_hash = 0;             // hash of all settings that change what is translated
    std::string captures;            // capture file; if empty, overlay_captures.json in the game's cache folder
    std::string backend;             // C compiler: "gcc", "tcc", "auto-no-gcc" or "auto" (also if empty)
    std::string compile_command;     // command that runs instead of our own translator (compiler.h)
    std::string compile_command_tcc; // the same command, for tcc
    std::string compile_folder;      // working folder of that command
    bool compiles = true;            // if false, no new libraries are made, but those in the cache are used
    bool keeps_history = false;      // keeps a log of all captures beside their file
    std::string history_folder;      // folder for permanent copies of captures
    std::vector<u32> interpreted;    // addresses of functions that libraries must not replace
};

// --- A run ---
void native_overlays_start(const OverlayOptions& options); // call after power-on
// Captures code that has to be translated. Call at each vertical blank.
void native_overlays_capture();
// Starts the translator, and adds finished libraries. Call after native_overlays_capture().
void native_overlays_compile();
void native_overlays_end();
// Returns true while a capture is being written or compiled, or is waiting for that. To finish the work, keep calling the two
// functions above.
bool native_overlays_are_busy();

// --- The cache ---
// Finds the libraries in the cache. Environment:
//     PSX_OVERLAY_CACHE_INVENTORY=1  lists them
//     PSX_NATIVE_BLOCK=ADDRESS,...   functions of libraries that stay interpreted
//     PSX_OVERLAY_NATIVE_OFF=1       all functions of libraries stay interpreted
//     PSX_OVERLAY_DIFF=1             checks translated code against the interpreter (shadow.h)
//     PSX_OVERLAY_DIFF_ADDR=ADDRESS  limits that check to functions that cover this address
//     PSX_OVERLAY_IRQ_SUPPRESS=1, _RATELIMIT=CALLS, _BUDGET=CYCLES, _NO_CDROM=1
//                                    fewer interrupt checks in functions in the common form (overlay_library.h)
// native_overlays_start also reads PSX_OVERLAY_BACKEND=gcc|tcc|auto|auto-no-gcc, and PSX_OVERLAY_IMAGE_WARM=0, which reads no
// library in advance.
void overlay_loader_init(const char* cache_root, const char* game_id, u32 config_hash);
void overlay_loader_rescan();

// These functions add a library that was just written. Prepare it on any thread, then commit it on the emulation thread.
// Committing takes ownership of the library, and returns the number of its functions. If the library is refused, the result is
// null or 0.
struct Library;
Library* overlay_loader_prepare_published(const char* path);
int overlay_loader_commit_published(Library* library);
void overlay_loader_discard_prepared(Library* library);

// --- Inspection and control ---
const char* overlay_loader_last_msg();
void overlay_loader_set_native_exec(int on);
int overlay_loader_get_native_exec();
// Blocks the functions of libraries at this address. Returns the number of blocked addresses, or -1 if there are too many.
int overlay_loader_native_block_add(u32 address);
void overlay_loader_native_block_clear();
const std::vector<u32>& overlay_loader_native_blocked();
// Returns how often the guest has come to a blocked function.
u64 overlay_loader_native_block_hits();

// Makes functions in the common form check for interrupts only at every `rate`th block end, or never if `rate` is 0. This is
// only meant for experiments.
void overlay_loader_set_irq_suppress(int on, u32 rate);
// Returns the number of checks that were left out since the last call of overlay_loader_set_irq_suppress.
u64 overlay_loader_irq_checks_left_out();
// Sets the least time between two checks. With 0, functions check at all block ends.
void overlay_loader_set_irq_budget(u32 cycles);
// Leaves out the check while only the CD-ROM's interrupt is waiting.
void overlay_loader_ignore_cdrom_irq(bool on);

// A translated function. overlay_loader_functions_at returns those for one guest address, in the order in which the dispatcher
// tries them; overlay_loader_functions returns all, sorted by address.
struct OverlayFunction {
    std::string library; // path of the library, or empty if compiled into the program
    u32 address;
    // CRCs of the code that the function was made from, and of the code in memory now.
    u32 crc, live_crc;
    u32 found; // how often the dispatcher got this function
    // True if memory held the code that the function was made from when it was last compared.
    bool in_memory;
    bool may_run;
    u32 ranges; // number of ranges that this code consists of
    u32 agreed; // how often the shadow diff found no difference
};
std::vector<OverlayFunction> overlay_loader_functions_at(u32 address);
std::vector<OverlayFunction> overlay_loader_functions();

// A function that was returned to the dispatcher. While the trace is armed, it records each of these functions. The dispatcher
// only asks for a function again when code has changed.
struct OverlayEntry {
    u32 address, crc, frame;
};
enum : u32 { OVERLAY_ENTRIES = 16384 };
Ring<OverlayEntry>& overlay_loader_trace();

struct OverlayCounters {
    u64 functions = 0; // functions in all known libraries
    u64 loaded = 0;    // functions that are loaded, and matched the code in memory when last compared
    u64 found = 0;     // functions returned to the dispatcher
    u64 unfit = 0;     // how often the dispatcher asked for an address whose functions couldn't run
    u64 compared = 0;  // how often code in memory was compared
    u64 replaced = 0;  // how often a function's code in memory had been replaced by other code
    u64 left_out = 0;  // functions for which our tables had no room
    u64 would_run = 0; // how often a function fit, but wasn't used because of overlay_loader_set_native_exec(0)
};
OverlayCounters overlay_loader_get_counters();
u32 overlay_loader_library_count(bool loaded_only);
u32 overlay_images_warm(); // returns the number of libraries that were read in advance
u32 overlay_images_pending();
const std::string& overlay_loader_cache_root();
const std::string& overlay_loader_game_id();
const char* overlay_loader_arch_abi();
u32 overlay_loader_codegen_hash();
