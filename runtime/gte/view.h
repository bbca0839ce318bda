// Geometry engine: the host's changes to the guest's view, shared by the files of this folder.
#pragma once

#include "runtime/gte/enhancements.h"
#include "runtime/gte/gte_local.h"

struct GteView {
    i32 x_num = 1, x_den = 1;         // wider screens: positions move towards the middle
    i32 plane_num = 1, plane_den = 1; // projection distance
    bool suppress = false;            // distant vertices keep their places
    i32 far_threshold = 900;
    bool dome = false; // distant vertices are spread instead
    i32 dome_num = 1, dome_den = 1;
    u32 dome_sites[32] = {};
    int dome_site_count = 0;
    GteRenderPose pose = {};
    bool rotates = false;
    bool is_watched = false; // the widescreen engine counts projections
};
extern GteView g_gte_view;
extern bool g_gte_view_changed; // anything here or below differs from the console
void gte_view_update();         // call after changing it

extern bool g_gte_replay;     // guest code runs again: nothing is recorded or counted
extern u32 g_gte_speculative; // nesting depth of speculative code; 0: none

u32 gte_seen_plane(u32 plane);                   // the projection distance in effect
u32 gte_divide(GteOp& op, u32 plane, u32 depth); // as 1.16, like the chip

// A vertex in camera space, as the registers show it.
struct GteSeen {
    i32 mac[3], ir[3];
    i32 z;        // the depth, not clamped
    u32 depth;    // clamped to the register's range
    u32 quotient; // plane / depth
};
inline GteSeen gte_see(GteOp& op, const GteSums& sums, u32 plane) {
    GteSeen v;
    for (int i = 0; i < 3; i++) v.mac[i] = i32(sums.row[i] >> op.shift);
    v.ir[0] = gte_clamp(op, v.mac[0], op.ir_floor, 0x7FFF, FLAG_IR1);
    v.ir[1] = gte_clamp(op, v.mac[1], op.ir_floor, 0x7FFF, FLAG_IR1 >> 1);
    v.ir[2] = std::clamp(v.mac[2], op.ir_floor, 0x7FFF);
    v.z = i32(sums.row[2] >> 12);
    gte_clamp(op, v.z, -0x8000, 0x7FFF, FLAG_IR1 >> 2); // IR3's own check looks at the depth, whatever the shift
    v.depth = u32(gte_clamp(op, v.z, 0, 0xFFFF, FLAG_DEPTH));
    v.quotient = gte_divide(op, plane, v.depth);
    return v;
}

// Perspective transformation with all of the host's changes and records.
void gte_project_changed(CPUState* cpu, GteOp& op, int vertices);
// As on the console, but reports the positions to precise geometry.
void gte_project_followed(GteOp& op, int vertices);
inline i32 gte_near_position(i64 pixels16) { return i32(std::clamp<i64>(pixels16, -0x10000000, 0x0FFFFFFF)); }

// --- Records for other modules, by place on the screen ---
extern bool g_gte_correction;
void gte_note_position(u32 sxy, i32 x, i32 y); // does nothing unless g_gte_correction is on
void gte_forget_positions();
void gte_positions_checkpoint();
bool gte_positions_rollback(); // false: some are lost
extern bool g_gte_sources;
void gte_note_source(CPUState* cpu, u32 sxy, u32 vector); // of input vector 0..2

// --- Which way a triangle faces ---
i32 gte_facing(const CPUState* cpu, i32 area); // the area that the guest gets
void gte_forget_zero_area();                   // call at any other command or register write
void gte_forget_facing();                      // call when the guest's history has changed
extern u32 g_gte_generation;                   // of positions on the screen
void gte_next_generation();                    // invalidates all of them
