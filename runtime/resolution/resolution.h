// The internal resolution while the game runs: converts the requested lines to a scale of the renderer, which is fixed or
// follows the host's load.
#pragma once

#include "common/types.h"

#include <cstddef>

// --- Start-up: settings of the title and the environment; requests are lines or IrLines (config/runtime_config.h) ---
struct ResolutionRules {
    int wanted = 0, supersample = 1000; // requested resolution, and supersampling in thousandths
    bool dynamic = false;               // the resolution may drop below `wanted`; also on for IR_AUTO
    int reference_lines = 240;          // height of the title's own picture
    int match_max_lines = 0;            // limit for the display's lines; 0 means no limit
    int dynamic_min = 720;
};
// Must be called after the renderer has been started.
void resolution_start(const ResolutionRules& rules);

// --- A change by the player or a mod. `dynamic` is as in ResolutionRules. A `supersample` of 0 leaves that unchanged ---
bool resolution_can_change(); // returns true if a change doesn't require a restart of the program
bool video_resolution_apply_live(int wanted, bool dynamic, int supersample);
int resolution_wanted();
bool resolution_is_dynamic();
int resolution_supersample();
int resolution_reference_lines(); // height of the title's own picture

// --- The driver of dynamic resolution ---
void dynres_tick();                // call once per guest frame
void dynres_note_wait(u64 ns);     // call with the time that the frame loop has waited for a frame
void dynres_pause(double seconds); // ignores measurements for that many seconds

// --- For debuggers ---
void psx_dynres_summary(int* on, int* level, int* floor, int* ceiling);
double psx_dynres_load(); // share of a frame's time in which the host was busy, as measured last
// Forces a level. 0 lets the program choose again. Returns the current level, or -1 if dynamic resolution is off.
int psx_dynres_force(int level);
int psx_dynres_status_json(char* text, size_t size); // writes JSON members without braces
