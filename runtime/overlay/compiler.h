// Makes overlay libraries in the background: runs the translator on captured code, loads each library that it reports, and
// passes them to the dispatcher between two frames.
//
// The tool is our own (translate --captures), or a command that the player has set. Its environment contains these variables:
//     PSX_OVERLAY_CAPTURES          the capture file
//     PSX_OVERLAY_CACHE_DIR         the cache's root
//     PSX_OVERLAY_LIBRARY_DIR       the cache's folder for this game and this build
//     PSX_OVERLAY_ARCH_ABI          the kind of machine that the libraries are for
//     PSX_OVERLAY_CODEGEN_HASH      the build of the program that the libraries are for, in hexadecimal
//     PSX_OVERLAY_FLAVOR            always 0
//     PSX_OVERLAY_LIVE_AUTOCOMPILE  always 1
//     TMPDIR, TEMP, TMP             the folder tmp in the cache
// The tool reports its results as lines of this form:
//     PSX_SHARD_PUBLISHED path
//     PSX_SHARD_RESULT ok=3 failed=0 skipped=41
#pragma once

#include "common/types.h"

#include <string>

// The compiler that makes the libraries. Libraries from gcc run faster, those from tcc are ready sooner. "auto" uses tcc only
// if there is no gcc, cc or clang. PSX_OVERLAY_BACKEND overrides the title's choice.
enum OverlayBackend { BACKEND_GCC = 1, BACKEND_TCC = 3 };
OverlayBackend overlay_backend_resolve(const std::string& requested, bool has_gcc);
OverlayBackend overlay_backend_active();
const char* overlay_backend_name(OverlayBackend backend); // "gcc", "tcc"
bool overlay_backend_is_available();

// Sets the command that makes libraries, and its working folder. An empty command selects our own tool. Arguments are separated
// by spaces, except within quotation marks. No shell is involved.
void autocompile_configure(const std::string& command, const std::string& folder);
void autocompile_set_cache_paths(const std::string& cache_root, const std::string& captures);

// Returns the path of our translator, or "" if it isn't in the program's folder.
std::string autocompile_own_tool();
bool autocompile_configured();
bool autocompile_toolchain_available(); // returns whether the machine has gcc, cc or clang
bool autocompile_busy();
// Starts a run. Returns false while another run is in progress, and for a while after a failed one.
bool autocompile_request();
// Call at each vertical blank. Returns true if a run has just failed and is worth repeating.
bool autocompile_poll_main();
void autocompile_shutdown();

// Returns the first reason why nothing could be compiled, or null if there was none.
const char* autocompile_degraded_reason();
int autocompile_status_json(char* buffer, size_t size);
