// Less waiting: loads that run faster than on the console ("hurried", "turbo" in settings and commands), and movies that end as
// soon as they have begun.
#pragma once

#include "common/ring.h"

#include <string>

// --- Settings: start-up, mods and debuggers write them ---
extern bool g_turbo_loads_enabled;
extern int g_turbo_load_wall_multiplier; // so many times as fast; 0 or 1: as fast as the host can
extern int g_turbo_load_release_frames;  // it goes on for so long after a load

extern bool g_auto_skip_fmv;

// How a title's movies are known and ended.
struct MovieRules {
    u32 total_table = 0; // where it keeps their lengths, in frames; 0: START ends them
    u32 movie_id = 0;    // and the number of the one that plays
    u16 end_total = 3;   // the length that ends it
    bool no_xa = false;  // they come without the sound by which a movie is known
    int no_xa_hold = 4;  // frames between two of their pictures, and one more
    std::string config;  // the file that tells all this; "": none
};
void movies_configure(const MovieRules& rules);
extern u32 g_fmv_skip_total_table, g_fmv_skip_movie_id; // they, member by member
extern u16 g_fmv_skip_end_total;
extern bool g_fmv_skip_no_xa;
extern int g_fmv_skip_no_xa_hold;
extern std::string g_fmv_config;

// --- Once per guest frame, in this order ---
bool load_is_hurried();
bool movie_is_skipped(); // and does it, too
void loading_reset();

// --- For debuggers ---
extern u64 g_turbo_loads_frames; // hurried so far
struct LoadTransitionRecord {
    u32 frame, host_ms;
    u16 load_run;             // frames of this load before
    bool read, load, hurried; // the drive reads data, the game waits for it, it is hurried
};
extern Ring<LoadTransitionRecord> g_load_transitions; // one for every change
bool load_transitions_arm(bool on);
