// The other way to generate a picture between two frames: the guest's pictures are warped to the camera's position in between,
// by the depth of what they show. Small things that move by themselves are drawn again; text and displays stay as they are.
#pragma once

#include "runtime/frame_generation/frame_list.h"

struct FgSpot { // on a surface of the renderer, in native pixels
    GLuint fbo;
    int x, y;
    FgSpot at(int dx, int dy) const { return {fbo, x + dx, y + dy}; }
};
void fg_copy_area(const FgSpot& from, const FgSpot& to, int w, int h);

bool rp_start();                                              // creates its programs; false: not supported here
void rp_keep_picture(const FgList& list, const FgSpot& from); // the frame as the guest has drawn it
enum RpResult {
    RP_DRAWN,
    RP_CANT,    // the guest's pictures are missing
    RP_UNPLACED // the depth of too much of the world is unknown
};
// Draws the picture of moment t at `to`. For a wide picture, its middle is drawn at `vram` as well.
RpResult fg_reproject(const FgPair& frames, float t, const FgSpot& to, const FgSpot* vram);
void rp_free();
