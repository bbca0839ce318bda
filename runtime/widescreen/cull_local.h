// Declarations shared by the widescreen engine's files about sites.
#pragma once

#include "runtime/include/console.h"
#include "runtime/widescreen/cull.h"
#include "runtime/widescreen/widescreen_local.h"

#include <algorithm>

enum : int { MOST_SITES = 256 };

// A list of rows in the order in which they were given. Each row begins with `pc` and `word`.
template <typename Row, int MOST = MOST_SITES> struct SiteRows {
    Row rows[MOST];
    int count = 0;

    void reset(int wanted) { count = std::clamp(wanted, 0, MOST); }
    Row* begin() { return rows; }
    Row* end() { return rows + count; }
    Row* find(u32 pc, u32 word) {
        if (!count) return nullptr;
        Row* row = std::find_if(begin(), end(), [&](const Row& r) { return r.pc == physical_address(pc) && r.word == word; });
        return row == end() ? nullptr : row;
    }
};

struct WidescreenSxyCullSite {
    u32 kind, folds[4], words[4], registers[4], consumer, consumer_word;
};
extern u64 g_ws_nclip_rescues;
struct AngleCounts {
    u64 calls, identity_43;
    u32 max_vanilla, max_widened;
};
extern AngleCounts g_ws_angles;

// These call `visit` with the address of each site. An address may come up more than once.
void ws_each_cull_site(void (*visit)(u32 address));
void ws_each_cone_site(void (*visit)(u32 address));
void ws_each_backdrop_site(void (*visit)(u32 address));
void ws_each_width_site(void (*visit)(u32 address));
bool ws_auto_backdrop_on();

struct AspectConeTotals {
    AspectConeCounts counts;
    u32 queue_highwater[3];
};
extern AspectConeTotals g_ws_cones;
