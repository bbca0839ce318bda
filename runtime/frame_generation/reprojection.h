// The second method to generate a picture between two frames. The guest's pictures are warped to the camera's position in
// between, by the depth of what they show. Small objects that move by themselves are drawn again. Text and displays stay where
// they are.
#pragma once

#include "runtime/frame_generation/frame_list.h"

// A place on one of the renderer's surfaces, in native pixels.
struct FgSpot {
    GLuint fbo;
    int x, y;
    FgSpot at(int dx, int dy) const { return {fbo, x + dx, y + dy}; }
};
void fg_copy_area(const FgSpot& from, const FgSpot& to, int w, int h);

// Creates the shader programs. Returns false if this method isn't supported here.
bool rp_start();
// Keeps a copy of the frame as the guest has drawn it.
void rp_keep_picture(const FgList& list, const FgSpot& from);
enum RpResult {
    RP_DRAWN,
    RP_CANT,    // the guest's pictures are missing, or this method isn't supported here
    RP_UNPLACED // the depth of too much of the world is unknown
};
// Draws the picture for the moment t at `to`. If that is a wide picture, its middle is also drawn at `vram`, which is null
// otherwise.
RpResult fg_reproject(const FgPair& frames, float t, const FgSpot& to, const FgSpot* vram);
void rp_free();
