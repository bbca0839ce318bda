// Reduces waiting: speeds up loads ("hurried"; "turbo" in settings and commands), and skips movies.
#pragma once

#include "common/ring.h"

#include <string>

// --- Settings: start-up, mods and debuggers write them ---
extern bool g_turbo_loads_enabled;
extern int g_turbo_load_wall_multiplier; // speed of a load, as a multiple of normal speed; 0 or 1: as fast as the host can
extern int g_turbo_load_release_frames;  // frames for which hurrying continues after a load

extern bool g_auto_skip_fmv;

// How to detect and end a title's movies.
struct MovieRules {
    u32 total_table = 0; // address of the table of movie lengths, in frames; 0: START ends movies
    u32 movie_id = 0;    // address of the current movie's number
    u16 end_total = 3;   // the length to write into that table, which ends the movie
    bool no_xa = false;  // the movies lack the sound by which they are usually detected
    int no_xa_hold = 4;  // frames from one picture of a movie to the next, plus one
    std::string config;  // the file with these rules; "": none
};
void movies_configure(const MovieRules& rules);
extern u32 g_fmv_skip_total_table, g_fmv_skip_movie_id; // the members of MovieRules
extern u16 g_fmv_skip_end_total;
extern bool g_fmv_skip_no_xa;
extern int g_fmv_skip_no_xa_hold;
extern std::string g_fmv_config;

// --- Once per guest frame, in this order ---
bool load_is_hurried();
bool movie_is_skipped(); // also ends the movie
void loading_reset();

// --- For debuggers ---
extern u64 g_turbo_loads_frames; // hurried so far
struct LoadTransitionRecord {
    u32 frame, host_ms;
    u16 load_run;             // frames that this load had lasted before
    bool read, load, hurried; // the drive reads data; the game waits for it; the load is hurried
};
extern Ring<LoadTransitionRecord> g_load_transitions; // one for every change
bool load_transitions_arm(bool on);
