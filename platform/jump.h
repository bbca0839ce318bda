// Leaves many stack frames of the host at once. Works on fibers, makes no system calls and checks nothing.
//
//     static JumpPoint s_escape;
//     int why = jump_set(s_escape);   // 0 when set, later the value given to jump_to
//     ...
//     jump_to(s_escape, 2);           // from any deeper frame of the same fiber
//
// The frames in between are dropped without running any destructor. The function that called jump_set must still be running. A
// local variable that it has changed after jump_set is undefined after the jump, unless it is volatile.
//
// A JumpPoint may be copied. For nested escapes, save the outer JumpPoint, set it again, and restore it at the end.
#pragma once

#include "common/types.h"
#include "platform/sanitizers.h"

#if defined(__x86_64__) && !BUILT_WITH_TSAN && !defined(PORTABLE_STACK_SWITCH)

struct JumpPoint {
    u64 saved[8]; // rbx, rbp, r12 to r15, rsp, rip
};
extern "C" int jump_set(JumpPoint& point) __attribute__((returns_twice));

#else // other processors, and the thread sanitizer, which has to see the C library's jumps

#include <setjmp.h>

struct JumpPoint {
    jmp_buf saved;
};
#define jump_set(point) _setjmp((point).saved)

#endif

[[noreturn]] void jump_to(const JumpPoint& point, int value = 1); // jump_set returns 1 if `value` is 0
