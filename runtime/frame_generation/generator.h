// Between the generator and its settings and reports.
#pragma once

#include "runtime/frame_generation/camera_fit.h"
#include "runtime/frame_generation/pacing.h"

#include <atomic>

struct FgSettings {
    bool reproject;
    bool forced; // PSX_FRAME_GEN_FORCE: however long it takes
    std::atomic<double> refresh_hz{0}, guest_hz{59.94};
    std::atomic<u64> hold_until{0}; // ns
    std::atomic<bool> late{false};  // the guest's last frame was
};
extern FgSettings g_fg_settings;

struct FgReport {
    std::atomic<u64> generated, real, measured, cost_ns;
    u64 reprojected;
    u64 flips, dups, flushed, not_planned, rejected, ended_ahead, trips;
    int last_n, slots;
    const char *no_plan, *reject;
    FgCamFit fit; // the last good one
};
extern FgReport g_fg_report;

struct FrameGenerator;
extern const FrameGenerator FRAME_GENERATOR;
void fg_start();
void fg_end();
double fg_cost_average();
const FgBreaker& fg_breaker();
