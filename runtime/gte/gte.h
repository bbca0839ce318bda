// Geometry engine: the interface for the host. Guest code uses runtime/include/gte.h.
#pragma once

#include "runtime/include/gte.h"

#include <filesystem>

// Normalizes all 64 registers to the form in which commands and transfers keep them. Call after setting registers from
// outside, as from a savestate.
void gte_canonicalize_cpu_state(CPUState* cpu);

// Runs one command without charging guest time.
void psx_hle_gte_execute(CPUState* cpu, u32 command);
extern u64 g_gte_commands; // number of commands so far

// Called before each perspective transformation, if set. The function may put another rotation and translation into the control
// registers for this one command. It returns nonzero if it has done so.
extern int (*g_psx_projection_command)(CPUState* cpu, u32 command);

// The guest's projection: the distance of its plane, and its center on the screen, in pixels.
struct GteLens {
    float plane, x, y;
};
constexpr GteLens GTE_DEFAULT_LENS = {256, 160, 120};
// Returns the guest's projection, or the default if the guest hasn't set one.
GteLens gte_lens(const CPUState* cpu);

// Multiplies the projection distance by num/den. Below 1, the player sees a wider field. If either number is 0 or less, the
// factor is 1.
void gte_set_fov_scale(int num, int den);

// Returns the title's [video] fov_scale. Returns 1.0 if there is none, or if it is invalid, which is logged.
double psx_projection_scale_load_config(const std::filesystem::path& file);
