// What the widescreen engine knows about the primitives that follow; it writes this before they are drawn.
#pragma once

#include "common/types.h"

struct WideRules {
    bool stretch;                      // backdrops are stretched over the whole width
    bool flat_backdrop;                // untextured primitives are backdrop
    bool by_phase;                     // `backdrop` decides; else what lies within the console's picture and isn't tagged
    u8 backdrop;                       // 0 no; 2: only what lies beyond the middle is stretched
    bool tagged;                       // belongs to the scene or the display
    bool draws_center;                 // the middle differs from the console's picture
    i16 stretch_percent, edge_percent; // 0: to the picture's width
    i16 slack;                         // how far beyond the console's picture such things may reach
};
extern WideRules g_wide_rules;

// How much wider a backdrop is than the console's picture, which has `inner` of the surface's columns.
inline float wide_backdrop_stretch(int width, int inner) {
    if (inner <= 0) return 1;
    return g_wide_rules.stretch_percent > 0 ? float(g_wide_rules.stretch_percent) / 100 : float(width) / float(inner);
}
