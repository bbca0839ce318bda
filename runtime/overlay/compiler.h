// Makes overlay libraries in the background: runs the translator on captured code, loads each library that it reports, and
// passes them to the dispatcher between two frames.
//
// The tool is our own (translate --captures), or a command that the player has set. Its environment contains
//     PSX_OVERLAY_CAPTURES        the capture file
//     PSX_OVERLAY_CACHE_DIR       the cache's root
//     PSX_OVERLAY_LIBRARY_DIR     the cache's folder for this game and this build
//     PSX_OVERLAY_ARCH_ABI        for which machine; PSX_OVERLAY_FLAVOR=0, PSX_OVERLAY_LIVE_AUTOCOMPILE=1
//     PSX_OVERLAY_CODEGEN_HASH    for which build of the program, hexadecimal
//     TMPDIR, TEMP, TMP           the folder tmp in the cache
// and it reports, one per line:
//     PSX_SHARD_PUBLISHED path
//     PSX_SHARD_RESULT ok=3 failed=0 skipped=41
#pragma once

#include "common/types.h"

#include <string>

// The compiler for the libraries. gcc's run faster, tcc's are ready sooner; "auto" uses gcc if it is installed.
// PSX_OVERLAY_BACKEND overrides the title's choice.
enum OverlayBackend { BACKEND_GCC = 1, BACKEND_TCC = 3 };
OverlayBackend overlay_backend_resolve(const std::string& requested, bool has_gcc);
OverlayBackend overlay_backend_active();
const char* overlay_backend_name(OverlayBackend backend); // "gcc", "tcc"
bool overlay_backend_is_available();

// An empty command stands for our own tool. Spaces separate arguments, except within quotation marks. No shell is involved.
void autocompile_configure(const std::string& command, const std::string& folder);
void autocompile_set_cache_paths(const std::string& cache_root, const std::string& captures);

std::string autocompile_own_tool(); // our translator; empty when it isn't beside the program
bool autocompile_configured();
bool autocompile_toolchain_available(); // the machine has a C compiler
bool autocompile_busy();
// Starts a run. False while one is in progress, and for a while after a failed one.
bool autocompile_request();
bool autocompile_poll_main(); // at each vertical blank; true: a run has just failed, and is worth repeating
void autocompile_shutdown();

// Why nothing is being compiled; null while all is well.
const char* autocompile_degraded_reason();
int autocompile_status_json(char* buffer, size_t size);
