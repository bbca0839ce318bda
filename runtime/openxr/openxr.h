// What a layer for head-mounted displays would offer to the program and its mods. This build has none: sessions are
// refused with "not_compiled", and everything else answers as it does without a session.
#pragma once

#include "common/types.h"
#include "runtime/gte/enhancements.h"

// --- Sessions ---
struct OpenXrStats {
    const char* error; // "" until a session is requested
    u32 compiled, enabled, running, tracking, frame_open;
    u64 session_generation, submitted_session_generation;
    u64 submitted, empty, failures;
    u64 surfaces, surface_failures;
};
int psx_openxr_enable(int on); // returns 0 if there can't be a session
int psx_openxr_session_active();
void psx_openxr_stats(OpenXrStats* out);
void psx_openxr_shutdown();

// --- A mod's own picture in front of one eye ---
static_assert(sizeof(OpenXrSurface) == 64);
bool psx_openxr_surface_valid(const OpenXrSurface* surface);
int psx_openxr_surface(const OpenXrSurface* surface); // returns 1 if the surface is shown

// --- Controllers and hands: left, then right ---
static_assert(sizeof(OpenXrInput) == 96);
// Updates the state first. Returns 0 if `out` has the wrong size.
int psx_openxr_input(OpenXrInput* out);
void psx_openxr_input_snapshot(OpenXrInput* out);

int psx_openxr_hands(OpenXrHands* out);
// Call to make the player's current direction straight ahead. Without a session, this only resets the hands' state. Returns the
// state's new sequence number.
u64 psx_openxr_recenter();
