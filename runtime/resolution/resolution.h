// How finely the game is drawn, while it runs: a wish for so many lines becomes a scale of the renderer, fixed or following
// how busy the host is.
#pragma once

#include "common/types.h"

#include <cstddef>

// --- Start-up: what the title and the environment say; wishes are lines or of IrLines (config/runtime_config.h) ---
struct ResolutionRules {
    int wanted = 0, supersample = 1000; // what the program started with
    bool dynamic = false;               // `wanted` is the most; so it always is with IR_AUTO
    int reference_lines = 240;          // of the title's own picture
    int match_max_lines = 0;            // the most for a display's lines; 0: any
    int dynamic_min = 720;
};
// Once the renderer is there.
void resolution_start(const ResolutionRules& rules);

// --- A change by the player or a mod. `supersample` 0: as before ---
bool resolution_can_change(); // at once; else the program has to start again
bool video_resolution_apply_live(int wanted, int supersample);
int resolution_wanted();
int resolution_supersample();
int resolution_reference_lines(); // of the title's own picture

// --- The driver of dynamic resolution ---
void dynres_tick();                // once per guest frame
void dynres_note_wait(u64 ns);     // the frame loop waited for a frame's time
void dynres_pause(double seconds); // what is measured now says nothing about the game

// --- For debuggers ---
void psx_dynres_summary(int* on, int* level, int* floor, int* ceiling);
double psx_dynres_load();                            // the busy share of a frame's time, as measured last
int psx_dynres_force(int level);                     // 0 lets it choose again; -1: it is off
int psx_dynres_status_json(char* text, size_t size); // members of an object
