// Native code for what a game loads from its disc, if that wasn't translated ahead of time.
//
// While such code runs interpreted, evidence.h records which parts of it the guest runs. From time to time these are written to
// a file (capture.h), and the translator and a C compiler make libraries from them in the background (compiler.h). The
// libraries go into a cache folder; the dispatcher uses their functions at once, and in every later run. A library that doesn't
// fit is refused, and its code stays interpreted. The guest can't tell the difference: it does the same in the same guest time.
#pragma once

#include "common/ring.h"

#include <string>
#include <vector>

struct OverlayOptions {
    std::string cache_root;          // libraries go to folders below it
    std::string game_id;             // names its folder there
    u32 config_hash = 0;             // of all settings that change what is translated
    std::string captures;            // the file that captures are written to; beside the cache when empty
    std::string backend;             // the compiler: "gcc", "tcc", "auto-no-gcc" or, when empty, "auto"
    std::string compile_command;     // instead of our own translator; see compiler.h
    std::string compile_command_tcc; // the same when the compiler is tcc
    std::string compile_folder;      // to run it in
    bool compiles = true;            // false: only what the cache has
    bool keeps_history = false;      // a log of captures beside them
    std::string history_folder;      // for permanent copies of captures
    std::vector<u32> interpreted;    // functions that aren't to run natively
};

// --- A run ---
void native_overlays_start(const OverlayOptions& options); // after power-on
void native_overlays_capture();                            // at each vertical blank: captures code that has to be translated
void native_overlays_compile();                            // after that: starts the translator, and adds finished libraries
void native_overlays_end();
// Whether something is still being written or compiled. The two functions above continue with it.
bool native_overlays_are_busy();

// --- The cache ---
// Reads which libraries there are. Environment:
//     PSX_OVERLAY_CACHE_INVENTORY=1  lists them
//     PSX_NATIVE_BLOCK=ADDRESS,...   functions that stay interpreted
//     PSX_OVERLAY_NATIVE_OFF=1       all of them do
//     PSX_OVERLAY_DIFF=1             checks translated code against the interpreter (shadow.h)
//     PSX_OVERLAY_DIFF_ADDR=ADDRESS  limits that check to functions that cover this address
//     PSX_OVERLAY_IRQ_SUPPRESS=1, _RATELIMIT=CALLS, _BUDGET=CYCLES, _NO_CDROM=1
//                                    fewer interrupt checks in functions in the common form (overlay_library.h)
// And for a run: PSX_OVERLAY_BACKEND=gcc|tcc|auto|auto-no-gcc, PSX_OVERLAY_IMAGE_WARM=0 reads no library in advance.
void overlay_loader_init(const char* cache_root, const char* game_id, u32 config_hash);
void overlay_loader_rescan();

// A library that was just written: prepared on any thread, committed on the emulation thread, which then owns it. Null or 0
// when it is refused.
struct Library;
Library* overlay_loader_prepare_published(const char* path);
int overlay_loader_commit_published(Library* library);
void overlay_loader_discard_prepared(Library* library);

// --- Inspection and control ---
const char* overlay_loader_last_msg();
void overlay_loader_set_native_exec(int on);
int overlay_loader_get_native_exec();
int overlay_loader_native_block_add(u32 address); // how many there are now; -1 when there are too many
void overlay_loader_native_block_clear();
const std::vector<u32>& overlay_loader_native_blocked();
u64 overlay_loader_native_block_hits(); // times that the guest came to one of them

// Functions in the common form check for interrupts only at every `rate`th block end, or never (0). Only for experiments.
void overlay_loader_set_irq_suppress(int on, u32 rate);
u64 overlay_loader_irq_checks_left_out();       // since that was set
void overlay_loader_set_irq_budget(u32 cycles); // 0: at all block ends; otherwise the least time between two checks
void overlay_loader_ignore_cdrom_irq(bool on);  // no check while only the CD-ROM's interrupt is waiting

// The functions that were made for a guest address, in the order in which they are tried; or all of them, by address.
struct OverlayFunction {
    std::string library; // its file; empty: compiled into the program
    u32 address;
    u32 crc, live_crc; // of the code that it was made from, and of the code in memory now
    u32 found;         // times that the dispatcher asked and got it
    bool in_memory;    // the guest's code was this one when it was compared last
    bool may_run;
    u32 ranges; // of the code that it was made from
    u32 agreed; // times that the shadow diff found nothing
};
std::vector<OverlayFunction> overlay_loader_functions_at(u32 address);
std::vector<OverlayFunction> overlay_loader_functions();

// Records each function that the dispatcher gets, while armed. The dispatcher asks again only when code has changed.
struct OverlayEntry {
    u32 address, crc, frame;
};
enum : u32 { OVERLAY_ENTRIES = 16384 };
Ring<OverlayEntry>& overlay_loader_trace();

struct OverlayCounters {
    u64 functions = 0; // that libraries have
    u64 loaded = 0;    // of these in memory now, where the guest has been
    u64 found = 0;     // answers to the dispatcher
    u64 unfit = 0;     // times that it asked, and memory held other code
    u64 compared = 0;  // times that code in memory was compared
    u64 replaced = 0;  // times that other code had taken a function's place
    u64 left_out = 0;  // functions without room in our tables
    u64 would_run = 0; // times that the guest came to a function while none of them could run (overlay_loader_set_native_exec)
};
OverlayCounters overlay_loader_get_counters();
u32 overlay_loader_library_count(bool loaded_only);
u32 overlay_images_warm(); // libraries read in advance
u32 overlay_images_pending();
const std::string& overlay_loader_cache_root();
const std::string& overlay_loader_game_id();
const char* overlay_loader_arch_abi();
u32 overlay_loader_codegen_hash();
