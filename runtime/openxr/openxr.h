// What a layer for head-mounted displays would offer to the program and its mods. This build has none: sessions are
// refused with "not_compiled", and everything else answers as it does without a session.
#pragma once

#include "common/types.h"
#include "runtime/gte/enhancements.h"

struct XrPose {
    float position[3];    // metres
    float orientation[4]; // x, y, z, w
};

// --- Sessions ---
struct OpenXrStats {
    const char* error; // "" while nobody has asked for a session
    u32 compiled, enabled, running, tracking, frame_open;
    u64 session_generation, submitted_session_generation;
    u64 submitted, empty, failures;
    u64 surfaces, surface_failures;
};
int psx_openxr_enable(int on); // 0: there can't be one
int psx_openxr_session_active();
void psx_openxr_stats(OpenXrStats* out);
void psx_openxr_shutdown();

// --- A picture of one's own before an eye ---
struct OpenXrSurface {
    u32 size; // of this record
    u32 eye, width, height;
    u32 follows_head;
    XrPose pose;
    float width_m, height_m;
    const u8* rgba;
};
static_assert(sizeof(OpenXrSurface) == 64);
bool psx_openxr_surface_valid(const OpenXrSurface* surface);
int psx_openxr_surface(const OpenXrSurface* surface); // 1: it is shown

// --- Controllers and hands: left, then right ---
struct OpenXrInput {
    u32 size; // of this record
    u64 sequence;
    u32 synthetic, focused, active[2];
    float stick[2][2], trigger[2], squeeze[2];
    u32 trigger_active[2], squeeze_active[2];
    u32 buttons[2], buttons_active[2];
};
static_assert(sizeof(OpenXrInput) == 96);
int psx_openxr_input(OpenXrInput* out); // asks anew; 0: not such a record
void psx_openxr_input_snapshot(OpenXrInput* out);

struct OpenXrHands {
    u32 size;     // of this record
    i32 tracking; // -1: nothing is tracked
    u64 sequence, predicted_time;
    u32 synthetic, focused, origin_valid, age_ms;
    XrPose origin;
    struct {
        u32 active, flags;
        XrPose pose;
    } hands[2];
};
int psx_openxr_hands(OpenXrHands* out);
u64 psx_openxr_recenter(); // where the player looks now is ahead; returns the hands' sequence

// --- For mods: the same, but not while a render pass runs ---
int psx_mod_openxr_enable(int on);
int psx_mod_openxr_surface(const OpenXrSurface* surface);
int psx_mod_openxr_input(OpenXrInput* out);
int psx_mod_openxr_hands(OpenXrHands* out);
u64 psx_mod_openxr_recenter();
// The latest pair of eye pictures as the headset's next frame: begin, ask where each eye is, end. Or the game's usual picture
// on a wall before the player.
int psx_mod_openxr_begin(u32 width, u32 height);
int psx_mod_openxr_view(u32 eye, GteRenderPose* pose);
int psx_mod_openxr_quad(float distance, float width, float height);
int psx_mod_openxr_end(int submit);
int psx_mod_openxr_native_surface(float units, float width, float distance);
