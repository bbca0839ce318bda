// A render pass that draws one eye of a pair: between stereo.cpp and transaction.cpp.
#pragma once

#include "runtime/gte/enhancements.h"
#include "runtime/render_pass/render_pass.h"

struct EyePass {
    int eye;
    bool projective; // in the mods' own projection, where they want one
    // --- What the pass tells ---
    u64 cycle, hash; // as it began
    GteRenderView view;
    u64 checkpoint_bytes; // 0: the other eye's was still good
    const char* failure;  // null: its picture is there
};
i32 render_eye(CPUState* ctx, const RenderPassRequest* request, RenderPassCallback draw, void* user, EyePass* eye);
