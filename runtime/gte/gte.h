// Geometry engine: what the host does with it. Guest code's side is runtime/include/gte.h.
#pragma once

#include "runtime/include/gte.h"

#include <filesystem>

// Puts all 64 registers into the form that commands and transfers keep them in. Call after registers came
// from outside, as with a savestate.
void gte_canonicalize_cpu_state(CPUState* cpu);

// Runs one command without charging guest time.
void psx_hle_gte_execute(CPUState* cpu, u32 command);
extern u64 g_gte_commands; // that were run

// Called before each perspective transformation, if set. It may put another rotation and translation into the control
// registers for this one command, and returns nonzero then.
extern int (*g_psx_projection_command)(CPUState* cpu, u32 command);

// How the guest looks at its world: the projection plane's distance and the point it looks at, in pixels.
struct GteLens {
    float plane, x, y;
};
constexpr GteLens GTE_USUAL_LENS = {256, 160, 120};
GteLens gte_lens(const CPUState* cpu); // the usual one when the guest has none

// Multiplies the projection distance by num/den: below 1 the player sees a wider field. A term of 0 or less
// means 1/1.
void gte_set_fov_scale(int num, int den);

// The title's [video] fov_scale; 1.0 when there is none or it can't be used (then one line says why).
double psx_projection_scale_load_config(const std::filesystem::path& file);
