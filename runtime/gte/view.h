// Geometry engine: the host's changes to the guest's view, which the files of this folder share.
#pragma once

#include "runtime/gte/enhancements.h"
#include "runtime/gte/gte_local.h"

struct GteView {
    // Factor for positions on wider screens. It moves them towards the middle.
    i32 x_num = 1, x_den = 1;
    // Factor for the projection distance.
    i32 plane_num = 1, plane_den = 1;
    bool suppress = false; // set if distant vertices stay in place
    i32 far_threshold = 900;
    bool dome = false; // set if distant vertices are spread over the wider picture instead
    i32 dome_num = 1, dome_den = 1;
    u32 dome_sites[32] = {};
    int dome_site_count = 0;
    GteRenderPose pose = {};
    bool rotates = false;
    bool is_watched = false; // set if the widescreen engine counts projections
};
extern GteView g_gte_view;
// True if any of the settings here or below differs from the console.
extern bool g_gte_view_changed;
// Call after changing a setting.
void gte_view_update();

// True while guest code runs again for comparison. Nothing is recorded or counted then.
extern bool g_gte_replay;
extern u32 g_gte_speculative; // nesting depth of speculative code, or 0

// Returns the projection distance after the host's changes. `plane` is the guest's own.
u32 gte_seen_plane(u32 plane);
// Returns plane / depth as a 1.16 number, like the chip.
u32 gte_divide(GteOp& op, u32 plane, u32 depth);

// A vertex in camera space, as the registers show it.
struct GteSeen {
    i32 mac[3], ir[3];
    i32 z;        // the depth before clamping
    u32 depth;    // the depth, clamped to the register's range
    u32 quotient; // plane / depth
};
inline GteSeen gte_see(GteOp& op, const GteSums& sums, u32 plane) {
    GteSeen v;
    for (int i = 0; i < 3; i++) v.mac[i] = i32(sums.row[i] >> op.shift);
    v.ir[0] = gte_clamp(op, v.mac[0], op.ir_floor, 0x7FFF, FLAG_IR1);
    v.ir[1] = gte_clamp(op, v.mac[1], op.ir_floor, 0x7FFF, FLAG_IR1 >> 1);
    v.ir[2] = std::clamp(v.mac[2], op.ir_floor, 0x7FFF);
    v.z = i32(sums.row[2] >> 12);
    // The check for IR3 always looks at the depth, whatever the shift is.
    gte_clamp(op, v.z, -0x8000, 0x7FFF, FLAG_IR1 >> 2);
    v.depth = u32(gte_clamp(op, v.z, 0, 0xFFFF, FLAG_DEPTH));
    v.quotient = gte_divide(op, plane, v.depth);
    return v;
}

// Runs the perspective transformation with all of the host's changes and records.
void gte_project_changed(CPUState* cpu, GteOp& op, int vertices);
// Runs the perspective transformation as on the console, but reports the positions to precise geometry.
void gte_project_followed(GteOp& op, int vertices);
inline i32 gte_near_position(i64 pixels16) { return i32(std::clamp<i64>(pixels16, -0x10000000, 0x0FFFFFFF)); }

// --- Records for other modules, by place on the screen ---
extern bool g_gte_correction;
// Records the precise position of a vertex. Does nothing unless g_gte_correction is set.
void gte_note_position(u32 sxy, i32 x, i32 y);
void gte_forget_positions();
void gte_positions_checkpoint();
// Restores the positions from the checkpoint. Returns false if some of them are lost.
bool gte_positions_rollback();
extern bool g_gte_sources;
// Records where a vertex is in the guest's world. `vector` is the index of the input vector, 0 to 2.
void gte_note_source(CPUState* cpu, u32 sxy, u32 vector);

// --- Which way a triangle faces ---
// Returns the area that the guest gets. `area` is the console's result.
i32 gte_facing(const CPUState* cpu, i32 area);
// Call when a command other than NCLIP runs, or when a register is written.
void gte_forget_zero_area();
// Call when the guest's history has changed.
void gte_forget_facing();
// The current generation of positions on the screen.
extern u32 g_gte_generation;
// Invalidates all positions on the screen.
void gte_next_generation();
