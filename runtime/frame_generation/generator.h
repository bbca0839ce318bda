// Declarations that the generator shares with the other files of this folder, such as its settings and reports.
#pragma once

#include "runtime/frame_generation/camera_fit.h"
#include "runtime/frame_generation/pacing.h"
#include "runtime/frame_generation/picture_timer.h"

#include <atomic>

struct FgSettings {
    bool reproject;
    // Set by PSX_FRAME_GEN_FORCE. Every picture is then shown, however long that takes.
    bool forced;
    std::atomic<double> refresh_hz{0}, guest_hz{59.94};
    std::atomic<u64> hold_until{0}; // time until which no pictures are generated, in nanoseconds
    const char* hold_reason;
    std::atomic<bool> late{false}; // whether a frame of the guest was late since the last check
};
extern FgSettings g_fg_settings;

struct FgReport {
    std::atomic<u64> generated, real, measured, cost_ns;
    u64 reprojected, not_reprojected, skipped_unplaced;
    u64 flips, dups, flushed, not_planned, rejected;
    u64 ended_ahead, ended_backpressure, ended_phase; // how often generating ended early, by reason
    u64 trips_late, trips_backed_up, trips_behind;
    // Number of problems that were ignored, because generated pictures can't have caused them.
    u64 ignored_late, ignored_backpressure;
    struct {
        u32 breaker, stale, held, room;
    } no_room; // frames for which no pictures were generated, by reason
    int last_n, slots;
    double real_s; // time that it takes to draw one of the guest's own frames
    bool fits;     // whether the camera's motion between the last two frames was found
    double fit_s;  // time that the search for that motion took
    // Number of triangles so far whose corners could be traced back to the geometry engine.
    u64 known_triangles;
    struct {
        u64 with_older; // number of pictures for which both frames were warped
        double map_s, warp_s;
        float depth_unit; // factor from precise depths to the world's unit
        u32 map_vertices;
    } warped;
    const char *no_plan, *reject;
    FgCamFit fit; // the last fit that was used
};
extern FgReport g_fg_report;

struct FrameGenerator;
extern const FrameGenerator FRAME_GENERATOR;
void fg_start();
void fg_end();

struct FgPacing {
    const FgBreaker& breaker;
    const FgCost& cost;
    const FgCeiling& ceiling;
    const PictureCost& last_cost;
    double swap_s;
    int flip_vblanks;
};
FgPacing fg_pacing();
