// A render pass that draws one eye of a pair: the interface between stereo.cpp and transaction.cpp.
#pragma once

#include "runtime/gte/enhancements.h"
#include "runtime/render_pass/render_pass.h"

struct EyePass {
    int eye;
    bool projective; // uses the mods' own projection, if they have set one
    // --- Results ---
    u64 cycle, hash; // guest cycle and hash of the machine at the beginning of the pass
    GteRenderView view;
    u64 checkpoint_bytes; // 0 if the other eye's checkpoint was used again
    const char* failure;  // null if the picture was taken
};
i32 render_eye(CPUState* ctx, const RenderPassRequest* request, RenderPassCallback draw, void* user, EyePass* eye);
