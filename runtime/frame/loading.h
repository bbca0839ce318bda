// Reduces waiting times: runs the game faster while it loads, and skips movies. The code calls a frame that runs faster
// "hurried"; settings and commands call it "turbo".
#pragma once

#include "common/ring.h"

#include <string>

// --- Settings: start-up, mods and debuggers write them ---
extern bool g_turbo_loads_enabled;
// Speed while the game loads, as a multiple of normal speed. 0 and 1 mean as fast as the host can.
extern int g_turbo_load_wall_multiplier;
// Number of frames for which that speed continues after a load.
extern int g_turbo_load_release_frames;

extern bool g_auto_skip_fmv;

// Describes how to detect a title's movies, and how to end them.
struct MovieRules {
    // Address of the table of movie lengths, in frames. If 0, movies are ended by pressing START.
    u32 total_table = 0;
    // Address of the current movie's number, which is its index in that table.
    u32 movie_id = 0;
    // Length to write into the table. The game then ends the movie.
    u16 end_total = 3;
    // Set if the movies lack the sound by which they are usually detected.
    bool no_xa = false;
    // Number of frames from one picture of a movie to the next. Only used with no_xa.
    int no_xa_hold = 4;
    // Path of the file that these rules come from, or empty if there is none.
    std::string config;
};
void movies_configure(const MovieRules& rules);
// The rules in effect: one variable for each member of MovieRules.
extern u32 g_fmv_skip_total_table, g_fmv_skip_movie_id;
extern u16 g_fmv_skip_end_total;
extern bool g_fmv_skip_no_xa;
extern int g_fmv_skip_no_xa_hold;
extern std::string g_fmv_config;

// --- Once per guest frame, in this order ---
bool load_is_hurried();
// Returns whether a movie is playing that should be skipped. If so, also ends the movie.
bool movie_is_skipped();
void loading_reset(); // not once per frame, but in present_session_reset()

// --- For debuggers ---
extern u64 g_turbo_loads_frames; // number of frames that were hurried so far
struct LoadTransitionRecord {
    u32 frame, host_ms;
    u16 load_run; // number of frames that this load has lasted
    // Whether the drive reads data, whether the game waits for it, and whether the load is hurried.
    bool read, load, hurried;
};
// Has a record for each change of these three flags.
extern Ring<LoadTransitionRecord> g_load_transitions;
bool load_transitions_arm(bool on);
