#include "runtime/diagnostics/stack_profile.h"

#include "platform/fibers.h"

Ring<StackDepth> g_stack_profile;
StackDepth g_stack_now, g_stack_deepest;

void stack_profile_frame(u32 frame) {
    if (!g_stack_profile.armed()) return;
    uintptr_t lowest, end;
    psx_fiber_stack_bounds(&lowest, &end);
    const auto here = reinterpret_cast<uintptr_t>(__builtin_frame_address(0));
    g_stack_now = {frame, here < end ? u32((end - here) / 1024) : 0};
    if (g_stack_now.kib > g_stack_deepest.kib) g_stack_deepest = g_stack_now;
    if (frame % STACK_PROFILE_STRIDE == 0) g_stack_profile.push(g_stack_now);
}
