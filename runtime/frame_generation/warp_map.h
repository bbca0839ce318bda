// Classifies what two frames show, for the picture between them: which triangles are warped and how far away they are, which
// ones are drawn again, and which ones stay in place. This part doesn't need the graphics card. reprojection.cpp draws the
// result.
#pragma once

#include "runtime/frame_generation/frame_list.h"

#include <array>

struct MapVertex {
    float x, y, inverse_depth, kind, view;
};
struct PictureMap {
    std::vector<MapVertex> triangles; // in the guest's order, followed by the other frame's displays
    // What is shown where there is no triangle: inverse depth, kind, view, and whether these are known.
    std::array<float, 4> background;
};
struct PairMap {
    PictureMap placed, reference;
    // The triangles of the placed frame that are drawn again.
    std::vector<bool> movers, needles;
    bool any_mover, any_needle;
    float unplaced; // share of the largest view that shows parts of the world with unknown depth
};
// If with_reference is false, PairMap::reference stays empty.
PairMap map_pair(const FgPair& frames, bool with_reference);
