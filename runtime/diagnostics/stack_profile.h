// Measures how much stack the guest's thread uses in each frame, while g_stack_profile is armed.
#pragma once

#include "common/ring.h"

struct StackDepth {
    u32 frame, kib;
};
extern Ring<StackDepth> g_stack_profile; // one entry every STACK_PROFILE_STRIDE frames
enum : u32 { STACK_PROFILE_RECORDS = 512, STACK_PROFILE_STRIDE = 128 };
extern StackDepth g_stack_now, g_stack_deepest;

void stack_profile_frame(u32 frame); // call on the guest's thread
