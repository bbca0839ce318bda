#include "runtime/openxr/openxr.h"

#include "runtime/core/cycle_windows.h"

#include <algorithm>
#include <cmath>

static OpenXrStats s_stats = {"", 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
static OpenXrInput s_input = {sizeof s_input, 0, 0, 0, {}, {}, {}, {}, {}, {}, {}, {}};
static OpenXrHands s_hands = {sizeof s_hands, -1, 0, 0, 0, 0, 0, 0, {}, {}};

// --- Sessions ---

static void forget_hands() {
    const u64 sequence = s_hands.sequence + 1;
    s_hands = {};
    s_hands.size = sizeof s_hands;
    s_hands.tracking = -1;
    s_hands.sequence = sequence;
}

void psx_openxr_shutdown() {
    const u64 sequence = s_input.sequence + 1;
    s_input = {};
    s_input.size = sizeof s_input;
    s_input.sequence = sequence;
    forget_hands();
}

int psx_openxr_enable(int on) {
    psx_openxr_shutdown();
    s_stats = {};
    s_stats.error = on ? "not_compiled" : "";
    return !on;
}

int psx_openxr_session_active() { return s_stats.compiled && s_stats.enabled && s_stats.running && s_stats.tracking; }

void psx_openxr_stats(OpenXrStats* out) {
    if (out) *out = s_stats;
}

// --- Pictures ---

static bool is_pose(const XrPose& pose) {
    constexpr float FARTHEST = 100, TOLERANCE = 0.01f;
    float length = 0;
    for (const float part : pose.orientation) length += part * part;
    const auto near = [](float at) { return std::abs(at) <= FARTHEST; }; // false for NaN, too
    return std::all_of(pose.position, pose.position + 3, near) && std::abs(std::sqrt(length) - 1) <= TOLERANCE;
}

bool psx_openxr_surface_valid(const OpenXrSurface* s) {
    constexpr u32 LARGEST = 1024;
    const auto is_side = [](u32 pixels) { return pixels >= 1 && pixels <= LARGEST; };
    const auto is_length = [](float meters) { return meters >= 0.001f && meters <= 2; };
    return s && s->size == sizeof *s && s->eye <= 1 && is_side(s->width) && is_side(s->height) && s->follows_head <= 1 &&
           is_pose(s->pose) && is_length(s->width_m) && is_length(s->height_m) && s->rgba;
}

int psx_openxr_surface(const OpenXrSurface* surface) {
    return psx_openxr_surface_valid(surface) && psx_openxr_session_active();
}

// --- Controllers and hands ---

int psx_openxr_input(OpenXrInput* out) {
    if (!out || out->size != sizeof *out) return 0;
    psx_openxr_shutdown(); // resets the input, because nothing is pressed without a session
    *out = s_input;
    return 1;
}

void psx_openxr_input_snapshot(OpenXrInput* out) {
    if (out) *out = s_input;
}

int psx_openxr_hands(OpenXrHands* out) {
    if (!out || out->size != sizeof *out) return 0;
    *out = s_hands;
    return 1;
}

u64 psx_openxr_recenter() {
    forget_hands();
    return s_hands.sequence;
}

// --- For mods ---

int psx_mod_openxr_enable(int on) { return !g_psx_render_pass_active && psx_openxr_enable(on); }
int psx_mod_openxr_surface(const OpenXrSurface* surface) { return !g_psx_render_pass_active && psx_openxr_surface(surface); }
int psx_mod_openxr_input(OpenXrInput* out) { return !g_psx_render_pass_active && psx_openxr_input(out); }
int psx_mod_openxr_hands(OpenXrHands* out) { return psx_openxr_hands(out); }
u64 psx_mod_openxr_recenter() { return psx_openxr_recenter(); }

// Without a session there is no frame, so all of these fail.
int psx_mod_openxr_begin(u32, u32) { return 0; }
int psx_mod_openxr_view(u32, GteRenderPose*) { return 0; }
int psx_mod_openxr_quad(float, float, float) { return 0; }
int psx_mod_openxr_end(int) { return 0; }
int psx_mod_openxr_native_surface(float, float, float) { return 0; }
