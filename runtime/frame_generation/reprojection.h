// The other way to a picture between two frames: the guest's pictures themselves are bent to where the camera was, by the
// depth of what they show. Only what moves by itself is drawn again.
#pragma once

#include "runtime/frame_generation/frame_list.h"

struct FgPair {
    const FgList &reference, &placed; // as the camera's fit has them
    const FgCamFit& fit;
    const std::vector<FgVertexPlace>& places;
};

bool rp_start();                                      // makes its programs; false: it can't be done here
void rp_keep_picture(const FgList& list, GLuint fbo); // the frame as the guest has drawn it
// Into `fbo` where the placed frame is displayed. `again` says which of its triangles are to be drawn over it. False: no.
bool fg_reproject(const FgPair& frames, float t, GLuint fbo, std::vector<bool>* again);
void rp_free();
