// What two frames show, for the picture between them: which triangles are warped and how far away they are, which ones are drawn
// again, and which ones stay. That is decided here, without the graphics card; reprojection.cpp draws it.
#pragma once

#include "runtime/frame_generation/frame_list.h"

#include <array>

struct MapVertex {
    float x, y, inverse_depth, kind, view;
};
struct PictureMap {
    std::vector<MapVertex> triangles; // in the guest's order
    std::array<float, 4> background;  // inverse depth, kind, view, and whether they are known: where there is no triangle
};
struct PairMap {
    PictureMap placed, reference;
    std::vector<bool> movers, needles; // triangles of the placed frame that are drawn again
    bool any_mover, any_needle;
    float unplaced; // how much of the largest view is world with unknown depth
};
PairMap map_pair(const FgPair& frames, bool with_reference); // else `reference` stays empty
