// Geometry engine: the host's changes to the guest's view, as the files of this folder share them.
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
extern bool g_gte_view_changed; // anything here or below isn't as on the console
void gte_view_update();         // call after changing it

extern bool g_gte_replay;     // guest code runs again: no notes, no counts
extern u32 g_gte_speculative; // how many brackets are open

u32 gte_seen_plane(u32 plane); // the projection distance that counts
u32 gte_divide(GteOp& op, u32 plane, u32 depth); // as 1.16, like the chip

// Perspective transformation with all changes and notes; `caller`: where the guest function that asked returns to.
void gte_project_changed(CPUState* cpu, GteOp& op, int vertices);

// --- Notes for others ---
extern bool g_gte_correction;
void gte_note_position(u32 sxy, i32 x, i32 y);
extern bool g_gte_sources;
void gte_note_source(CPUState* cpu, u32 sxy, u32 vector); // of input vector 0..2

// --- Which side a triangle shows ---
i32 gte_facing(const CPUState* cpu, i32 area); // what the guest is to see
void gte_forget_zero_area();                   // any other command or register write
void gte_forget_facing();                      // the past changed
extern u32 g_gte_generation;                   // of positions on the screen
