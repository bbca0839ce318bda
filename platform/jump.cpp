// The C library's checked jump would abort on fiber stacks.
#undef _FORTIFY_SOURCE

#include "platform/jump.h"

#ifdef jump_set

// Calls longjmp and not _longjmp, because the thread sanitizer doesn't intercept the latter: its shadow stack would overflow
// after some thousand jumps.
void jump_to(const JumpPoint& point, int value) { longjmp(const_cast<JumpPoint&>(point).saved, value); }

#else

extern "C" [[noreturn]] void jump_restore(const JumpPoint& point, int value);

// Saves only the registers that a callee has to preserve; floating-point modes are left as they are.
asm(R"(
    .text
    .p2align 4
    .globl jump_set
    .type jump_set, @function
jump_set:
    .cfi_startproc
    mov %rbx, 0(%rdi)
    mov %rbp, 8(%rdi)
    mov %r12, 16(%rdi)
    mov %r13, 24(%rdi)
    mov %r14, 32(%rdi)
    mov %r15, 40(%rdi)
    lea 8(%rsp), %rdx
    mov %rdx, 48(%rdi)
    mov (%rsp), %rdx
    mov %rdx, 56(%rdi)
    xor %eax, %eax
    ret
    .cfi_endproc
    .size jump_set, . - jump_set

    .p2align 4
    .globl jump_restore
    .type jump_restore, @function
jump_restore:
    .cfi_startproc
    .cfi_undefined rip
    mov %esi, %eax
    mov 0(%rdi), %rbx
    mov 8(%rdi), %rbp
    mov 16(%rdi), %r12
    mov 24(%rdi), %r13
    mov 32(%rdi), %r14
    mov 40(%rdi), %r15
    mov 56(%rdi), %rdx
    mov 48(%rdi), %rsp
    jmp *%rdx
    .cfi_endproc
    .size jump_restore, . - jump_restore
)");

void jump_to(const JumpPoint& point, int value) {
#if BUILT_WITH_ASAN
    __asan_handle_no_return();
#endif
    jump_restore(point, value ? value : 1);
}

#endif
